/*
 * Shows how much is left in the tightest window of a connected ChatGPT plan, with a short summary
 * in a popover and a fuller card behind it. The outer component decides whether there is a plan to
 * show and ties the inner one to the connection's revision. The inner one starts the reading at
 * the first opening and keeps it through later closings. Every opening starts at the summary.
 */
import { useState } from 'react'
import { isChatGptProvider } from '../../../bridge/services/chatgpt-plan.ts'
import { PlanCard } from '../../providers/plan-usage/plan-card.tsx'
import { GptUsageSummary } from '../../providers/plan-usage/usage-summary.tsx'
import { percentLeft, percentText, tightestWindow, windowTitle } from '../../providers/plan-usage/usage-words.ts'
import { useGptUsage } from '../../providers/plan-usage/use-gpt-usage.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Chevron } from '../../ui/disclosure.tsx'
import { Popover } from '../../ui/overlays/popover.tsx'
import { MeterRing } from '../../ui/states/meter-ring.tsx'
import { catchFocus } from '../../ui/take-focus.ts'
import { backToWriting } from './composer-focus.ts'
import { ToolbarChip } from './toolbar-chip.tsx'

const ROW =
  'flex min-h-8 w-full items-center justify-between rounded-control px-2 text-left -outline-offset-2 transition-colors hover:bg-hover'

/**
 * Kept outside the component so that React sees the same ref at each render; a new function each
 * time would be called again and pull the focus back. Without preventScroll the browser might
 * scroll the card as it takes the focus.
 */
const holdAtTop = (element: HTMLElement | null) => element?.focus({ preventScroll: true })

/** What is left of the connected ChatGPT plan. Nothing is read until the person first looks. */
export function GptUsageMeter() {
  const hasPlan = useAppStore(({ providers }) =>
    providers?.some(provider => isChatGptProvider(provider) && provider.connections.length > 0),
  )
  const revision = useAppStore(({ settings }) => settings?.connectionRevision ?? 'initial')
  // A changed key makes React mount a new meter, which drops the figures, the open state and the
  // first look of the previous connection.
  return hasPlan ? <Meter key={revision} /> : null
}

function Meter() {
  const openSettings = useAppStore(state => state.openSettings)
  const [open, setOpen] = useState(false)
  // Differs from open in that it never goes back to false: it lets the reading begin at the first
  // look and keeps it through closings.
  const [opened, setOpened] = useState(false)
  const [detail, setDetail] = useState(false)
  const state = useGptUsage(opened)
  const { view } = state
  // Null until a connected plan has been read. The chip then has neither a percentage nor a window
  // in its label, and its ring is empty.
  const quota = view?.connected ? tightestWindow(view.usage?.windows ?? []) : null
  // The text counts what is left and the ring what is used: with usedPercent at 80 the ring gets
  // 0.8 while the chip reads 20%.
  const left = quota && `${percentText(percentLeft(quota)!)}%`

  // Everything after the early return belongs to opening only. That covers the first look, a new
  // reading when the last spend is in doubt, and the return to the summary.
  function show(next: boolean): void {
    setOpen(next)
    if (!next) return
    setOpened(true)
    // A refused spend tells the person to reopen usage.
    if (state.isInDoubt) state.refresh()
    // Not at the closing, when it would change its shape while it fades.
    setDetail(false)
  }
  // Closed explicitly, as opening the settings changes only the store and not this component's own
  // state.
  function manage(): void {
    setOpen(false)
    openSettings('providers')
  }

  return (
    <Popover
      list
      label="ChatGPT plan"
      side="top"
      align="end"
      open={open}
      onOpenChange={show}
      finalFocus={backToWriting}
      className={detail && view ? 'max-h-[min(70vh,var(--available-height))]! w-[380px]' : 'w-[300px]'}
      button={
        <ToolbarChip label={quota ? `ChatGPT plan usage: ${windowTitle(quota)} ${left} left` : 'ChatGPT plan usage'}>
          <MeterRing fraction={(quota?.usedPercent ?? 0) / 100} size={16} />
          {left && <span className="tabular-nums">{left}</span>}
        </ToolbarChip>
      }
    >
      {detail && view ? (
        // Left to the popover, the keyboard would land on the last reset, far below the figures.
        <div key="detail" ref={holdAtTop} tabIndex={-1} className="p-3 outline-none">
          <PlanCard view={view} state={state} open onToggle={() => setDetail(false)} />
        </div>
      ) : (
        <>
          <div className="p-2">
            <GptUsageSummary state={state} />
          </div>
          {view?.connected && (
            <button type="button" ref={catchFocus} className={ROW} onClick={() => setDetail(true)}>
              View resets and readings
              <Chevron open={false} />
            </button>
          )}
          <hr className="my-1 border-line" />
          <button type="button" className={ROW} onClick={manage}>
            Manage this plan in Settings…
          </button>
          <p className="px-2 pt-1 pb-2 text-hint text-xs leading-normal">
            From your ChatGPT plan, not from what your agents have spent here.
          </p>
        </>
      )}
    </Popover>
  )
}
