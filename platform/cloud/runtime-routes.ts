// What the platform's own runtimes need of the account beyond the interface that everybody uses.
import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { ContextReader } from '../letta-runtime/store/message-size.ts'
import { pageQuery } from './chats/conversation-routes.ts'
import { wholeMessagePage } from './chats/message-pages.ts'
import type { Message } from './chats/messages.ts'
import { searchMessages } from './chats/search.ts'
import { bodyOf, limitOf } from './http/input.ts'
import { HttpError } from './http/router.ts'
import type { Routes } from './routes.ts'

/**
 * Loose objects keep keys that aren't named here, so fields such as `metadata` pass the check and
 * reach the log. An id has 1 to 200 letters, digits, underscores, colons or hyphens.
 */
const message = z.looseObject({
  id: z.string().regex(/^[\w:-]{1,200}$/),
  role: z.string(),
  content: z.union([z.string(), z.array(z.looseObject({ type: z.string() }))]),
  timestamp: z.number(),
})
const chat = { agent_id: z.string().optional() }
const append = z.object({ ...chat, messages: z.array(message) })
const compaction = z.object({
  ...chat,
  message,
  first_kept_id: z.string().nullable(),
  also_kept_ids: z.array(z.string()).default([]),
})
const prompt = z.object({ ...chat, content: z.string(), compiled: z.record(z.string(), z.unknown()) })
/**
 * The fields beside `activity` make up the harness. `activity` is required, but each of its fields
 * may be missing; `RuntimeStatus.set` fills the gaps from its idle defaults. Keys not named here
 * are stripped, so a runtime can't put its own `active_harness` in there.
 */
const report = z.object({
  connection_id: z.string().min(1),
  device_id: z.string(),
  connection_name: z.string(),
  managed_sandbox: z.boolean().default(false),
  activity: z
    .object({
      state: z.string(),
      active_run_ids: z.array(z.string()),
      loop_state: z.object({ status: z.string() }).nullable(),
      queue: z.array(z.unknown()),
      has_active_background_subagents: z.boolean(),
      pending_task_notification_count: z.number(),
      active_subagent_count: z.number(),
      active_workflow_count: z.number(),
      active_bash_count: z.number(),
      active_monitor_count: z.number(),
    })
    .partial(),
})

/** A runtime may want a whole chat at once. */
const WHOLE_CHAT = 1_000_000
/** Messages that may hold pictures are given a few at a time. */
const WHOLE_MESSAGES = 100

/**
 * Conversation routes find their chat from the id in the path and an optional agent id, which
 * reads take from the query and writes from the body. Handlers that only store something return
 * nothing.
 */
export const runtimeRoutes: Routes = {
  'GET /v1/conversations/:id/messages/page': ({ params, query }, { agents }) =>
    wholeMessagePage(agents.chat(params.id!, query.get('agent_id')).log, pageQuery(query, WHOLE_CHAT)),
  'GET /v1/conversations/:id/messages/whole': ({ params, query }, { agents }) => {
    const { log } = agents.chat(params.id!, query.get('agent_id'))
    // A negative index becomes 0, so the page then starts at the beginning of the log.
    const from = Math.max(0, log.indexOf(query.get('from') ?? ''))
    const messages = log.messages.slice(from, from + WHOLE_MESSAGES)
    // Filtering comes after slicing and `next` is taken from the unfiltered log, so a page may be
    // short or even empty while more follows; only a null `next` means the end. With 250 messages
    // the pages start at 0, 100 and 200.
    return {
      messages: messages.filter(({ role, metadata }) => role !== 'system' && !metadata?.compaction),
      next: log.messages[from + WHOLE_MESSAGES]?.id ?? null,
    }
  },
  'POST /v1/conversations/:id/messages': async (call, { agents }) => {
    const { agent_id, messages } = await bodyOf(call, append)
    agents.chat(call.params.id!, agent_id).log.append(messages as Message[])
  },
  'GET /v1/conversations/:id/context': ({ params, query }, { agents }) => {
    const { log } = agents.chat(params.id!, query.get('agent_id'))
    // A missing `room` gives 0 and text that is no number gives NaN; both turn into undefined
    // here, as does a literal 0.
    const reader = new ContextReader(Number(query.get('room')) || undefined)
    // The reader takes messages from newest to oldest. System messages are passed over; they have
    // a route of their own.
    for (const id of log.context.toReversed()) {
      const message = log.messages[log.indexOf(id)]!
      if (message.role !== 'system') reader.take(message)
    }
    return { messages: reader.context() }
  },
  'POST /v1/conversations/:id/compact': async (call, { agents }) => {
    const { agent_id, message, first_kept_id, also_kept_ids } = await bodyOf(call, compaction)
    const { log } = agents.chat(call.params.id!, agent_id)
    // With context [sys, a, b, c, d], `first_kept_id` c and `also_kept_ids` [a], `from` is 3 and
    // the new context is [sys, a, c, d, message]. A null `first_kept_id` sets `from` past the end,
    // so just system messages and the ids in `also_kept_ids` stay.
    const from = first_kept_id === null ? log.context.length : log.context.indexOf(first_kept_id)
    if (from < 0) throw new HttpError(422, 'first_kept_id: this message is not active.')
    const active = log.context.filter((id, index) => {
      const known = log.messages[log.indexOf(id)]!
      const isKept = index >= from || also_kept_ids.includes(id)
      // An earlier compaction message is dropped even inside the kept range, so the new one takes
      // its place.
      return known.role === 'system' || (isKept && !known.metadata?.compaction)
    })
    // The message goes into the log before the context names it, because readers of the context
    // look each id up in the log and count on finding it.
    log.append([message as Message])
    log.setContext([...active, message.id])
  },
  'GET /v1/conversations/:id/system-prompt': ({ params, query }, { agents }) => {
    const saved = agents.chat(params.id!, query.get('agent_id')).log.messages.find(message => message.role === 'system')
    return { prompt: saved?.metadata?.compiled ? { content: saved.content, ...saved.metadata.compiled } : null }
  },
  'PUT /v1/conversations/:id/system-prompt': async (call, { agents }) => {
    const { agent_id, content, compiled } = await bodyOf(call, prompt)
    const { record, log } = agents.chat(call.params.id!, agent_id)
    const saved = log.messages.find(message => message.role === 'system')
    // A saved system message keeps its id and time when its text changes. The first one gets a new
    // id and the time the chat was created, not the present time.
    const { id, timestamp } = saved ?? { id: `message-${randomUUID()}`, timestamp: Date.parse(record.created_at) }
    log.append([{ id, role: 'system', content, timestamp, metadata: { compiled } }])
  },

  'GET /v1/agents/:agent/messages/search': ({ params, query }, { agents }) =>
    searchMessages(
      agents.get(params.agent!),
      query.get('query') ?? '',
      limitOf(query),
      query.get('with_days') === 'true',
    ),
  'GET /v1/agents/:agent/runtime-status': ({ params, query }, { agents, runtimeStatus }) =>
    runtimeStatus.read(
      agents.get(params.agent!).id,
      query.getAll('conversation_ids').flatMap(ids => ids.split(',')),
    ),
  'PUT /v1/agents/:agent/runtime-status/:conversation': async (call, { agents, runtimeStatus }) => {
    const { activity, ...harness } = await bodyOf(call, report)
    // The status is filed under the ids in the chat's record, not under the raw path parameters.
    // `report` may refuse with a 409 when another connection is busy there.
    const { record } = agents.chat(call.params.conversation!, call.params.agent!)
    runtimeStatus.report(record.agent_id, record.id, harness, activity)
  },
}
