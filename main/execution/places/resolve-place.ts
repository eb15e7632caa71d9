// From a place in the menu to the connection that a conversation can be moved to.
import type { ComputerRecord, RuntimeScope } from '#letta-client'
import type { ExecutionPlace } from '../../../bridge/requests/execution.ts'
import type { CloudLink } from '../../live/cloud-link.ts'
import { accountCheck, callService } from '../account.ts'
import { resolveCloudDestination } from '../computers/cloud-sandbox.ts'
import { liveConnection, withExecutionClient } from '../computers/registry.ts'
import type { Execution } from '../execution.ts'
import { placeDeviceId } from './place-ids.ts'

const MIN_TELEPORT_LETTA_CODE = '0.34.10'
export const CONNECTION_CHANGED = "Tallowmere's connection to Letta changed, so nothing was moved."

export interface ResolvedPlace {
  connectionId: string
  deviceId: string
  name: string
  /** Of a sandbox: ends the renewing of its lease. */
  release?(): void
}

/**
 * The cloud is reached through a sandbox, any other place through the record of its computer. A
 * place that can't be used throws with the text for the person, so a result always carries a
 * connection.
 */
export function resolvePlace(
  execution: Execution,
  link: CloudLink,
  { id, kind }: ExecutionPlace,
  scope: RuntimeScope,
): Promise<ResolvedPlace> {
  const { live } = execution
  // Taken before the first wait, so that later checks compare with the account the move was begun
  // under.
  const sameAccount = accountCheck(live)
  return withExecutionClient(live, async ({ computers }) => {
    if (kind === 'cloud') {
      const post = (path: string, body: object) => callService(link, 'POST', path, { body })
      const resolveDevice = async (deviceId: string) => {
        // Time may have passed before a device is resolved, and under another account it must not
        // be looked up.
        if (!sameAccount()) throw new Error(CONNECTION_CHANGED)
        return computers.resolve(deviceId)
      }
      return resolveCloudDestination({ clock: live.clock, post, resolveDevice }, scope)
    }
    // placeDeviceId throws by itself when an id names no computer, so the check below concerns
    // only this computer without a listener.
    const deviceId = kind === 'this-pc' ? execution.thisComputer()?.deviceId : placeDeviceId(id)
    if (!deviceId) throw new Error("This computer isn't registered with Letta as a destination.")
    const computer = await computers.retrieve(deviceId)
    // A record of a device other than the one asked for counts as having no connection.
    const connectionId = computer.deviceId === deviceId ? liveConnection(computer) : null
    if (!connectionId?.startsWith('conn-')) {
      throw new Error(`${nameOf(computer)} isn't online with a Letta listener, so nothing was moved.`)
    }
    // Checked after the connection, so a computer that is offline and outdated is first reported
    // as not online.
    const refusal = destinationCapability(computer)
    if (refusal) throw new Error(refusal)
    return { connectionId, deviceId, name: nameOf(computer) }
  })
}

const nameOf = ({ name }: Pick<ComputerRecord, 'name'>) => name || 'That computer'

/** Why a computer can't take a conversation over; null when it can. */
export function destinationCapability(computer: Pick<ComputerRecord, 'name' | 'metadata'>): string | null {
  // The metadata is what the computer reports, so its type is tested. A value that isn't a string
  // counts as no version.
  const reported: unknown = computer.metadata?.lettaCodeVersion
  const version = typeof reported === 'string' ? reported.trim() : ''
  const advice = 'Nothing was moved. Update its Letta listener and try again.'
  if (version === '') {
    return `${nameOf(computer)} doesn't report which version of Letta it runs, so Tallowmere can't tell whether a conversation can be moved to it safely. ${advice}`
  }
  if (versionAtLeast(version, MIN_TELEPORT_LETTA_CODE)) return null
  return `${nameOf(computer)} runs Letta ${version}, which is older than the ${MIN_TELEPORT_LETTA_CODE} Tallowmere needs to move a conversation there safely. ${advice}`
}

/**
 * A version that can't be read as three numbers is never enough.
 */
function versionAtLeast(version: string, minimum: string): boolean {
  const [has, needs] = [version, minimum].map(text => /^(\d+)\.(\d+)\.(\d+)(?:$|[-+])/.exec(text)?.slice(1).map(Number))
  if (!has || !needs) return false
  // The first part that differs decides. 0.35.0 against 0.34.10 gives 0, 1, -10, so 1 counts and
  // the version passes. Equal versions have no such part and pass as 0.
  const difference = has.map((number, index) => number - needs[index]!).find(step => step !== 0)
  return (difference ?? 0) >= 0
}
