import { useState } from 'react'
import { requestFailure } from '../../store/request-failure.ts'
import type { ConnectorList } from '../use-connector-list.ts'

/** When the list is loaded again. A switch that failed may have happened all the same. */
const RELOADS = { switch: 'always', test: 'never', signIn: 'success', signOut: 'success', remove: 'success' } as const

type ActionName = keyof typeof RELOADS

export type CardActions = ReturnType<typeof useCardActions>

/** A card runs one action at a time. */
export function useCardActions(list: ConnectorList) {
  const [running, setRunning] = useState<ActionName | null>(null)
  const [error, setError] = useState<string | null>(null)

  async function run(name: ActionName, work: () => Promise<unknown>): Promise<void> {
    if (running || !list.isLive()) return
    const isStillTold = list.beginAction()
    setRunning(name)
    setError(null)
    const failure = await work().then(() => null, requestFailure)
    // A load clears the screen's error, so it comes first.
    if (RELOADS[name] === 'always' || (RELOADS[name] === 'success' && failure === null)) await list.load()
    if (failure !== null && isStillTold()) {
      setError(failure)
      list.setError(failure)
    }
    setRunning(null)
  }

  return { running, error, setError, run }
}
