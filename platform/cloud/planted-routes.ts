/*
 * Serves what was planted in an account and lets tools be attached to an agent or detached from
 * it. Most lists of an agent are found by the id that `agents.get` gives back and then cut by
 * `pageAfter`; where nothing is planted, the list is empty. Attaching and detaching go through
 * `attachTool`, which gives nothing back, so the router answers them with an empty object.
 */
import { limitOf, pageAfter } from './http/input.ts'
import { HttpError } from './http/router.ts'
import type { Routes } from './routes.ts'

export const plantedRoutes: Routes = {
  'GET /v1/agents/:agent/schedule': ({ params, query }, { agents, planted }) => {
    const all = planted.all.schedules[agents.get(params.agent!).id] ?? []
    const scheduled_messages = pageAfter(all, schedule => schedule.id, query)
    return { scheduled_messages, has_next_page: scheduled_messages.at(-1) !== all.at(-1) }
  },
  'GET /v1/agents/:agent/schedule/:id/history': ({ params, query }, { planted }) => {
    // The schedule has to stand under this very agent: the id of another agent's schedule is
    // answered with 404, although runs are kept by schedule alone.
    const known = planted.all.schedules[params.agent!]?.some(({ id }) => id === params.id)
    if (!known) throw new HttpError(404, `Schedule ${params.id} not found.`)
    const offset = Number(query.get('offset') ?? 0)
    // A known schedule that never ran has an empty history. An offset of 20 with a limit of 10
    // gives the entries 20 to 29, counted from 0.
    return { history: (planted.all.scheduleRuns[params.id!] ?? []).slice(offset, offset + limitOf(query)) }
  },
  'GET /v1/agents/:agent/passages': ({ params, query }, { agents, planted }) =>
    pageAfter(planted.all.passages[agents.get(params.agent!).id] ?? [], passage => passage.id, query),

  'GET /v1/mcp-servers/': (_call, { planted }) => planted.all.toolServers.map(({ tools: _tools, ...server }) => server),
  'GET /v1/mcp-servers/:id/tools': ({ params }, { planted }) => {
    const server = planted.all.toolServers.find(({ id }) => id === params.id)
    if (!server) throw new HttpError(404, `Tool server ${params.id} not found.`)
    return server.tools
  },
  'GET /v1/agents/:agent/tools': ({ params, query }, { agents, planted }) =>
    pageAfter(planted.attachedTools(agents.get(params.agent!).id), tool => tool.id, query, 200),
  'PATCH /v1/agents/:agent/tools/attach/:tool': ({ params }, { agents, planted }) =>
    planted.attachTool(agents.get(params.agent!).id, params.tool!, true),
  'PATCH /v1/agents/:agent/tools/detach/:tool': ({ params }, { agents, planted }) =>
    planted.attachTool(agents.get(params.agent!).id, params.tool!, false),
}
