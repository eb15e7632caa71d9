// What is to be known of a copy before it is put to use: that it rests, that nothing wakes it, and what it holds now.
import type { RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import type { ConnectionIdentity } from '../../backup/connection-identity.ts'
import type { ChannelInventory } from '../../backup/sources/channel-inventory.ts'
import type { Live } from '../../live/live.ts'
import type { LettaSignIn } from '../../settings/sign-in/letta-sign-in.ts'
import { readCloudRecoveryCopy } from '../cloud-copy/cloud-readback.ts'
import { readLocalRecoveryCopy } from '../local-copy/local-readback.ts'
import type { RecoveryReadback } from '../readback.ts'

/** A schedule that has "fired" was one for a single time. */
const RESTING = ['paused', 'completed', 'cancelled', 'fired']

export interface ObserverNeeds {
  live: Live
  lettaSignIn: Pick<LettaSignIn, 'cloudToken'>
  connectionIdentity: ConnectionIdentity
  channelInventory: Pick<ChannelInventory, 'captureChannelInventory'>
}

export type CopyObserver = ReturnType<typeof copyObserver>

export function copyObserver({ live, lettaSignIn, connectionIdentity, channelInventory }: ObserverNeeds) {
  // Both the connection and the identity recorded at the restore must still be current, as the
  // same kind of connection may by now lead to another account.
  const isOnThisConnection = ({ target, targetConnectionIdentity }: RecoveryReceipt) =>
    connectionIdentity.isCurrent({ connection: target.connection, identity: targetConnectionIdentity })

  const targetIdle = async (agentId: string) => !(await live.running.isAtWork(agentId))

  // The schedules come first, and one that is not at rest settles the answer without a look at the
  // channels. After that, a single running bot or enabled route is enough for false.
  async function automationOff(agentId: string): Promise<boolean> {
    const { tasks } = await live.control.request('cron_list', { agent_id: agentId })
    // An answer without a list must not pass for an empty one: an empty list means that nothing is
    // scheduled, and would count as off.
    if (!Array.isArray(tasks)) throw new Error('Schedule inventory is unavailable.')
    // A task with a missing or unknown status counts as awake, since its text, such as
    // "undefined", is not among the resting ones.
    if (!tasks.every(task => RESTING.includes(String(task?.status)))) return false
    const { bots, routes } = await channelInventory.captureChannelInventory(agentId)
    return bots.every(bot => !bot.running) && routes.every(route => !route.enabled)
  }

  // Rejects when the copy cannot be read, and never answers with a partial result of its own. The
  // connection is checked first because the agent's id means something only there.
  async function readRecoveryTarget(receipt: RecoveryReceipt): Promise<RecoveryReadback> {
    if (!isOnThisConnection(receipt)) throw new Error('The recovery copy belongs to a different connection or account.')
    const { agentId } = receipt.target
    const config = live.settings.getConnectionConfig()
    if (config.backend === 'local') {
      // Handed over rather than called here, so that the local reader decides when to check.
      // Unlike targetIdle it throws, which ends the reading.
      async function assertQuiescent() {
        if (await live.running.isAtWork(agentId))
          throw new Error('The recovery copy is working; wait before verifying it.')
      }
      return readLocalRecoveryCopy({ agentId, runtimeHome: connectionIdentity.home(), assertQuiescent })
    }
    if (config.backend !== 'cloud') throw new Error('This destination has no verified recovery readback adapter.')
    const baseUrl = connectionIdentity.baseUrl()
    // Without a token the reading stops here, before the cloud reader is called.
    const token = await lettaSignIn.cloudToken(config)
    if (!token) throw new Error("Sign in to the recovery copy's Cloud account first.")
    const shared = sharedRepositoriesOf(receipt)
    return readCloudRecoveryCopy({
      agentId,
      baseUrl,
      token,
      connectionIdentity: receipt.targetConnectionIdentity,
      shared,
    })
  }

  return { isOnThisConnection, targetIdle, automationOff, readRecoveryTarget }
}

/**
 * Keeps only the mappings of repositories, in the receipt's order. One with destinationId "r1" and
 * destinationName "Notes" becomes { id: "r1", name: "Notes" }, and a conversation is dropped.
 */
const sharedRepositoriesOf = ({ mappings }: RecoveryReceipt) =>
  mappings
    .filter(({ kind }) => kind === 'repository')
    .map(({ destinationId: id, destinationName: name }) => {
      // A missing or empty name fails the whole reading. Leaving the entry out would hand the
      // reader a shorter list than the receipt vouches for.
      if (!name) throw new Error('Recovery repository mapping is incomplete.')
      return { id, name }
    })
