/*
 * Tells in one line how the connection stands, or what saving a form would change about it. The
 * outer element stays mounted with its `status` role while the text inside it changes, and the
 * store supplies both the connection and the way to retry.
 */
import type { ReactNode } from 'react'
import type { Backend } from '../../../bridge/records/settings.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../button.tsx'
import { Spinner } from './spinner.tsx'

const PLACES = { local: 'this computer', cloud: 'Ruror Oviva', remote: 'your server' }

interface ConnectionStatusProps {
  /** Where a form would lead. */
  chosen?: Backend
  /** Why it couldn't be saved. */
  error?: string | null
}

export const ConnectionStatus = (props: ConnectionStatusProps) => (
  <div
    role="status"
    className="flex min-h-[34px] min-w-0 flex-1 flex-wrap items-center gap-2 break-words leading-normal"
  >
    <StatusText {...props} />
  </div>
)

function StatusText({ chosen, error }: ConnectionStatusProps): ReactNode {
  const connection = useAppStore(state => state.connection)
  const reconnect = useAppStore(state => state.reconnect)
  if (error) return <span className="min-w-0 text-bad">{error}</span>
  // Asked before the status: with `local` connected and `cloud` chosen, the line speaks of the
  // switch even while the present connection is failing.
  if (chosen && connection && connection.backend !== chosen)
    return <span className="text-quiet">Save to switch to {PLACES[chosen]}.</span>
  // A store without a connection yet counts as connecting.
  if (!connection || connection.status === 'connecting')
    return (
      <>
        <Spinner size={14} />
        <span className="text-quiet">Connecting</span>
      </>
    )
  if (connection.status === 'ready') return <span className="min-w-0 text-good">Connected to {connection.detail}</span>
  return (
    <>
      <span className="min-w-0 text-bad">{connection.error}</span>
      <Button small onClick={reconnect}>
        Retry
      </Button>
    </>
  )
}
