/*
 * Covers the time before the first view, and supplies the failure box and retry button that the
 * plan card also uses.
 */
import { Button } from '../../ui/button.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import type { UsageState } from './use-gpt-usage.ts'

/** Stands in until there is a view. */
export function GptUsagePending({ state }: { state: UsageState }) {
  if (state.view) return null
  // Tested before the error, so a retry shows loading even if an earlier message is still held.
  if (state.busy) return <Loading label="Reading usage" />
  // With no error either, nothing is drawn.
  return state.error && <UsageFailure message={state.error} state={state} />
}

export const UsageFailure = ({ message, state }: { message: string; state: UsageState }) => (
  <InlineNotice kind="failure" className="text-sm">
    <p className="font-medium">Usage couldn't be read</p>
    <p className="wrap-anywhere mb-2">{message}</p>
    <TryAgain state={state} />
  </InlineNotice>
)

export const TryAgain = ({ state: { busy, refresh } }: { state: UsageState }) => (
  <Button small busy={busy} onClick={refresh}>
    Try again
  </Button>
)
