/*
 * Draws one checkbox that switches all of this computer's connectors for the list's companion,
 * with short notes about those of the account. A click changes the connectors that differ and then
 * reloads the list. Meanwhile the checkbox is disabled and shows the target instead of the
 * changing state.
 */
import { useState } from 'react'
import type { Connector } from '../../../bridge/requests/connectors.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Checkbox } from '../../ui/forms/checkbox.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import type { ConnectorList } from '../use-connector-list.ts'
import { switchedAgents } from './attachment.ts'

/** Only for this computer's connectors: those of the account may bring hundreds of tools. */
export function AllConnectorsSwitch({ list, connectors }: { list: ConnectorList; connectors: Connector[] }) {
  const bridge = useBridge()
  /** What all are being switched to. */
  const [target, setTarget] = useState<boolean | null>(null)
  const onComputer = connectors.filter(({ where }) => where === 'computer')
  const isOn = ({ agentIds }: Connector) => agentIds.includes(list.agentId)
  const allOn = onComputer.every(isOn)

  // Sends only real changes, one at a time: with one of three connectors on, switching on makes
  // two requests. A failure leaves the later ones untouched.
  async function turnEach(on: boolean): Promise<void> {
    for (const connector of onComputer.filter(connector => isOn(connector) !== on)) {
      if (!list.isLive()) return
      await bridge.setConnectorAgents(connector.id, switchedAgents(connector, list.agentId, on))
    }
  }

  // From a mixed state allOn is false, so a click switches all on.
  async function turn(): Promise<void> {
    setTarget(!allOn)
    list.setError(null)
    // The failure is kept as a value, so that the reload still runs and shows the connectors that
    // were changed before it.
    const failure = await turnEach(!allOn).then(() => null, requestFailure)
    await list.load()
    if (failure !== null && list.isLive()) list.setError(failure)
    // Cleared after the reload, so the checkbox doesn't fall back to the old state in between.
    setTarget(null)
  }

  return (
    <div className="flex flex-col gap-1 text-sm empty:hidden">
      {onComputer.length > 1 && (
        <div className="flex items-center gap-2">
          {target !== null && <Spinner size={14} />}
          <Checkbox
            label={`All computer connectors on for ${list.companion}`}
            checked={target ?? allOn}
            indeterminate={target === null && !allOn && onComputer.some(isOn)}
            disabled={target !== null || list.loading}
            onChange={turn}
          />
        </div>
      )}
      {onComputer.length < connectors.length && (
        <p className="text-quiet">Letta account connectors: choose tools individually.</p>
      )}
      {list.lettaError && (
        <p className="text-quiet">Cloud connectors unavailable. Refresh discovery to choose their tools separately.</p>
      )}
    </div>
  )
}
