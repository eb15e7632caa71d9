import type { Clock } from '../system/clock.ts'
import { every } from '../system/every.ts'
import type { ControlConnection } from './control-connection.ts'

const LOOK_MS = 5000
const ANSWER_MS = 10_000

/**
 * Watches the line to a server of the person's own: no process here would tell that it is gone, and one that vanished
 * without a word still looks open. `lost` is called once; gives what ends the watch.
 */
export function watchServerLine(control: ControlConnection, clock: Clock, lost: () => void): () => void {
  let isOver = false
  const ends = new Set<() => void>()
  const end = () => {
    isOver = true
    for (const stop of ends) stop()
  }
  const gone = () => {
    if (isOver) return
    end()
    lost()
  }
  ends.add(every(clock, LOOK_MS, () => control.requestAllowingFailure('server_info', {}, ANSWER_MS).catch(gone)))
  control.connect().then(client => {
    if (!isOver) ends.add(client.onDisconnect(gone))
  }, gone)
  return end
}
