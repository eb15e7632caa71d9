// The account's token. With the message channel the parent hands it over at the start and after every renewal;
// without it stands in the environment.
export interface Credentials {
  token(): Promise<string>
}

const ANSWER_MS = 15_000

/**
 * The channel is used only if the variable is '1' and the process was started with one; otherwise
 * `process.send` is undefined and the environment's key serves.
 */
export function credentials(env: NodeJS.ProcessEnv): Credentials {
  if (env.LETTA_DESKTOP_CREDENTIALS_IPC !== '1' || !process.send) {
    return {
      async token() {
        if (!env.LETTA_API_KEY) throw new Error('There is no sign-in: set LETTA_API_KEY.')
        return env.LETTA_API_KEY
      },
    }
  }
  let latest: string | null = null
  const arrivals = new Set<() => void>()
  process.on('message', message => {
    const { type, accessToken } = message as { type?: unknown; accessToken?: unknown }
    if (type !== 'desktop_credentials' || typeof accessToken !== 'string') return
    latest = accessToken
    for (const arrived of arrivals) arrived()
    arrivals.clear()
  })
  const ask = () => process.send!({ type: 'desktop_credentials_ready' })
  // Asked ahead of the first `token()` call, and after the handler is in place, so that the answer
  // isn't missed.
  ask()
  return {
    async token() {
      if (latest === null) {
        ask()
        const { promise, resolve, reject } = Promise.withResolvers<void>()
        arrivals.add(resolve)
        const timer = setTimeout(() => reject(new Error('The sign-in did not arrive.')), ANSWER_MS)
        await promise.finally(() => clearTimeout(timer))
      }
      // Read after the wait, so a caller gets the newest token. Once one has arrived, later calls
      // return at once, and a renewal simply replaces it.
      return latest!
    },
  }
}
