import { type AgentClient, LettaConnectionError, type NewAgent } from '#letta-client'
import { describeError } from '../../bridge/describe-error.ts'
import { readPages } from '../live/record-pages.ts'
import { type Clock, pause } from '../system/clock.ts'

const LOOKS = 24
const LOOK_EVERY_MS = 5000

/**
 * Makes agents, and looks for one whose answer came too late or was lost with its connection: it's the one of that name
 * that wasn't there before. When nobody knows who was there, it isn't looked for, since an older companion of the same
 * name would be taken for the new one.
 */
export async function patientCreation(connected: () => Promise<AgentClient>, clock: Clock) {
  const client = await connected()
  const everybody = async () => readPages((await connected()).agents.list)
  const before = await everybody().catch(() => null)
  const known = before && new Set(before.map(agent => agent.id))

  return async (fields: NewAgent): Promise<string> => {
    try {
      return await client.createAgent(fields)
    } catch (failure) {
      const isLost = failure instanceof LettaConnectionError
      if (!known || !(isLost || describeError(failure).startsWith('Timed out waiting for'))) throw failure
      console.warn(`[agents] creating ${fields.name} is ${isLost ? 'unconfirmed' : 'slow'}; looking for it`)
      for (let look = 0; look < LOOKS; look++) {
        await pause(clock, LOOK_EVERY_MS)
        const agents = await everybody().catch(() => null)
        const created = agents?.find(agent => !known.has(agent.id) && agent.name === fields.name)
        if (created) return created.id
        // The runtime that was asked is gone, or has answered: nothing more comes of it.
        if (isLost && agents) throw failure
      }
      throw failure
    }
  }
}
