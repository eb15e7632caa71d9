/*
 * Answers the HTTP calls on conversations: listing, creating, reading, changing, forking and
 * paging through messages. Each handler takes its input from the query or a checked body, finds
 * the chat through the account's `agents`, and leaves the work to the chat or its agent's `chats`.
 * Create and patch share one schema of fields and split `agent_id` off, so that it picks the agent
 * but never lands among the fields.
 */
import { z } from 'zod'
import { bodyOf, limitOf, orderOf, pageAfter } from '../http/input.ts'
import type { Routes } from '../routes.ts'
import { messagePage } from './message-pages.ts'

/**
 * Partial, so a patch carries only what changes. A missing field leaves the stored value alone,
 * whereas null is a value of its own and replaces it.
 */
const fields = z
  .object({
    summary: z.string().nullable(),
    description: z.string().nullable(),
    archived: z.boolean(),
    model: z.string().nullable(),
    model_settings: z.record(z.string(), z.unknown()).nullable(),
    context_window_limit: z.number().int().nullable(),
    tags: z.array(z.string()),
    hidden: z.boolean(),
    system: z.string().nullable(),
    name: z.string().nullable(),
    is_subagent: z.boolean(),
  })
  .partial()

const main = z.object({ agent_id: z.string().optional() })

/**
 * A missing cursor must become undefined: the message pages test for exactly that, and would look
 * null up as an id.
 */
export const pageQuery = (query: URLSearchParams, most = 100) => ({
  limit: limitOf(query, most),
  order: orderOf(query, 'desc'),
  after: query.get('after') ?? undefined,
  before: query.get('before') ?? undefined,
})

export const conversationRoutes: Routes = {
  'GET /v1/conversations': ({ query }, { agents }) => {
    // `all` keeps both kinds and `archived` only the archived ones; a missing or different value
    // lists those that are not archived.
    const archived = query.get('archive_status')
    const hidden = query.get('include_hidden') === 'true'
    const chats = agents
      .get(query.get('agent_id') ?? '')
      .chats.named()
      .filter(({ record }) => archived === 'all' || record.archived === (archived === 'archived'))
      .filter(({ record }) => hidden || !record.hidden)
    // `named` returns a fresh array, oldest first, so it may be reversed in place. This comes
    // before the paging because the cursor follows the order asked for.
    if (orderOf(query, 'desc') === 'desc') chats.reverse()
    return pageAfter(chats, chat => chat.record.id, query).map(chat => chat.listed())
  },
  'POST /v1/conversations': async (call, account) => {
    const { agent_id, ...given } = await bodyOf(call, fields.extend({ agent_id: z.string() }))
    return account.agents.get(agent_id).chats.create(given, account.now()).listed()
  },
  'GET /v1/conversations/:id': ({ params, query }, { agents }) =>
    agents.chat(params.id!, query.get('agent_id')).listed(),
  'PATCH /v1/conversations/:id': async (call, account) => {
    const { agent_id, ...update } = await bodyOf(call, fields.extend(main.shape))
    const chat = account.agents.chat(call.params.id!, agent_id)
    chat.update(update, account.now())
    return chat.listed()
  },
  'POST /v1/conversations/:id/fork': async (call, account) => {
    const chat = account.agents.chat(call.params.id!, (await bodyOf(call, main)).agent_id)
    // The agent is taken from the record, since the body may leave `agent_id` out.
    return account.agents.get(chat.record.agent_id).chats.fork(chat, account.now()).listed()
  },
  'GET /v1/conversations/:id/messages': ({ params, query }, { agents }) =>
    messagePage(agents.chat(params.id!, query.get('agent_id')).log, pageQuery(query)),
}
