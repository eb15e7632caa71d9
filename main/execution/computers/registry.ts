// The computers that are registered with the account, and the client that reaches them.
import { type CloudAgentClient, type ComputerRecord, createAgentClient, type SocketClass } from '#letta-client'
import type { ComputerSummary } from '../../../bridge/requests/execution.ts'
import type { Live } from '../../live/live.ts'
import { helperAwareWebSocket } from '../../runtime/helper-aware-socket.ts'
import { lettaCloudApiUrl } from '../../settings/sign-in/letta-sign-in.ts'

/**
 * The number of records asked for at a time; a longer list is read page by page.
 */
const PAGE = 100

/** Whoever opens it closes it. */
export async function executionClient(live: Live): Promise<CloudAgentClient> {
  const { backend, lettaSignedIn, apiKey, apiBaseUrl } = live.settings.getConnectionConfig()
  // Refused before a token is fetched, so another backend causes no request to the sign-in.
  if (backend !== 'cloud') throw new Error('Connected computers are available with Ruror Oviva.')
  // The API key may belong to another account than the sign-in.
  const token = lettaSignedIn ? await live.lettaSignIn.currentLettaAccessToken() : apiKey
  if (!token) throw new Error('Sign in to Ruror Oviva before choosing a computer.')
  // An empty address in the settings counts as none: next comes that of the current link, then the
  // default.
  const baseUrl = apiBaseUrl || live.connection.cloudLink?.baseUrl || lettaCloudApiUrl()
  const WebSocket: SocketClass = helperAwareWebSocket(live.helpers)
  return createAgentClient({ backend, apiKey: token, baseUrl, clientId: live.settings.ownDeviceId(), WebSocket })
}

/**
 * Doesn't wait, and swallows a failure to close, so that it can't hide the error or delay the
 * result of the work before it.
 */
export const closeClient = (client: { close(): Promise<void> } | undefined) => void client?.close().catch(() => {})

/**
 * Closes the client whether the work succeeds or fails. `work` has to report failure through its
 * promise, since the closing hangs on that.
 */
export async function withExecutionClient<Result>(
  live: Live,
  work: (client: CloudAgentClient) => Promise<Result>,
): Promise<Result> {
  const client = await executionClient(live)
  return work(client).finally(() => closeClient(client))
}

/** One for each device, by name. */
export const listExecutionComputers = (live: Live): Promise<ComputerSummary[]> =>
  withExecutionClient(live, async client =>
    (await readComputers(client, false)).map(summaryOf).sort((a, b) => a.name.localeCompare(b.name)),
  )

/** The account's computers, one record for each device. */
export async function readComputers(
  { computers }: Pick<CloudAgentClient, 'computers'>,
  onlineOnly: boolean,
): Promise<ComputerRecord[]> {
  const byDevice = new Map<string, ComputerRecord>()
  // The cursors already used. Meeting one again means that the pages go in a circle.
  const cursors = new Set<string>()
  for (let after: string | undefined; ; ) {
    const { connections, hasNextPage } = await computers.list({ limit: PAGE, onlineOnly, after })
    for (const record of connections) {
      const kept = byDevice.get(record.deviceId)
      // A record without a device id can't be chosen as a computer and is skipped.
      if (record.deviceId && (!kept || preferRegistration(record, kept))) byDevice.set(record.deviceId, record)
    }
    if (!hasNextPage) return [...byDevice.values()]
    // The cursor is the last record as received, even a skipped one. An empty page that promises
    // more yields no cursor, and asking without one would start over from the first page.
    after = connections.at(-1)?.id
    if (!after || cursors.has(after)) throw new Error("Letta's computer list did not advance. Refresh and try again.")
    cursors.add(after)
  }
}

/** The connection of a computer that is online. */
export const liveConnection = ({ status, connectionId }: ComputerRecord): string | null =>
  (status === 'online' && connectionId) || null

export function workingDirectoryOf({ metadata }: ComputerRecord): string | undefined {
  return typeof metadata?.workingDirectory === 'string' ? metadata.workingDirectory : undefined
}

/** Of two registrations of a device the one that is online counts, else the newer one. */
function preferRegistration(candidate: ComputerRecord, kept: ComputerRecord): boolean {
  // When just one of the two is online it wins, whatever the times say.
  const isLive = liveConnection(candidate) !== null
  if (isLive !== (liveConnection(kept) !== null)) return isLive
  // A missing, negative or non-numeric time becomes -1, which keeps NaN out of the subtraction and
  // puts it behind a real 0: with equal `lastSeenAt`, a `connectedAt` of 0 against -3 gives 0 -
  // (-1) = 1, so the candidate is newer.
  const time = (value: unknown) => (Number.isFinite(value) && (value as number) >= 0 ? (value as number) : -1)
  const newer =
    time(candidate.lastSeenAt) - time(kept.lastSeenAt) || time(candidate.connectedAt) - time(kept.connectedAt)
  // Ids are compared as text, "10" before "9". This makes the choice independent of the order in
  // which the records arrive.
  return newer === 0 ? candidate.id < kept.id : newer > 0
}

/**
 * An empty name falls through to the next one, down to the device id, so there is something to
 * show and to sort by.
 */
function summaryOf(record: ComputerRecord): ComputerSummary {
  const { deviceId, name, connectionName, status = 'offline' } = record
  const workingDirectory = workingDirectoryOf(record)
  return { deviceId, name: name || connectionName || deviceId, status, ...(workingDirectory && { workingDirectory }) }
}
