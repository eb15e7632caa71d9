// A copy is made where the application is connected now, and nowhere else.
import type { ConnectionIdentity } from '../backup/connection-identity.ts'
import type { LocalRecovery } from '../backup/sources/local-recovery.ts'
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import type { LettaSignIn } from '../settings/sign-in/letta-sign-in.ts'
import { createCloudRestoreDestination } from './cloud-copy/cloud-destination.ts'
import { createLocalRestoreDestination } from './local-copy/local-destination.ts'
import { passingWork } from './passing-work.ts'
import type { RecoveryFences } from './recovery-fences.ts'
import { beforeAllocation, type RestoreDestination } from './restore/destination.ts'

/**
 * The longest wait for running work to end; a shorter `patienceMs` of the local recovery wins.
 */
const START_PATIENCE_MS = 30_000
const BUSY = 'Wait for all active turns before native recovery.'

export interface DestinationNeeds {
  live: Live
  program: Pick<LettaProgram, 'resolveLettaCli'>
  lettaSignIn: Pick<LettaSignIn, 'cloudToken'>
  connectionIdentity: ConnectionIdentity
  localRecovery: LocalRecovery
  fences: RecoveryFences
}

/** `assertBinding` fails once the connection, the account or the backup folder is another than at the preview. */
export async function chooseDestination(
  needs: DestinationNeeds,
  assertBinding: () => void,
): Promise<RestoreDestination> {
  const onAllocated = (id: string) => needs.fences.fenceAgentForRecovery(id)
  // Read once, so the kind of destination stays as chosen here even if the settings change
  // afterwards.
  const isLocal = needs.live.settings.getConnectionConfig().backend === 'local'
  const destination = isLocal
    ? onThisComputer(needs, onAllocated)
    : await onRurorOviva(needs, onAllocated, assertBinding)
  // The method is replaced on the object itself, so the former one is kept first. It is bound
  // because it reads the destination's own state through `this`.
  const create = destination.createInactiveAgent.bind(destination)
  destination.createInactiveAgent = async input => {
    await beforeAllocation(async () => {
      // A later step stops the runtime for a moment, for which everything has to rest. Refused now, it leaves no half-made
      // copy behind.
      if (isLocal) await assertNothingRuns(needs)
      // Comes after the wait, which may take up to 30 seconds in which the connection could have
      // changed.
      assertBinding()
    })
    const created = await create(input)
    // The cloud destination has by now reported the same id through `onAllocated`, so the fence
    // has to bear being set twice.
    onAllocated(created.id)
    return created
  }
  return destination
}

/** Also no bot, schedule or dream. A short reply is waited for. */
async function assertNothingRuns({ live, localRecovery }: DestinationNeeds): Promise<void> {
  // With a patience of 5000 ms the wait is 5 seconds, with 60,000 ms it is 30.
  const waitMs = Math.min(START_PATIENCE_MS, localRecovery.patienceMs)
  if (await live.running.restsWithin(waitMs, undefined, passingWork.signal)) return
  throw new Error(
    `${BUSY} Nothing was restored. Try again once they have ended; one may be waiting for your permission.`,
  )
}

type OnAllocated = (id: string) => void

function onThisComputer(needs: DestinationNeeds, onAllocated: OnAllocated): RestoreDestination {
  const { live, program, connectionIdentity, localRecovery } = needs
  return createLocalRestoreDestination({
    runtimeHome: connectionIdentity.home(),
    // Asked for at each use and not held from here on.
    getLocalClient: () => localRecovery.getLocalRecoveryClient(),
    onAllocated,
    nativeRuntime: {
      cliPath: program.resolveLettaCli(),
      withStoppedRuntime: publish => localRecovery.withLocalRecoveryRuntimeStopped(publish, passingWork.signal),
      async assertQuiescent(id) {
        // Asks about one companion and refuses at once, unlike `assertNothingRuns`, which waits
        // for everything.
        if (await live.running.isAtWork(id)) throw new Error(BUSY)
      },
    },
  })
}

async function onRurorOviva(needs: DestinationNeeds, onAllocated: OnAllocated, assertBinding: () => void) {
  const { live, lettaSignIn, connectionIdentity } = needs
  // The token belongs to the connection as it is now. No token ends the choice before a
  // destination exists.
  const token = await lettaSignIn.cloudToken(live.settings.getConnectionConfig())
  if (!token) throw new Error('Sign in to Ruror Oviva or supply an API key before previewing recovery.')
  // Fetching the token took time. Checked again here, the token, the base URL and the identity
  // below belong to the connection of the preview.
  assertBinding()
  return createCloudRestoreDestination({
    baseUrl: connectionIdentity.baseUrl(),
    token,
    connectionIdentity: connectionIdentity.recoveryConnectionIdentity(),
    // Being async, it turns a throw of `assertBinding` into a rejected promise.
    assertConnection: async () => assertBinding(),
    onAllocated,
  })
}
