import type { ActivityPhase } from '../../bridge/records/chat.ts'
import type { MoveState } from '../../bridge/records/execution.ts'
import type { ShownRow } from '../store/rows.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { Spinner } from '../ui/spinner.tsx'

interface TurnStatusProps {
  running: boolean
  activity: string | null
  phase?: ActivityPhase | null
  detail?: string | null
  rows: ShownRow[]
  move?: MoveState
}

/** What the companion is doing right now; nothing while nothing happens. */
export function TurnStatus({ running, activity }: TurnStatusProps) {
  const stop = useAppStore(state => state.stop)
  if (!running) return null
  return (
    <div role="status" className="flex items-center gap-2 text-quiet">
      <Spinner />
      <span className="min-w-0 flex-1 truncate">{activity}</span>
      <Button small look="plain" onClick={() => void stop()}>
        Stop
      </Button>
    </div>
  )
}
