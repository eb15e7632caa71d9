import type { Bridge } from '../../bridge/bridge.ts'
import type { Connector, ConnectorInput } from '../../bridge/requests/connectors.ts'

/**
 * Saves a connector and sets it up. When that fails, or the person gives up, it is removed again, so that nothing
 * half-made stays behind.
 */
export async function addOrNothing(
  bridge: Bridge,
  input: ConnectorInput,
  setUp: (id: string) => Promise<unknown>,
  givenUp?: AbortSignal,
): Promise<void> {
  const made = await bridge.saveConnector(input)
  const givingUp = new Promise<never>((_, reject) => {
    givenUp?.addEventListener('abort', () => reject(givenUp.reason))
    if (givenUp?.aborted) reject(givenUp.reason)
  })
  try {
    await Promise.race([setUp(made.id), givingUp])
  } catch (failure) {
    // The person is told why the set-up failed; a connector that stays is seen in the list.
    await removeUnused(bridge, made, input.agentIds[0] ?? '').catch(() => {})
    throw failure
  }
}

/** A set-up may fail minutes later, when the person has long signed in on the connector's card, or changed it there. */
async function removeUnused(bridge: Bridge, made: Connector, agentId: string): Promise<void> {
  const { connectors } = await bridge.listConnectors(agentId)
  const now = connectors.find(({ id }) => id === made.id)
  if (!now || JSON.stringify(now) === JSON.stringify(made)) await bridge.removeConnector(made.id)
}
