/*
 * Shows the store's connection as one of three states: a problem with the ways out of it, the
 * detail of a ready connection, or a spinner while neither is known.
 */
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Dot } from '../../ui/states/dot.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'

/** Whether the window reaches the companions, and where they live. */
export function ConnectionBadge() {
  const connection = useAppStore(state => state.connection)
  if (connection?.status === 'error') return <ConnectionProblem error={connection.error} />
  // A connection that is not there yet counts like any other unready status and shows
  // 'Connecting'.
  const ready = connection?.status === 'ready'
  return (
    <div role="status" className="flex min-w-0 flex-1 items-center gap-2 text-quiet text-sm">
      <span className="grid size-3.5 shrink-0 place-items-center">
        {ready ? <Dot tone="good" /> : <Spinner size={14} />}
      </span>
      <span className="truncate" title={ready ? connection.detail : undefined}>
        {ready ? connection.detail : 'Connecting'}
      </span>
    </div>
  )
}

/**
 * The wording of the error decides what is offered: 'Please sign in again' brings the second
 * button, in capitals or not, and 'Connection refused' does not. An empty error leaves out the
 * paragraph, but Reconnect stays.
 */
function ConnectionProblem({ error }: { error: string }) {
  const reconnect = useAppStore(state => state.reconnect)
  const openSettings = useAppStore(state => state.openSettings)
  return (
    <div role="status" className="flex min-w-0 flex-1 flex-col gap-1.5 py-1.5 text-sm">
      <div className="flex items-center gap-2 font-medium" title={error}>
        <Dot tone="bad" />
        Not connected
      </div>
      {error && <p className="line-clamp-3 break-words text-quiet">{error}</p>}
      <div className="flex gap-1.5">
        <Button small onClick={reconnect}>
          Reconnect
        </Button>
        {/sign in/i.test(error) && (
          <Button small look="plain" onClick={() => openSettings('connection')}>
            Sign in
          </Button>
        )}
      </div>
    </div>
  )
}
