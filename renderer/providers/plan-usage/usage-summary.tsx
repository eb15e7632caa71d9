/*
 * Draws the short form of the plan: its name and type, one limit and the line on resets. It reads
 * nothing itself; the caller passes in `state`. Before the first view the pending part stands in
 * for the figures; after that, the figures stay while a refresh runs or fails.
 */
import type { GptUsageView } from '../../../bridge/records/plan-usage.ts'
import { USUAL_PLAN_NAME } from '../../../bridge/services/chatgpt-plan.ts'
import { IconButton } from '../../ui/icon-button.tsx'
import { RefreshIcon } from '../../ui/icons.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { GptUsagePending } from './usage-pending.tsx'
import { percentLeft, percentText, resetDistance, resetsLine, tightestWindow, windowTitle } from './usage-words.ts'
import type { UsageState } from './use-gpt-usage.ts'
import { WindowBar } from './window-row.tsx'

/** The plan at a glance: the limit that will be hit first, and the resets. */
export function GptUsageSummary({ state }: { state: UsageState }) {
  const { view, busy, spending, error, now, refresh } = state
  // Undefined without a view as well as without usage; the heading then leaves out the type and
  // its dot.
  const planType = view?.usage?.planType
  // The refresh button waits for a view, because the pending part has its own way to try again.
  // The error below also needs one, or it would appear twice.
  return (
    <div className="flex flex-col gap-2 text-sm leading-normal">
      <header className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="font-medium text-base">ChatGPT plan</h2>
          <p className="truncate text-quiet">
            {view?.source.providerName ?? USUAL_PLAN_NAME}
            {planType && ` · ${planType}`}
          </p>
        </div>
        {view && (
          <IconButton small label="Read usage again" disabled={busy || spending} onClick={refresh}>
            {busy ? <Spinner size={14} /> : <RefreshIcon size={14} />}
          </IconButton>
        )}
      </header>
      {view ? <Figures view={view} now={now} /> : <GptUsagePending state={state} />}
      {view && <Failure>{error}</Failure>}
    </div>
  )
}

function Figures({ view, now }: { view: GptUsageView; now: number }) {
  const { connected, usage, usageError, source } = view
  // The error's own message goes first; without one, the text tells where a plan has to be
  // connected.
  if (!connected)
    return (
      <p className="wrap-anywhere text-quiet">
        {usageError?.message ?? `Usage shows here once a ChatGPT Plus or Pro plan is ${source.where}.`}
      </p>
    )
  // A usage error replaces only the limit. The line on resets is still drawn, since resets are
  // read and fail separately.
  return (
    <>
      {usage?.limitReached && <p className="text-bad">ChatGPT says this plan is rate limited right now.</p>}
      {usageError ? (
        <Failure>{`Usage couldn't be read: ${usageError.message}`}</Failure>
      ) : (
        <Tightest view={view} now={now} />
      )}
      <p className="wrap-anywhere text-quiet">{resetsLine(view, now)}</p>
    </>
  )
}

function Tightest({ view, now }: { view: GptUsageView; now: number }) {
  // Unread usage counts as an empty list. Given the sample plan, with 60% of five hours and 20% of
  // the week left, the week is the limit to show.
  const quota = tightestWindow(view.usage?.windows ?? [])
  // Returning here means the rest has a window to work with; the `!` on percentLeft relies on that
  // window having a percentage.
  if (!quota) return <p className="text-quiet">This plan didn't report a percentage for any window.</p>
  // May be empty, in which case only the percentage is shown, without the dot.
  const distance = resetDistance(quota, now)
  return (
    <div className="flex flex-col gap-1">
      <div className="flex flex-wrap justify-between gap-x-3">
        <span className="font-medium">{windowTitle(quota)}</span>
        <span className="text-quiet tabular-nums">
          {percentText(percentLeft(quota)!)}% left{distance && ` · ${distance}`}
        </span>
      </div>
      <WindowBar quota={quota} fill="var(--accent)" track="var(--surface-3)" />
    </div>
  )
}
