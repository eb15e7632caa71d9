// The listed connectors of one companion on one backend. No answer for another is ever shown as this one's.
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { Connector, ConnectorImport } from '../../bridge/requests/connectors.ts'
import { requestFailure } from '../store/request-failure.ts'
import { useBridge, useStoreApi } from '../store/use-app-store.tsx'
import { useIsShown } from '../ui/use-is-shown.ts'

/** Whether the screen is still there, and still for the companion and the backend that it was shown for. */
function useCurrentView(): () => boolean {
  const store = useStoreApi()
  const isShown = useIsShown()
  const [first] = useState(store.getState)
  return () => {
    const { agentId, backendEpoch } = store.getState()
    return isShown() && agentId === first.agentId && backendEpoch === first.backendEpoch
  }
}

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
  const isLive = useCurrentView()
  const [connectors, setConnectors] = useState<Connector[] | null>(null)
  const [lettaError, setLettaError] = useState<string | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [imports, setImports] = useState<ConnectorImport[]>([])
  const [loading, setLoading] = useState(true)
  const requests = useRef(0)
  const actionEpoch = useRef(0)

  /** Never fails. */
  async function load(): Promise<void> {
    if (!isLive()) return
    const request = ++requests.current
    const counts = () => isLive() && requests.current === request
    setLoading(true)
    setError(null)
    setLettaError(null)
    try {
      const listed = await bridge.listConnectors(agentId)
      if (!counts()) return
      setConnectors(listed.connectors)
      setLettaError(listed.lettaError)
    } catch (failure) {
      if (!counts()) return
      setError(requestFailure(failure))
      setConnectors(shown => shown?.map(unverified) ?? null)
    }
    setLoading(false)
    void bridge
      .listConnectorImports()
      .catch(() => [])
      .then(found => counts() && setImports(found))
  }

  const loadFirst = useEffectEvent(load)
  useEffect(() => void loadFirst(), [])

  return {
    agentId,
    companion,
    connectors,
    lettaError,
    error,
    imports,
    loading,
    isLive,
    load,
    setError,
    /** Who refreshes starts anew: what fails of the actions before is no longer told. */
    refresh(): void {
      actionEpoch.current += 1
      void load()
    },
    /** Gives the test whether the action's failure is still to be told. */
    beginAction(): () => boolean {
      const epoch = actionEpoch.current
      return () => isLive() && actionEpoch.current === epoch
    },
  }
}
