// Makes sure that the computer chosen for a reply is there. When it isn't, the message goes nowhere else.
import { isDeepStrictEqual } from 'node:util'
import type { CloudAgentClient, ComputerRecord } from '#letta-client'
import type { Live } from '../../live/live.ts'
import { currentAccount, statusOf } from '../account.ts'
import type { Execution } from '../execution.ts'
import { throwIfStopped } from '../stop-reason.ts'
import { closeClient, executionClient, liveConnection, workingDirectoryOf } from './registry.ts'

/** A place other than this application, ready for one reply. */
export interface PreparedExecution {
  /** Belongs to the caller, who closes it. */
  client: CloudAgentClient
  /** Absent for a sandbox that the service is still to pick. */
  connectionId?: string
  /** Another computer's own working folder. */
  cwd?: string
  /** Fails when the place is no longer what it was at the preparation. */
  validateSource(): Promise<void>
}

export async function prepareRemoteExecution(
  live: Live,
  signal: AbortSignal,
  { deviceId, name }: { deviceId: string; name: string },
): Promise<PreparedExecution> {
  const account = currentAccount(live)
  const check = () => {
    throwIfStopped(signal)
    if (!isOnCloudAs(live, account)) throw new Error('Account changed before execution admission.')
  }
  const changed = "The selected computer's listener lease changed. Retry explicitly; nothing was sent elsewhere."
  return prepare(live, deviceId, check, changed, computer => {
    if (computer && computer.deviceId !== deviceId) {
      throw new Error('Letta returned a different computer. Select the intended computer again.')
    }
    const connectionId = computer && liveConnection(computer)
    if (connectionId) return { connectionId, cwd: workingDirectoryOf(computer) }
    throw new Error(
      `${name} is offline. Start its Letta listener or explicitly choose another computer. Nothing was sent elsewhere.`,
    )
  })
}

export async function prepareDesktopListenerExecution(
  execution: Execution,
  signal: AbortSignal,
): Promise<PreparedExecution> {
  const { live } = execution
  const account = currentAccount(live)
  const source = execution.thisComputer()
  const check = () => {
    throwIfStopped(signal)
    const isSame = source?.account === account && isDeepStrictEqual(execution.thisComputer(), source)
    if (isSame && isOnCloudAs(live, account)) return source
    throw new Error("This computer's opted-in listener is unavailable or changed. Nothing was sent elsewhere.")
  }
  const { deviceId } = check()
  const changed = "This computer's listener lease changed. Retry explicitly; nothing was sent elsewhere."
  return prepare(live, deviceId, check, changed, computer => {
    const connectionId = computer?.deviceId === deviceId ? liveConnection(computer) : null
    if (connectionId?.startsWith('conn-')) return { connectionId }
    throw new Error("This computer's registered listener could not be verified online. Nothing was sent elsewhere.")
  })
}

/** `connectionId` is the sandbox in which the chat is known to run. */
export async function prepareCloudExecution(live: Live, connectionId?: string): Promise<PreparedExecution> {
  return { client: await executionClient(live), connectionId, validateSource: async () => {} }
}

/** `check` runs around every call of the service; `accept` refuses a computer that can't take the reply. */
async function prepare(
  live: Live,
  deviceId: string,
  check: () => void,
  changed: string,
  accept: (computer: ComputerRecord | null) => { connectionId: string; cwd?: string },
): Promise<PreparedExecution> {
  const client = await executionClient(live)
  async function read(): Promise<ComputerRecord | null> {
    check()
    const computer = await client.computers.retrieve(deviceId).catch(failure => {
      // One that the account no longer knows is away as well.
      if (statusOf(failure) === 404) return null
      throw failure
    })
    check()
    return computer
  }
  try {
    const place = accept(await read())
    async function validateSource(): Promise<void> {
      const computer = await read()
      if (computer?.deviceId !== deviceId || liveConnection(computer) !== place.connectionId) throw new Error(changed)
    }
    return { client, ...place, validateSource }
  } catch (failure) {
    closeClient(client)
    throw failure
  }
}

const isOnCloudAs = (live: Live, account: string) =>
  currentAccount(live) === account && live.settings.getConnectionConfig().backend === 'cloud'
