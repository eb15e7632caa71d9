// Git towards Ruror Oviva: nothing of this computer's configuration reaches it, and its token goes to one address only.

export interface CloudRepository {
  /**
   * May carry a path, which is kept as a prefix; `cloudGitUrl` refuses a user name, password,
   * query or fragment in it.
   */
  baseUrl: string
  agentId: string
  name: string
  /** The companion's own memory. */
  isPrimary: boolean
}

/**
 * With the base path `/api/`, agent `agent-1` and name `my notes`, the path becomes
 * `/api/v1/git/agent-1/repositories/my%20notes.git`; for the primary one `name` is ignored and it
 * ends in `state.git`.
 */
export function cloudGitUrl({ baseUrl, agentId, name, isPrimary }: CloudRepository): string {
  const base = URL.parse(baseUrl)
  if (
    !base ||
    !['https:', 'http:'].includes(base.protocol) ||
    base.username ||
    base.password ||
    /[?#]/.test(base.href)
  ) {
    throw new Error('Invalid Cloud base URL')
  }
  // The id goes into the path unencoded, so slashes, dots and an empty id have to be refused here.
  if (!/^[\w-]+$/.test(agentId)) throw new Error('Invalid agent identity')
  const repository = isPrimary ? 'state' : `repositories/${encodeURIComponent(name)}`
  return `${base.href.replace(/\/+$/, '')}/v1/git/${agentId}/${repository}.git`
}

/** The whole environment of a git process that talks to `url`. */
export function cloudGitEnvironment(url: string, token: string, own = process.env): NodeJS.ProcessEnv {
  // Git sends a header set under a URL only with requests that match this URL, which ties the
  // token to the one repository.
  const header = `http.${url}.extraHeader`
  const settings = [
    ['core.hooksPath', '/dev/null'],
    ['credential.helper', ''],
    ['core.askPass', ''],
    ['http.followRedirects', 'false'],
    ['protocol.allow', 'never'],
    ['protocol.http.allow', 'always'],
    ['protocol.https.allow', 'always'],
    ['http.extraHeader', ''],
    [header, `Authorization: Basic ${Buffer.from(`letta:${token}`).toString('base64')}`],
    ['gc.auto', '0'],
    ['maintenance.auto', 'false'],
    ...(own.TALLOWMERE_CERTIFICATES ? [['http.sslCAInfo', own.TALLOWMERE_CERTIFICATES]] : []),
    ...(own.LETTA_MEMFS_BACKEND === 'hosted' ? [[header, 'x-letta-memfs-backend: hosted']] : []),
  ]
  // Git reads the pairs from 0 up to `GIT_CONFIG_COUNT`, so the numbers may have no gap.
  const numbered = settings.flatMap(([key, value], index) => [
    [`GIT_CONFIG_KEY_${index}`, key],
    [`GIT_CONFIG_VALUE_${index}`, value],
  ])
  // Built from nothing instead of spread over `own`, so a variable that isn't named here doesn't
  // reach git.
  return {
    PATH: own.PATH,
    ...(own.SystemRoot && { SystemRoot: own.SystemRoot }),
    HOME: '/nonexistent',
    XDG_CONFIG_HOME: '/nonexistent',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_TERMINAL_PROMPT: '0',
    GIT_LFS_SKIP_SMUDGE: '1',
    GIT_CONFIG_COUNT: String(settings.length),
    ...Object.fromEntries(numbered),
  }
}
