/*
 * Turns operations on repositories and their files into REST calls and unwraps the replies. It
 * keeps no state and catches nothing, so failures and repeats are up to the given `rest`.
 */
import type { AttachedRepository, Repositories, RepositoryFile, RepositoryPage, RestClient } from './contract.ts'

/** The account's repositories, through any REST client of that account. */
export function repositoriesOver(rest: Pick<RestClient, 'request'>): Repositories {
  const files = (id: string) => `/v1/repositories/${encodeURIComponent(id)}/files`
  // Each segment is encoded by itself so that the slashes stay separators: `docs/a b.md` becomes
  // `docs/a%20b.md`. Encoding the whole path would turn them into `%2F`.
  const file = (id: string, path: string) => `${files(id)}/${path.split('/').map(encodeURIComponent).join('/')}`
  const ofAgent = (agentId: string) => `/v1/agents/${encodeURIComponent(agentId)}/repositories`
  return {
    async list(query = {}) {
      type Page = { repositories: RepositoryPage['repositories']; has_next_page?: boolean }
      const page = await rest.request<Page>('GET', '/v1/repositories', { query })
      // A reply without the flag counts as the last page.
      return { repositories: page.repositories, hasNextPage: page.has_next_page ?? false }
    },
    create: name => rest.request('POST', '/v1/repositories', { body: { name } }),
    listFiles: (id, { depth = 10 } = {}) => rest.request<RepositoryFile[]>('GET', files(id), { query: { depth } }),
    readFile: async (id, path) => (await rest.request<{ content: string }>('GET', file(id, path))).content,
    createFile: (id, path, content) => rest.request('POST', file(id, path), { body: { content } }),
    replaceFile: (id, path, content) => rest.request('PUT', file(id, path), { body: { content } }),
    deleteFile: (id, path) => rest.request('DELETE', file(id, path)),
    async listOfAgent(agentId) {
      return (await rest.request<{ repositories: AttachedRepository[] }>('GET', ofAgent(agentId))).repositories
    },
    // Unless the caller asks for more, an agent gets read permission.
    attach: (agentId, repositoryId, permissions = 'read') =>
      rest.request('POST', ofAgent(agentId), { body: { repository_id: repositoryId, permissions } }),
  }
}
