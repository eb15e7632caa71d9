/*
 * Answers the HTTP calls on computers, their sandboxes, queued messages and the moves of a
 * conversation between computers. The handlers check the input and hand over to the account's
 * `computers`, `sandboxes`, `deliveries` and `teleports`, which hold the state. Where a
 * conversation is to be acted on, it is first resolved through `agents.chat`, and the id in its
 * record is what gets passed on. Queued messages and moves are only started here; their progress
 * is read through separate GET routes.
 */
import { z } from 'zod'
import { MAIN_CHAT } from '../chats/chats.ts'
import { bodyOf, limitOf, pageAfter } from '../http/input.ts'
import type { Routes } from '../routes.ts'
import { isSandboxDevice } from './sandboxes.ts'

/**
 * From nothing to a whole day (24 * 60 = 1440), both ends included; fractions of a minute pass
 * too.
 */
const minutes = z.object({ ttlMinutes: z.number().min(0).max(1_440) })
const move = z.object({ targetConnectionId: z.string().min(1), idempotencyKey: z.string().min(1) })
/**
 * Images have to come inline as base64 in one of four formats; one given by its address matches
 * neither branch and is refused.
 */
const part = z.union([
  z.object({ type: z.literal('text'), text: z.string() }),
  z.object({
    type: z.literal('image'),
    source: z.object({
      type: z.literal('base64'),
      media_type: z.enum(['image/png', 'image/jpeg', 'image/gif', 'image/webp']),
      data: z.string().min(1),
    }),
  }),
])
/**
 * The tuple demands exactly one user message with at least one part, which is why the enqueue
 * route can read `messages[0]` without a check.
 */
const delivery = z.object({
  agent_id: z.string(),
  client_message_id: z.string().min(1),
  messages: z.tuple([z.object({ role: z.literal('user'), content: z.array(part).min(1) })]),
})

export const computerRoutes: Routes = {
  'GET /v1/environments': ({ query }, { computers }) => {
    // A sandbox is no computer that anybody could choose, and each would stay behind as an offline one.
    const own = computers.list().filter(({ deviceId }) => !isSandboxDevice(deviceId))
    // Only the exact value `true` narrows the list; otherwise offline computers are included.
    const all = own.filter(({ status }) => query.get('onlineOnly') !== 'true' || status === 'online')
    const connections = pageAfter(all, computer => computer.id, query)
    // More follows if the page does not end on the last computer of the filtered list: with three
    // computers and a limit of two, the second is not the third. The length is tested because an
    // empty page has no last element, which would differ from that of a list that is not empty.
    return { connections, has_next_page: connections.length > 0 && connections.at(-1) !== all.at(-1) }
  },
  'GET /v1/environments/devices/:device': ({ params }, { computers }) => computers.device(params.device!),

  'POST /v1/agents/:agent/sandboxes': async (call, { agents, sandboxes }) => {
    const { conversationId } = await bodyOf(call, z.object({ conversationId: z.string().optional() }))
    // Without a `conversationId` the sandbox is for the main chat. The answer then leaves the id
    // out instead of naming `default`.
    const { record } = agents.chat(conversationId ?? MAIN_CHAT, call.params.agent!)
    const { id, deviceId, name } = sandboxes.for(record.agent_id, record.id)
    return { sandboxId: id, deviceId, connectionName: name, ...(conversationId && { conversationId }) }
  },
  'POST /v1/agents/:agent/sandboxes/refresh': async (call, { agents, sandboxes }) => {
    const { ttlMinutes } = await bodyOf(call, minutes)
    // This route names only an agent, so it extends the sandbox of the main chat; those of named
    // conversations are refreshed by their own id.
    const { id } = sandboxes.for(agents.get(call.params.agent!).id, MAIN_CHAT)
    sandboxes.refresh(id, ttlMinutes)
    return { success: true, sandboxId: id }
  },
  'POST /v1/sandboxes/:id/refresh': async (call, { sandboxes }) => {
    sandboxes.refresh(call.params.id!, (await bodyOf(call, minutes)).ttlMinutes)
    return { success: true, sandboxId: call.params.id }
  },

  'POST /v1/conversations/:id/messages/enqueue': async (call, { agents, deliveries }) => {
    const { agent_id, client_message_id, messages } = await bodyOf(call, delivery)
    const { record } = agents.chat(call.params.id!, agent_id)
    // `client_message_id` goes along so that a client that lost the reply can send the same
    // message again without a second delivery.
    return deliveries.enqueue({ agent_id, conversation_id: record.id, client_message_id, content: messages[0].content })
  },
  'GET /v1/agents/:agent/super-runs/:id': ({ params }, { deliveries }) =>
    deliveries.superRun(params.agent!, params.id!),
  'GET /v1/runs/:id': ({ params }, { deliveries }) => deliveries.run(params.id!),
  'GET /v1/runs/:id/messages': ({ params, query }, { deliveries }) =>
    deliveries.runMessages(params.id!, limitOf(query)),

  'POST /v1/environments/runtimes/:agent/:conversation/teleport': async (call, { agents, teleports }) => {
    const { record } = agents.chat(call.params.conversation!, call.params.agent!)
    const { targetConnectionId, idempotencyKey } = await bodyOf(call, move)
    // The key makes the call repeatable: asking again with the same one returns the move already
    // begun.
    return teleports.begin(record.agent_id, record.id, targetConnectionId, idempotencyKey)
  },
  'GET /v1/environments/runtimes/:agent/:conversation/teleports/:id': ({ params }, { teleports }) =>
    teleports.read(params.agent!, params.conversation!, params.id!),
}
