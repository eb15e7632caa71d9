// The connectors of one companion, and what is being done with them.
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Connector } from '../../bridge/requests/connectors.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { useIsShown } from '../ui/use-is-shown.ts'
import { useReading } from '../ui/use-reading.ts'

/** Without a discovery's id nothing can be changed on it. */
const unverified = (connector: Connector): Connector =>
  connector.where === 'computer'
    ? connector
    : {
        ...connector,
        cloudDiscovery: {
          discoveryId: '',
          catalog: connector.cloudDiscovery?.catalog ?? 'unavailable',
          attachment: 'unknown',
          error: 'Could not refresh attachment state. Retry discovery before changing tools.',
        },
      }

/** What all parts of the screen share. */
export type ConnectorList = ReturnType<typeof useConnectorList>

export function useConnectorList(agentId: string, companion: string) {
  const bridge = useBridge()
  const isLive = useIsShown()
  // Those on this computer are there without a connection too.
  const listed = useReading(agentId, () => bridge.listConnectors(agentId), { alsoOffline: true })
  const imports = useReading(agentId, bridge.listConnectorImports, { alsoOffline: true })
  const [actionError, setError] = useState<string | null>(null)
  const actionEpoch = useRef(0)
  const [refreshes, setRefreshes] = useState(0)
  const connectors = listed.value?.connectors ?? null

  async function load(): Promise<void> {
    setError(null)
    void imports.read()
    await listed.read()
  }

  /** Its card may have been left while the person was in the browser, and opened anew. */
  const onSignedIn = useEffectEvent((connectorId: string) => {
    if (connectors?.some(({ id, signedIn }) => id === connectorId && !signedIn)) void load()
  })
  useEffect(
    () => bridge.onEvent(event => event.type === 'connector.signedIn' && onSignedIn(event.connectorId)),
    [bridge],
  )

  return {
    agentId,
    companion,
    connectors: listed.error === null ? connectors : (connectors?.map(unverified) ?? null),
    lettaError: listed.error === null ? (listed.value?.lettaError ?? null) : null,
    error: actionError ?? listed.error,
    imports: imports.value ?? [],
    loading: listed.busy,
    isLive,
    /** Never fails. */
    load,
    setError,
    /** How often the person has refreshed. */
    refreshes,
    /** Who refreshes starts anew: what fails of the actions before is no longer told. */
    refresh(): void {
      actionEpoch.current += 1
      setRefreshes(count => count + 1)
      void load()
    },
    /** Gives the test whether the action's failure is still to be told. */
    beginAction(): () => boolean {
      const epoch = actionEpoch.current
      return () => isLive() && actionEpoch.current === epoch
    },
  }
}
