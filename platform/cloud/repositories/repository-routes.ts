/*
 * Maps HTTP routes for repositories to calls on the account's `repositories` store: paging and
 * creating them, reading and writing their files by path, attaching them to agents and serving
 * them over git. Bodies are checked against a zod schema through `bodyOf` before the store is
 * called. The attachment routes resolve the agent with `agents.get` and pass on the id from that
 * record. The git routes share `gitRoute`, which picks one attached repository and hands its
 * folder to `serveGit`.
 */
import { z } from 'zod'
import type { Account } from '../account.ts'
import { bodyOf, limitOf } from '../http/input.ts'
import { type Call, HttpError } from '../http/router.ts'
import type { Routes } from '../routes.ts'
import { serveGit } from './git-http.ts'

const content = z.object({ content: z.string() })
const attachment = z.object({ repository_id: z.string(), permissions: z.enum(['read', 'read_write']) })

/**
 * Turns `pick` into a git handler. No match gives a 404 before `folderOf` is called, and the write
 * flag comes from the attachment itself: true for 'read_write', false for 'read'.
 */
function gitRoute(pick: (call: Call, account: Account) => { id: string; permissions: string } | undefined) {
  return (call: Call, account: Account) => {
    const repository = pick(call, account)
    if (!repository) throw new HttpError(404, 'Repository not found.')
    const folder = account.repositories.folderOf(repository.id)
    return serveGit(call, folder, call.params.rest!, repository.permissions === 'read_write')
  }
}

const primary = gitRoute((call, account) =>
  account.repositories.attachedTo(call.params.agent!).find(({ isPrimary }) => isPrimary),
)
/**
 * A repository named `notes` answers at `notes.git`. The primary one is left out, so it is reached
 * through `state.git` and not by its name.
 */
const shared = gitRoute((call, account) =>
  account.repositories
    .attachedTo(call.params.agent!)
    .find(({ isPrimary, name }) => !isPrimary && `${name}.git` === call.params.name),
)

export const repositoryRoutes: Routes = {
  'GET /v1/repositories': ({ query }, { repositories }) => {
    const offset = Number(query.get('offset') ?? 0)
    // With offset 20, limit 10 and 25 repositories, `end` is 30: the slice holds the last five and
    // `has_next_page` is false. With 31 repositories it holds ten and the flag is true.
    const end = offset + limitOf(query)
    const all = repositories.list()
    return { repositories: all.slice(offset, end), has_next_page: end < all.length }
  },
  'POST /v1/repositories': async (call, { repositories }) => {
    const { name } = await bodyOf(call, z.object({ name: z.string().min(1).max(200) }))
    return repositories.create(name)
  },
  'GET /v1/repositories/:id/files': ({ params, query }, { repositories }) =>
    repositories.files(params.id!, Number(query.get('depth') ?? 10)),
  'GET /v1/repositories/:id/files/:path*': async ({ params }, { repositories }) => ({
    content: (await repositories.read(params.id!, params.path!)).toString('utf8'),
  }),
  'POST /v1/repositories/:id/files/:path*': async (call, { repositories }) =>
    repositories.write(call.params.id!, call.params.path!, (await bodyOf(call, content)).content, true),
  'PUT /v1/repositories/:id/files/:path*': async (call, { repositories }) =>
    repositories.write(call.params.id!, call.params.path!, (await bodyOf(call, content)).content),
  'DELETE /v1/repositories/:id/files/:path*': ({ params }, { repositories }) =>
    repositories.write(params.id!, params.path!, null),

  'GET /v1/agents/:agent/repositories': ({ params }, { agents, repositories }) => ({
    repositories: repositories.attachedTo(agents.get(params.agent!).id),
  }),
  'POST /v1/agents/:agent/repositories': async (call, { agents, repositories }) => {
    const { repository_id, permissions } = await bodyOf(call, attachment)
    repositories.attach(agents.get(call.params.agent!).id, repository_id, permissions)
  },
  'DELETE /v1/agents/:agent/repositories/:id': ({ params }, { agents, repositories }) =>
    repositories.detach(agents.get(params.agent!).id, params.id!),

  'GET /v1/git/:agent/state.git/:rest*': primary,
  'POST /v1/git/:agent/state.git/:rest*': primary,
  'GET /v1/git/:agent/repositories/:name/:rest*': shared,
  'POST /v1/git/:agent/repositories/:name/:rest*': shared,
}
