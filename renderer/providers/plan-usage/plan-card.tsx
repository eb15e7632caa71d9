/*
 * Turns a usage view into the plan card: heading, warnings, a row for each limit, the line on
 * resets and, when opened, the charts and the resets that can be spent. Usage and resets carry
 * separate errors, so one half can fail while the other still shows. The card keeps no state: the
 * caller owns `open`, while the clock, the notice and the actions come from `state`.
 */
import type { GptUsageSnapshot, GptUsageView } from '../../../bridge/records/plan-usage.ts'
import { Button } from '../../ui/button.tsx'
import { Chevron } from '../../ui/disclosure.tsx'
import { CheckIcon, ClockIcon, RefreshIcon } from '../../ui/icons.tsx'
import { announceWords } from '../../ui/keyboard/announce.ts'
import { Badge } from '../../ui/states/badge.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { catchFocus } from '../../ui/take-focus.ts'
import { Tooltip } from '../../ui/tooltip.tsx'
import { ReadingsChart } from './readings-chart.tsx'
import { ResetRow } from './reset-row.tsx'
import { TryAgain, UsageFailure } from './usage-pending.tsx'
import { dateWords, percentText, resetsLine, spendableIn, timeWords, windowTitle } from './usage-words.ts'
import type { UsageState } from './use-gpt-usage.ts'
import { WindowRow } from './window-row.tsx'

/**
 * `state.view` may be null, so the caller passes the view it has already checked as a prop of its
 * own.
 */
interface PlanProps {
  view: GptUsageView
  state: UsageState
}

/** What is left of the plan; `open`, also how that came about, and its resets. */
export function PlanCard({ view, state, open, onToggle }: PlanProps & { open: boolean; onToggle: () => void }) {
  const { usage, usageError } = view
  // Without a connection the card ends here, before the heading. Trying again is offered only when
  // an error came with the view; otherwise the notice tells where to connect.
  if (!view.connected)
    return (
      <InlineNotice className="wrap-anywhere text-sm" actions={usageError && <TryAgain state={state} />}>
        {usageError?.message ?? `Usage and resets show here once a ChatGPT Plus or Pro plan is ${view.source.where}.`}
      </InlineNotice>
    )
  // The words about no usage window need a usage with an empty list: if usage is null the
  // comparison is false, so a failed reading isn't called empty. The block for notice and error
  // has a ref function from module scope, so React calls it when the block appears, not on every
  // render. A second message that joins the first in the same block doesn't move the focus again.
  return (
    <section aria-label="Plan usage" className="flex flex-col gap-3 text-sm leading-normal">
      <Header view={view} state={state} />
      {usage?.limitReached && (
        <InlineNotice kind="failure">
          ChatGPT says this plan is rate limited right now
          {usage.limitReachedType && ` (${usage.limitReachedType.replaceAll('_', ' ')})`}. A reset clears it, if one is
          available.
        </InlineNotice>
      )}
      {usageError && <UsageFailure message={usageError.message} state={state} />}
      {usage?.windows.length === 0 && !usageError && (
        <p className="text-quiet">
          This plan reported no usage window. The runtime's own reading: {usage.summary || 'nothing to show'}.
        </p>
      )}
      {keyed(usage).map(({ key, quota }) => (
        <WindowRow key={key} quota={quota} now={state.now} />
      ))}
      <div className="flex items-center gap-2">
        <ClockIcon size={14} className="shrink-0 text-quiet" />
        <span className="wrap-anywhere min-w-0 flex-1">{resetsLine(view, state.now)}</span>
        <Button small look="plain" className="-mr-2.5" aria-expanded={open} onClick={onToggle}>
          {open ? 'Hide' : 'View'}
          <Chevron open={open} />
        </Button>
      </div>
      {(state.notice || state.error) && (
        <div ref={bringIntoView} tabIndex={-1} className="flex scroll-my-12 flex-col gap-3 outline-none">
          {state.notice && <SpendNotice {...state.notice} />}
          <Failure>{state.error}</Failure>
        </div>
      )}
      {open && <Detail view={view} state={state} />}
    </section>
  )
}

