// What the runtime says about one chat when its state is asked for: whether it's idle, its helpers, its device status.
import type { AppServerClient, DeviceStatus, Frame, RuntimeScope } from '#letta-client'
import { isRecord } from '../../ground/is-record.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import type { ControlConnection } from './control-connection.ts'

const SYNC_LIMIT_MS = 5000

/** True only when the runtime has just shown that no reply runs and nothing waits. Never fails. */
export async function observeRuntimeIdle(client: AppServerClient, scope: RuntimeScope): Promise<boolean> {
  let loopIdle = false
  let queueEmpty = false
  const synced = await syncWatching(client, scope, frame => {
    if (frame.type === 'update_loop_status') loopIdle = isIdleLoop(frame.loop_status)
    if (frame.type === 'update_queue') queueEmpty = isEmptyList(frame.queue)
  })
  return synced && loopIdle && queueEmpty
}

export async function runtimeIdle(control: ControlConnection, scope: RuntimeScope): Promise<boolean> {
  const client = await control.connect().catch(() => null)
  return client !== null && observeRuntimeIdle(client, scope)
}

/** The chat's helpers; null when no answer came. */
export async function subagentSnapshot(control: ControlConnection, scope: RuntimeScope): Promise<unknown[] | null> {
  const client = await control.connect().catch(() => null)
  if (!client) return null
  let snapshot: unknown[] = []
  const synced = await syncWatching(client, scope, frame => {
    if (frame.type === 'update_subagent_state' && Array.isArray(frame.subagents)) snapshot = frame.subagents
  })
  return synced ? snapshot : null
}

/** What the runtime knows of its computer for this chat: memory folder, commands, tools and the like. */
export async function deviceStatus(
  control: ControlConnection,
  scope: RuntimeScope,
  limitMs = 15_000,
  clock: Clock = systemClock,
): Promise<DeviceStatus> {
  const client = await control.connect()
  const { promise, resolve, reject } = Promise.withResolvers<DeviceStatus>()
  const ends = [
    clock.after(limitMs, () => reject(new Error("The runtime didn't report its status."))),
    client.onMessage(frame => {
      const isStatus = frame.type === 'update_device_status' && isRecord(frame.device_status)
      if (isStatus && isAbout(frame, scope)) resolve(frame.device_status as DeviceStatus)
    }),
  ]
  try {
    const request_id = client.nextRequestId('sync')
    client.send({ type: 'sync', runtime: scope, request_id, recover_approvals: false, force_device_status: true })
    return await promise
  } finally {
    for (const end of ends) end()
  }
}

/** Has the chat's state pushed and shows its frames meanwhile; gives whether the runtime answered well. */
async function syncWatching(
  client: AppServerClient,
  scope: RuntimeScope,
  see: (frame: Frame) => void,
): Promise<boolean> {
  const end = client.onMessage(frame => {
    if (isAbout(frame, scope)) see(frame)
  })
  const options = { recover_approvals: false, resume_interrupted_turn: false, timeoutMs: SYNC_LIMIT_MS } as const
  try {
    return (await client.sync(scope, options)).success === true
  } catch {
    return false
  } finally {
    end()
  }
}

function isAbout({ runtime }: Frame, scope: RuntimeScope): boolean {
  return isRecord(runtime) && runtime.agent_id === scope.agent_id && runtime.conversation_id === scope.conversation_id
}

export const isIdleLoop = (loop: unknown) =>
  isRecord(loop) &&
  loop.status === 'WAITING_ON_INPUT' &&
  isEmptyList(loop.active_run_ids) &&
  isEmptyList(loop.executing_tool_call_ids)

export const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0
