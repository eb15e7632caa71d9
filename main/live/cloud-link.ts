// With which account, and with which secret, the programs of this computer work.
import { hostname } from 'node:os'
import type { RuntimeStartOptions } from '../runtime/runtime-process.ts'
import type { ConnectionConfig } from '../settings/connection-settings.ts'
import type { LettaSignIn } from '../settings/sign-in/letta-sign-in.ts'

/** What a further Letta program needs to work with the same companions as the runtime. */
export type RuntimeBackend = Pick<RuntimeStartOptions, 'env' | 'credentials'>

export type SignInTokens = Pick<LettaSignIn, 'currentLettaAccessToken' | 'onLettaAccessToken'>

/**
 * The way to Ruror Oviva of one connection. A new connection has a new one: compared by identity, it shows whether the
 * account may have changed meanwhile.
 */
export interface CloudLink {
  readonly baseUrl: string
  readonly backend: RuntimeBackend
  /** The token to use now, renewed as the sign-in is. */
  token(): string
}

/** How the runtime is started, and what the programs beside it are given. */
interface BackendAccess {
  runtime: RuntimeStartOptions
  others: RuntimeBackend
}

// Every runtime finds all schedules in one file; the scope tells it which are its own.

export const localBackend: BackendAccess = {
  runtime: { backend: 'local', env: { LETTA_CRON_SCHEDULER_SCOPE: 'local' } },
  others: { env: { LETTA_LOCAL_BACKEND_EXPERIMENTAL: '1' } },
}

/** Works with the sign-in, and with the API key only for who isn't signed in: it may belong to another account. */
export async function accessCloud(
  { lettaSignedIn, apiKey }: ConnectionConfig,
  baseUrl: string,
  signIn: SignInTokens,
  deviceId: string | null,
): Promise<BackendAccess & { link: CloudLink }> {
  let token = lettaSignedIn ? await signIn.currentLettaAccessToken() : apiKey
  if (!token) {
    throw new Error(
      lettaSignedIn
        ? "Tallowmere couldn't renew your Letta sign-in just now. Check your internet connection, then press Reconnect."
        : 'Sign in with Letta or add an API key in Settings.',
    )
  }
  const latest = () => token ?? ''
  const subscribe = (listener: (accessToken: string) => void) =>
    signIn.onLettaAccessToken(renewed => {
      token = renewed
      listener(renewed)
    })
  const credentials = lettaSignedIn ? { current: latest, subscribe } : undefined
  const account = { LETTA_BASE_URL: baseUrl, ...(!credentials && { LETTA_API_KEY: apiKey }) }
  const others = { env: { LETTA_LOCAL_BACKEND_EXPERIMENTAL: '0', ...account }, credentials }
  // The account lets one computer at a time work in a chat. Many have the same name, as "fedora", and who moves to a new
  // one brings the id along and may go on using the old one.
  const device = deviceId && { LETTA_RUNTIME_ENVIRONMENT_DEVICE_ID: `app-of-${deviceId}-on-${hostname()}` }
  return {
    runtime: { backend: 'api', env: { ...account, ...device, LETTA_CRON_SCHEDULER_SCOPE: 'cloud' }, credentials },
    others,
    link: { baseUrl, backend: others, token: latest },
  }
}
