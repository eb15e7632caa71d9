// Names and values that a companion's tools may use. The runtime keeps them; a value never comes back from there.
import type { ControlConnection } from '../runtime/control-connection.ts'

/**
 * 1 to 100 characters, the first one no digit: `_KEY2` passes, `2KEY` doesn't.
 */
const NAME = /^[a-z_][a-z0-9_]{0,99}$/i

/**
 * Sorted without a comparison function, so capitals come before small letters: `B` before `a`.
 */
export async function listSecretNames(control: ControlConnection, agentId: string): Promise<string[]> {
  const { secrets } = await control.request('secret_list', { agent_id: agentId })
  return ((secrets ?? []) as { key: string }[]).map(({ key }) => key).sort()
}

/**
 * Not an async function, so a bad name or value throws at the call itself instead of rejecting the
 * promise.
 */
export function setSecret(control: ControlConnection, agentId: string, name: string, value: string): Promise<string[]> {
  if (!NAME.test(name)) throw new Error('Use letters, numbers and underscores for the name, like SPOTIFY_TOKEN.')
  if (value === '') throw new Error('The value is empty.')
  return change(control, agentId, { set: { [name]: value }, unset: [] })
}

export const removeSecret = (control: ControlConnection, agentId: string, name: string) =>
  change(control, agentId, { set: {}, unset: [name] })

/**
 * Asks for the names again after the change, so the result is what the runtime holds and not what
 * was sent.
 */
async function change(
  control: ControlConnection,
  agentId: string,
  changes: { set: Record<string, string>; unset: string[] },
): Promise<string[]> {
  await control.request('secret_apply', { agent_id: agentId, ...changes })
  return listSecretNames(control, agentId)
}
