import type { Bridge } from '../../bridge/bridge.ts'
import type { ConnectorInput } from '../../bridge/requests/connectors.ts'

/** Saves a connector and sets it up. When that fails it is removed again, so that nothing half-made stays behind. */
export async function addOrNothing(
  bridge: Bridge,
  input: ConnectorInput,
  setUp: (id: string) => Promise<unknown>,
): Promise<void> {
  const { id } = await bridge.saveConnector(input)
  try {
    await setUp(id)
  } catch (failure) {
    // The person is told why the set-up failed; a connector that stays is seen in the list.
    await bridge.removeConnector(id).catch(() => {})
    throw failure
  }
}
