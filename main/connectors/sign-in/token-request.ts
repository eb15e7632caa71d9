import type { ConnectorSignIn } from '../../settings/connector-settings.ts'
import type { Clock } from '../../system/clock.ts'
import { withTimeLimit } from '../../system/time-limit.ts'

const TOKEN_LIMIT_MS = 30_000

/** The form holds a code or a refresh token, so it follows no redirect. */
export function requestToken(clock: Clock, endpoint: string, form: Record<string, string>, cancel?: AbortSignal) {
  return withTimeLimit(clock, TOKEN_LIMIT_MS, async limit => {
    const response = await fetch(endpoint, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' },
      body: new URLSearchParams(form).toString(),
      redirect: 'error',
      signal: cancel ? AbortSignal.any([limit, cancel]) : limit,
    })
    return { ok: response.ok, status: response.status, text: await response.text() }
  })
}

export type Tokens = Pick<ConnectorSignIn, 'accessToken' | 'refreshToken' | 'expiresAt'>

/** Only what the answer holds; nothing when it has no access token. */
export function tokensOf(
  answer: { access_token?: unknown; refresh_token?: unknown; expires_in?: unknown },
  now: number,
): Tokens | undefined {
  const { access_token: accessToken, refresh_token: refreshToken } = answer
  if (typeof accessToken !== 'string' || accessToken === '') return
  // Some servers write the number as text.
  const seconds = Number.parseFloat(`${answer.expires_in}`)
  return {
    accessToken,
    ...(typeof refreshToken === 'string' && refreshToken !== '' && { refreshToken }),
    ...(Number.isFinite(seconds) && { expiresAt: now + seconds * 1000 }),
  }
}
