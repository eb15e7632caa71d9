// The little of GitHub that skills need: a repository's list of files, a commit, a file.
import type { SkillSource } from '../../../bridge/requests/skills.ts'
import { decoded } from '../../../ground/decoded.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { buildValue } from '../../settings/build-values.ts'
import type { Clock } from '../../system/clock.ts'
import { DownloadTooBig, readCapped } from '../../system/guarded-download.ts'
import { withTimeLimit } from '../../system/time-limit.ts'

/**
 * Larger files are left out of a skill when it's listed, and a download stops at this size.
 */
export const MAX_FILE_BYTES = 1024 * 1024
const LIMIT_MS = 30_000
/**
 * A full hash. A shortened one doesn't match and is looked up like a branch.
 */
const COMMIT = /^[0-9a-f]{40}$/i
/**
 * "/o/r/tree/main/skills/tea" gives o, r, main and "skills/tea". The ref is a single segment, and
 * ref and path may both be absent.
 */
const FOLDER_LINK = /^\/([^/\s]+)\/([^/\s]+)(?:\/(?:tree|blob)\/([^/\s]+)(?:\/(.*))?)?\/?$/

type Repository = Omit<SkillSource, 'path'>

export interface TreeFile {
  path: string
  size: number
}

/** The folder that a link from the browser's address bar shows. */
export function parseGitHubUrl(link: string, site = buildValue('githubSiteUrl')): SkillSource {
  const [, host, place = ''] = /^(?:https:\/\/)?(?:www\.)?([^/]+)([^?#]*)/i.exec(link.trim()) ?? []
  // A link to the bare repository means the top folder on main.
  const [, owner, repo, ref = 'main', path = ''] = FOLDER_LINK.exec(place) ?? []
  if (!owner || !repo || host?.toLowerCase() !== new URL(site).host) {
    throw new Error(`That doesn't look like a GitHub folder link (${site}/owner/repo/tree/main/path).`)
  }
  // "skills/tea/" and "skills/tea/SKILL.md" both become "skills/tea"; a SKILL.md at the top
  // becomes the empty path.
  const folder = path.replace(/\/+$/, '').replace(/(?:^|\/)SKILL\.md$/i, '')
  return { owner, repo: repo.replace(/\.git$/, ''), ref: decoded(ref), path: decoded(folder) }
}

export class GitHub {
  readonly #clock: Clock
  readonly #apiUrl: string
  readonly #rawUrl: string

  constructor(clock: Clock, apiUrl = buildValue('githubApiUrl'), rawUrl = buildValue('githubRawUrl')) {
    this.#clock = clock
    this.#apiUrl = apiUrl
    this.#rawUrl = rawUrl
  }

  /** The commit for which a branch or a tag stands now. */
  async commitSha({ owner, repo, ref }: Repository): Promise<string> {
    // A full hash can't move, so there's nothing to ask.
    if (COMMIT.test(ref)) return ref
    const { sha } = await this.#ask(encodedPath('repos', owner, repo, 'commits', ref))
    // Checked because the answer becomes part of the addresses that are asked for next.
    if (typeof sha === 'string' && COMMIT.test(sha)) return sha
    throw new Error("GitHub didn't say which version of the skill to download.")
  }

  /** Every file, unless there are so many that the list is `truncated`. */
  async tree({ owner, repo, ref }: Repository): Promise<{ files: TreeFile[]; truncated: boolean }> {
    const { tree, truncated } = await this.#ask(`${encodedPath('repos', owner, repo, 'git', 'trees', ref)}?recursive=1`)
    if (!Array.isArray(tree)) throw unreadable()
    // Folders and submodules are listed with other types. A missing size becomes 0, which passes a
    // size filter, but the download has its own cap.
    const files = tree
      .filter(entry => entry?.type === 'blob' && typeof entry.path === 'string')
      .map(({ path, size }) => ({ path, size: Number(size) || 0 }))
    return { files, truncated: truncated === true }
  }

  async download({ owner, repo, ref }: Repository, path: string): Promise<Buffer> {
    // Split first, so the slashes stay separators while each name between them is encoded.
    const address = `${this.#rawUrl}${encodedPath(owner, repo, ref, ...path.split('/'))}`
    const { status, body } = await this.#get(address, {}, MAX_FILE_BYTES).catch(error => {
      throw error instanceof DownloadTooBig ? new Error(`${path} is bigger than Tallowmere installs.`) : error
    })
    // An empty file passes, since a Buffer of no bytes is still truthy.
    if (!body) throw new Error(`Couldn't download ${path} (${status}).`)
    return body
  }

  async #ask(path: string): Promise<Record<string, unknown>> {
    const address = `${this.#apiUrl}${path}`
    const headers = { Accept: 'application/vnd.github+json', 'User-Agent': 'Tallowmere' }
    const { status, body } = await this.#get(address, headers, Number.POSITIVE_INFINITY)
    // GitHub uses both codes when its rate limit is reached.
    if (status === 403 || status === 429) {
      throw new Error('GitHub is limiting requests right now. Try again in a few minutes.')
    }
    if (!body) throw new Error(`GitHub said ${status} for ${address}.`)
    try {
      const answer = JSON.parse(body.toString())
      // Anything but an object becomes an empty one, so the callers' own checks of sha and tree
      // report it.
      return isRecord(answer) ? answer : {}
    } catch {
      throw unreadable()
    }
  }

  /** Only a success has a body. */
  async #get(address: string, headers: Record<string, string>, maxBytes: number) {
    try {
      // The body is read inside the limit, so a reply that starts in time but then stalls is ended
      // too.
      return await withTimeLimit(this.#clock, LIMIT_MS, async signal => {
        const response = await fetch(address, { headers, signal })
        // Lets go of a body that nobody will read.
        if (!response.ok) await response.body?.cancel()
        return { status: response.status, body: response.ok ? await readCapped(response, maxBytes) : null }
      })
    } catch (cause) {
      // Passed on as it is, because download recognises it and names the file; otherwise it would
      // read as a lost connection.
      if (cause instanceof DownloadTooBig) throw cause
      throw new Error(
        (cause as Error).name === 'TimeoutError'
          ? "GitHub didn't answer in time. Try again in a moment."
          : "Tallowmere couldn't reach GitHub. Check your internet connection and try again.",
        { cause },
      )
    }
  }
}

const unreadable = () => new Error("GitHub's answer couldn't be read. Try again in a moment.")

/** Dots would lead to another repository or commit, however they are encoded. */
function encodedPath(...parts: string[]): string {
  // An empty part is refused too, as it would shift the parts after it.
  if (parts.some(part => ['', '.', '..'].includes(part))) throw new Error("That isn't the name of a folder on GitHub.")
  // A slash within a part is encoded: the branch "a/b" becomes "/a%2Fb". encodeURIComponent throws
  // on half a surrogate pair, which toWellFormed replaces first.
  return parts.map(part => `/${encodeURIComponent(part.toWellFormed())}`).join('')
}
