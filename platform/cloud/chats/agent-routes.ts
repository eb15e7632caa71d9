/*
 * Maps the HTTP calls about agents to the account's objects. Bodies are checked by schemas first,
 * then the agent is looked up or created, and the answer is mostly its listed form. Messages are
 * read from the main chat, while export can take another conversation of the same agent. Import
 * reads a multipart form and hands its text on.
 */
import { z } from 'zod'
import { bodyOf, pageAfter } from '../http/input.ts'
import { HttpError } from '../http/router.ts'
import type { Routes } from '../routes.ts'
import { exportAgent, importAgent } from './agent-file.ts'
import { MAIN_CHAT } from './chats.ts'
import { pageQuery } from './conversation-routes.ts'
import { messagePage } from './message-pages.ts'

const settings = z.record(z.string(), z.unknown())

/**
 * The fields that a client may set. zod drops keys that aren't named here, so `id` or `created_at`
 * in a body have no effect. With `partial()`, a missing field stays as it is, while null clears
 * one that allows it.
 */
const fields = z.object({
  name: z.string().min(1),
  description: z.string().nullable(),
  model: z.string().nullable(),
  model_settings: settings,
  context_window_limit: z.number().int().nullable(),
  compaction_settings: settings.nullable(),
  system: z.string().nullable(),
  tags: z.array(z.string()),
  hidden: z.boolean(),
})

/**
 * The prompt is called `systemPrompt` at creation and `system` in a change, hence the swap. Only
 * the name is required.
 */
const creation = fields
  .omit({ system: true })
  .partial()
  .required({ name: true })
  .extend({
    systemPrompt: z.string().nullable().optional(),
    /** Become files of the agent's memory. */
    memory: z
      .array(z.object({ label: z.string().regex(/^[\w-]+$/), value: z.string(), description: z.string().optional() }))
      .default([]),
  })

export const agentRoutes: Routes = {
  'GET /v1/agents': ({ query }, { agents }) =>
    pageAfter(agents.all(), agent => agent.id, query).map(agent => agent.listed()),
  'POST /v1/agents': async (call, account) => {
    // An absent prompt must stay absent: a `system` of undefined would overwrite the null that a
    // new record starts with.
    const { systemPrompt, memory, ...given } = await bodyOf(call, creation)
    const agent = await account.createAgent(
      { ...given, ...(systemPrompt !== undefined && { system: systemPrompt }) },
      memory,
    )
    return agent.listed()
  },
  'GET /v1/agents/:agent': ({ params }, { agents }) => agents.get(params.agent!).listed(),
  'PATCH /v1/agents/:agent': async (call, account) => {
    const update = await bodyOf(call, fields.partial())
    // Looked up after the body has arrived, so an agent deleted in the meantime gives 404 and
    // isn't written again.
    const agent = account.agents.get(call.params.agent!)
    agent.update(update, account.now())
    return agent.listed()
  },
  'DELETE /v1/agents/:agent': ({ params }, account) => account.deleteAgent(params.agent!),
  'GET /v1/agents/:agent/messages': ({ params, query }, { agents }) =>
    messagePage(agents.get(params.agent!).chats.main.log, pageQuery(query)),

  'GET /v1/agents/:agent/export': ({ params, query }, { agents }) => {
    const agent = agents.get(params.agent!)
    // Passing the agent's id limits the search to its own chats; a conversation of another agent
    // is not found.
    return exportAgent(agent, agents.chat(query.get('conversation_id') ?? MAIN_CHAT, agent.id))
  },
  'POST /v1/agents/import': async (call, account) => {
    const headers = { 'content-type': call.incoming.headers['content-type'] ?? '' }
    // `Response` does the parsing of the form, for which it needs the original content type with
    // its boundary. A body that can't be parsed becomes undefined and ends in the 422 below.
    const form = await new Response(new Uint8Array(await call.body()), { headers }).formData().catch(() => undefined)
    const file = form?.get('file')
    if (!form || !(file instanceof File)) throw new HttpError(422, 'file: an agent file is expected.')
    const name = form.get('name')
    // A missing name, or a file in its place, counts as null; the import then falls back on the
    // name in the file.
    return { agent_ids: [await importAgent(account, await file.text(), typeof name === 'string' ? name : null)] }
  },
}
