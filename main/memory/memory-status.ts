// Looks at the copy of a memory on this computer while its sync is paused. Nothing is fetched, and no model runs.
import type { MemoryOverview, MemoryStatus } from '../../bridge/requests/memory.ts'
import type { ControlConnection, ControlLease } from '../runtime/control-connection.ts'
import { memoryOverview, overviewRequest } from './memory-overview.ts'

const STATUS_TIMEOUT_MS = 15_000
const RECOVER_TIMEOUT_MS = 60_000
const LOCAL_OVERVIEW_TIMEOUT_MS = 60_000

const STATUSES: MemoryStatus['status'][] = ['clean', 'dirty', 'conflict', 'busy', 'review_blocked']

/** Gives `checkMemoryStatus`. Whoever asks about a companion while it's being asked about gets the same answer. */
export function memoryStatusChecks(control: ControlConnection): (agentId: string) => Promise<MemoryStatus> {
  const running = new Map<string, Promise<MemoryStatus>>()
  return agentId => {
    const key = `${control.controlGeneration()}:${agentId}`
    const check =
      running.get(key) ??
      control
        .withControlClient(lease => readStatus(control, lease, agentId))
        .catch(cause => {
          throw new Error('Safe local memory status is unavailable. Try checking again.', { cause })
        })
        .finally(() => running.delete(key))
    running.set(key, check)
    return check
  }
}

async function readStatus(control: ControlConnection, lease: ControlLease, agent_id: string): Promise<MemoryStatus> {
  async function ask(): Promise<MemoryStatus['status']> {
    const reply = await control.requestAllowingFailureOn(
      lease,
      'tallowmere_memory_status',
      { agent_id },
      STATUS_TIMEOUT_MS,
    )
    checkUnchanged(control, lease)
    const isInspection = reply.success === true && reply.done === true && reply.local_inspection === true
    const status = STATUSES.find(known => known === reply.local_status)
    if (!isInspection || !status) throw new Error('The runtime did not inspect the local copy.')
    return status
  }

  let status = await ask()
  if (status === 'busy' || status === 'review_blocked') {
    // Whether it helped shows in the next status.
    await control
      .requestAllowingFailureOn(lease, 'tallowmere_memory_review_recover', { agent_id }, RECOVER_TIMEOUT_MS)
      .catch(() => {})
    status = await ask()
  }
  return status === 'clean' ? { status, overview: await localOverview(control, lease, agent_id) } : { status }
}

/** Fails unless the runtime vouches for every part as read from the local copy. */
export async function localOverview(
  control: ControlConnection,
  lease: ControlLease,
  agent_id: string,
): Promise<MemoryOverview> {
  const parts = await control.requestChunksOn(
    lease,
    'tallowmere_memory_local_overview',
    overviewRequest(agent_id),
    LOCAL_OVERVIEW_TIMEOUT_MS,
  )
  checkUnchanged(control, lease)
  if (parts.length === 0 || parts.some(part => part.local_overview !== true)) {
    throw new Error('The runtime did not read the overview from the local copy.')
  }
  return memoryOverview(parts)
}

function checkUnchanged(control: ControlConnection, { generation }: ControlLease): void {
  if (generation !== control.controlGeneration()) throw new Error('The memory connection changed.')
}