/** The button that spends lies far below what came of it. */
function bringIntoView(element: HTMLElement | null): void {
  // React calls the ref with the element on mount and with null on removal, hence the `?.` below.
  // The block can take focus from code because it has a tabIndex of -1.
  catchFocus(element)
  // 'nearest' scrolls as little as it can, and not at all if the block is already in view.
  element?.scrollIntoView({ block: 'nearest' })
}

/** A plan may give two of its limits the same label. */
const keyed = (usage: GptUsageSnapshot | null) =>
  usage?.windows.map((quota, index) => ({ key: `${index} ${quota.label}`, quota })) ?? []

/**
 * Refresh is disabled while a reset is being spent, so the two can't be started over each other
 * from here. Its accessible name begins with the visible word, so that voice control can find it
 * by what is on screen.
 */
const Header = ({ view: { usage, source }, state: { busy, spending, refresh } }: PlanProps) => (
  <header className="flex items-start gap-3">
    <div className="min-w-0 flex-1">
      <div className="flex items-center gap-2">
        <h2 className="font-medium text-base">Plan usage</h2>
        {usage?.planType && <Badge>{usage.planType}</Badge>}
      </div>
      <p className="text-quiet">
        {source.providerName} · {source.where}
      </p>
    </div>
    <Tooltip text="Read usage again">
      <Button small aria-label="Refresh: Read usage again" busy={busy} disabled={spending} onClick={refresh}>
        {!busy && <RefreshIcon size={14} />}
        Refresh
      </Button>
    </Tooltip>
  </header>
)

/**
 * One class for each tone a notice can have; 'info' adds none and keeps the colour of its
 * surroundings.
 */
const TONES = { success: 'text-good', warning: 'text-warn', info: '' }

const SpendNotice = ({ tone, message }: NonNullable<UsageState['notice']>) => (
  <p role="status" ref={announceWords} className={`wrap-anywhere flex gap-2 ${TONES[tone]}`}>
    {tone === 'success' && <CheckIcon size={14} className="mt-[3px] shrink-0" />}
    {message}
  </p>
)

/**
 * Charts, spend limit and resets are drawn independently. When usage is null the charts, the limit
 * and the closing line fall away, but the resets remain.
 */
function Detail({ view, state: { now, spending, spend } }: PlanProps) {
  const { usage, readings } = view
  const limit = usage?.spendLimit
  // Worked out from `now` on each render, so a reset that has expired by a later `now` leaves the
  // list.
  const resets = spendableIn(view, now)
  // All rows share one `spending` flag: while one reset is being spent, no other row can start.
  // The closing line is tied to `usage`, as the time it gives is that of the usage reading.
  return (
    <div className="flex flex-col gap-4 border-line border-t pt-3">
      {keyed(usage).map(({ key, quota }) => (
        <div key={key}>
          <h3 className="font-medium">{windowTitle(quota)} over time</h3>
          <ReadingsChart readings={readings} quota={quota} />
        </div>
      ))}
      {limit && (
        <p>
          Spend limit: {limit.used} of {limit.limit} used ({percentText(limit.remainingPercent)}% left), resets{' '}
          {dateWords(limit.resetsAt)}.
        </p>
      )}
      <div className="flex flex-col gap-2">
        <h3 className="font-medium">Resets</h3>
        {resets.length === 0 ? (
          <p className="wrap-anywhere text-quiet">{whyNoResets(view, now)}</p>
        ) : (
          <ul className="flex flex-col gap-2">
            {resets.map(reset => (
              <ResetRow key={reset.id} reset={reset} now={now} busy={spending} onSpend={spend} />
            ))}
          </ul>
        )}
      </div>
      {usage && (
        <p className="text-hint text-xs">
          Read {timeWords(usage.fetchedAt)}. These figures come from your ChatGPT plan, not from what your agents have
          spent here.
        </p>
      )}
    </div>
  )
}

function whyNoResets(view: GptUsageView, now: number): string {
  // Of a list that wasn't read, nobody knows that it is empty.
  if (view.resetsError) return resetsLine(view, now)
  // The list is counted unfiltered. With one expired and one redeemed credit the count is 2, so
  // the first text is chosen; with an empty list the second is.
  return view.resets?.credits.length
    ? "None of this plan's resets can be used now. ChatGPT grants them; Tallowmere only shows and spends them."
    : "ChatGPT hasn't granted this plan any resets. Tallowmere can't create one."
}
