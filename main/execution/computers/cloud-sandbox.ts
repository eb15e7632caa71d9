// A computer that Ruror Oviva lends to one conversation, for as long as its lease is renewed.
import { z } from 'zod'
import type { RuntimeScope } from '#letta-client'
import { describeError } from '../../../bridge/describe-error.ts'
import { type Clock, pause } from '../../system/clock.ts'
import { every } from '../../system/every.ts'
import { servicePath } from '../account.ts'

const DEFAULT_TTL_MINUTES = 5
/**
 * 5 minutes × 0.8 is 240,000 ms: the lease is renewed every 4 minutes, which leaves one minute for
 * the request.
 */
const REFRESH_MS = DEFAULT_TTL_MINUTES * 60_000 * 0.8
const READY_TIMEOUT_MS = 120_000
const READY_POLL_INTERVAL_MS = 1000
/**
 * A failure whose text matches means that the device isn't there yet, and polling goes on. Any
 * other failure ends the wait at once.
 */
const STILL_STARTING = /Remote environment is offline|not found|\(404\)/i

export interface SandboxService {
  clock: Clock
  post(path: string, body: object): Promise<unknown>
  /** The connection under which a device is reached now. */
  resolveDevice(deviceId: string): Promise<string>
}

export interface CloudDestination {
  connectionId: string
  deviceId: string
  name: string
  /** The lease is renewed no more, and runs out by itself. */
  release(): void
}

/**
 * A conversationId that is missing or of the wrong type is read as undefined, while the other
 * three must be strings or the whole answer is refused.
 */
const made = z.object({
  sandboxId: z.string(),
  deviceId: z.string(),
  connectionName: z.string(),
  conversationId: z.string().optional().catch(undefined),
})
const refreshed = z.object({ success: z.literal(true), sandboxId: z.string() })

/** Completes when the sandbox is online. */
export async function resolveCloudDestination(
  service: SandboxService,
  { agent_id: agentId, conversation_id }: RuntimeScope,
): Promise<CloudDestination> {
  // The default conversation is asked for without an ID, so an answer that names any conversation
  // is refused for it below.
  const conversationId = conversation_id === 'default' ? undefined : conversation_id
  const sandbox = made.safeParse(
    await service.post(servicePath`/v1/agents/${agentId}/sandboxes`, { conversationId }),
  ).data
  if (!sandbox) throw new Error('Ruror Oviva did not say which sandbox it made, so nothing was moved.')
  if (sandbox.conversationId !== undefined && sandbox.conversationId !== conversationId) {
    throw new Error('Ruror Oviva answered with a sandbox for a different conversation, so nothing was moved.')
  }
  const { sandboxId, deviceId, connectionName } = sandbox
  // The answer decides which lease is renewed: the sandbox's own if it names a conversation,
  // otherwise the one of the agent.
  const refreshPath = sandbox.conversationId
    ? servicePath`/v1/sandboxes/${sandboxId}/refresh`
    : servicePath`/v1/agents/${agentId}/sandboxes/refresh`

  async function refresh(): Promise<void> {
    const lease = refreshed.safeParse(await service.post(refreshPath, { ttlMinutes: DEFAULT_TTL_MINUTES })).data
    if (!lease) throw new Error('Ruror Oviva did not confirm the sandbox lease.')
    // The path for an agent doesn't name the sandbox, so the answer could be about another one;
    // only this comparison shows it.
    if (lease.sandboxId !== sandboxId) throw new Error('The Ruror Oviva sandbox for this conversation changed owner.')
  }

  // The first renewal is awaited before the timer starts, so a lease that can't be confirmed fails
  // the call and leaves no timer behind.
  await refresh()
  // One failed renewal ends all further ones; it isn't tried again.
  const release: () => void = every(service.clock, REFRESH_MS, () => void refresh().catch(release))
  try {
    const connectionId = await waitForCloudConnection(service, deviceId)
    return { connectionId, deviceId, name: connectionName || 'Ruror Oviva', release }
  } catch (failure) {
    // Without this the timer would go on renewing a sandbox that nobody got.
    release()
    throw failure
  }
}

async function waitForCloudConnection({ clock, resolveDevice }: SandboxService, deviceId: string): Promise<string> {
  const deadline = clock.now() + READY_TIMEOUT_MS
  for (;;) {
    try {
      const connectionId = await resolveDevice(deviceId)
      if (connectionId.startsWith('conn-')) return connectionId
      // This goes to the catch below, where its text matches nothing in STILL_STARTING, so the
      // wait ends instead of polling on.
      throw new Error('Ruror Oviva answered with something that is not a connection ID.')
    } catch (cause) {
      const reason = describeError(cause)
      const left = deadline - clock.now()
      if (left <= 0 || !STILL_STARTING.test(reason)) {
        throw new Error(`The Ruror Oviva sandbox did not come online, so nothing was moved: ${reason}`, { cause })
      }
      // The last pause is cut to the time left: with 300 ms to go it lasts 300 ms, and the device
      // is asked for once more at the deadline.
      await pause(clock, Math.min(READY_POLL_INTERVAL_MS, left))
    }
  }
}
