// GitHub on this computer: its API under /api, its raw files under /raw.
import { createHash } from 'node:crypto'
import type { RequestListener, ServerResponse } from 'node:http'
import { serveOnLoopback } from '../../../platform/loopback.fixture.ts'

export type Files = Record<string, string | Buffer>

export const skillText = (name: string, body = 'Do it well.') =>
  `---\nname: ${name}\ndescription: All about ${name}\n---\n\n${body}\n`

/** `repositories` has what stands on the branch main of each "owner/repo". */
export async function playGitHub(repositories: Record<string, Files>) {
  // Keeps the files of former pushes too, so a pinned commit can still be read after main has
  // moved on.
  const commits = new Map<string, Files>()
  const heads = new Map<string, string>()
  const github = {
    /** The paths, as they were sent. */
    asked: [] as string[],
    truncated: false,
    /** Sees each request first; true when it has taken it over. */
    trouble: (_path: string, _response: ServerResponse): unknown => false,
    push(repository: string, files: Files): void {
      // Hashes the number of commits so far, "0" and then "1", so equal files still get different
      // commits. The 40 hex digits look like a real commit to the client.
      const sha = createHash('sha1').update(`${commits.size}`).digest('hex')
      commits.set(sha, files)
      heads.set(repository, sha)
    },
  }
  for (const [repository, files] of Object.entries(repositories)) github.push(repository, files)

  function bodyFor(path: string): string | Buffer | undefined {
    const parts = path.split('?')[0]!.split('/').map(decodeURIComponent)
    const isRaw = parts[1] === 'raw'
    // "/raw/o/r/main/a.md" has its owner at 2, "/api/repos/o/r/commits/main" at 3. The ref then
    // comes first in the rest for raw files and last for the API.
    const [owner, repo, ...rest] = parts.slice(isRaw ? 2 : 3)
    const ref = isRaw ? rest[0]! : rest.at(-1)!
    // main is the one branch; any other ref is looked up as a commit.
    const sha = ref === 'main' ? heads.get(`${owner}/${repo}`) : ref
    const files = commits.get(sha ?? '')
    if (!files || isRaw) return files?.[rest.slice(1).join('/')]
    if (rest[0] === 'commits') return JSON.stringify({ sha })
    // Adds an entry for the top folder as GitHub does, which the client has to leave out of its
    // files.
    const tree = Object.entries(files).flatMap(([path, content]) => [
      { path: path.split('/')[0], type: 'tree' },
      { path, type: 'blob', size: Buffer.byteLength(content) },
    ])
    return JSON.stringify({ tree, truncated: github.truncated })
  }

  const answer: RequestListener = ({ url = '', headers }, response) => {
    github.asked.push(url)
    if (github.trouble(url, response)) return
    // GitHub's API turns away requests without a User-Agent.
    if (url.startsWith('/api') && headers['user-agent'] !== 'Tallowmere') return void response.writeHead(403).end()
    const body = bodyFor(url)
    // Compared with undefined, so an empty file is still a 200.
    response.writeHead(body === undefined ? 404 : 200).end(body ?? '404: Not Found')
  }
  const { url } = await serveOnLoopback(answer)
  // Extends the same object that the functions above read, so a test can change truncated or
  // trouble while it's being served.
  return Object.assign(github, { apiUrl: `${url}/api`, rawUrl: `${url}/raw` })
}
