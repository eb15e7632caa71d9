// The conversation with Letta's sign-in service: OAuth's authorization code with PKCE, in JSON.
import { createHash, randomBytes } from 'node:crypto'
import type { LettaCredential } from '../connection-settings.ts'

export const LETTA_OAUTH_SCHEME = 'letta-mobile'
/**
 * Goes out with the authorize address and again with the code; OAuth wants the two to be the same.
 */
const LETTA_OAUTH_REDIRECT_URI = `${LETTA_OAUTH_SCHEME}://oauth/callback`
/**
 * OAuth error codes that end a grant for good when they come with a 4xx status.
 */
const DEAD_GRANT = ['invalid_grant', 'invalid_client', 'unauthorized_client']
/**
 * On a refresh, these statuses without such a code are left to the renewal, which ends the sign-in
 * only after several spaced ones.
 */
const UNEXPLAINED_REFUSAL = [400, 401, 403]

export interface OAuthService {
  /** The web host of the sign-in. */
  url: string
  clientId: string
}

interface OAuthFailure {
  /** Letta refused for good: only a new sign-in helps. */
  permanent?: boolean
  /** A refresh was refused without a reason that settles it. */
  unexplainedRefusal?: boolean
  /** The server's own words. */
  detail?: string
}

export class LettaOAuthError extends Error {
  readonly permanent: boolean
  readonly unexplainedRefusal: boolean
  readonly detail: string

  /**
   * An error counts as permanent unless told otherwise, and the renewal ends the sign-in on a
   * permanent one. Whatever a later try may mend must therefore pass `permanent: false`.
   */
  constructor(message: string, { permanent = true, unexplainedRefusal = false, detail = message }: OAuthFailure = {}) {
    super(message)
    this.permanent = permanent
    this.unexplainedRefusal = unexplainedRefusal
    this.detail = detail
  }
}

export function createPkce() {
  const verifier = randomBytes(32).toString('base64url')
  // The hash is taken over the verifier's text, not its 32 raw bytes, since the service repeats it
  // on the text that `exchangeCode` sends.
  const challenge = createHash('sha256').update(verifier).digest('base64url')
  return { verifier, challenge, state: randomBytes(24).toString('base64url') }
}

export function buildAuthorizeUrl(service: OAuthService, challenge: string, state: string): string {
  // The leading slash replaces any path in `service.url`; just its origin is kept.
  const url = new URL('/oauth/authorize', service.url)
  url.search = new URLSearchParams({
    response_type: 'code',
    client_id: service.clientId,
    redirect_uri: LETTA_OAUTH_REDIRECT_URI,
    code_challenge: challenge,
    code_challenge_method: 'S256',
    state,
  }).toString()
  return url.href
}

/**
 * Scheme and host may arrive in another case, so the comparison is in lower case. The address
 * itself stays as it is, because the code and state in it depend on case.
 */
export const isLettaCallbackUrl = (url: string) => url.toLowerCase().startsWith(LETTA_OAUTH_REDIRECT_URI)

/** The sign-in's callback among the arguments of a start, or null. */
export const callbackFromArgv = (argv: readonly string[]) => argv.find(isLettaCallbackUrl) ?? null

export function codeFromCallback(url: string, expectedState: string): string {
  const query = URL.parse(url)?.searchParams
  if (!query) throw new LettaOAuthError('Letta returned an unreadable sign-in response.')
  // Checked before the error and the code, so neither is acted on when it belongs to another
  // sign-in.
  if (query.get('state') !== expectedState) {
    throw new LettaOAuthError("This sign-in response doesn't match the sign-in Tallowmere started. Try again.")
  }
  const error = query.get('error')
  if (error === 'access_denied') throw new LettaOAuthError('Sign-in was cancelled.')
  if (error) throw new LettaOAuthError(query.get('error_description') || `Ruror Oviva refused sign-in (${error}).`)
  const code = query.get('code')
  if (!code) throw new LettaOAuthError('Ruror Oviva did not return the required sign-in details.')
  return code
}

/** Turns a callback's code into a sign-in. `now` counts from when the answer has come. */
export async function exchangeCode(service: OAuthService, code: string, verifier: string, now: () => number) {
  const answer = await requestTokens(
    service,
    {
      grant_type: 'authorization_code',
      client_id: service.clientId,
      code,
      code_verifier: verifier,
      redirect_uri: LETTA_OAUTH_REDIRECT_URI,
    },
    false,
  )
  // An answer that wasn't JSON arrives as an empty object and ends here; so does a lifetime of 0.
  if (!answer.access_token || !answer.refresh_token || !answer.expires_in) {
    throw new LettaOAuthError('Ruror Oviva returned an incomplete sign-in response.')
  }
  return credential(answer.access_token, answer.refresh_token, answer.expires_in, now())
}

export async function refreshCredential(service: OAuthService, refreshToken: string, now: () => number) {
  const grant = { grant_type: 'refresh_token', client_id: service.clientId, refresh_token: refreshToken }
  const answer = await requestTokens(service, grant, true)
  if (!answer.access_token || !answer.expires_in) {
    // Not permanent: the stored sign-in stays, and the renewal tries again later.
    throw new LettaOAuthError('Ruror Oviva returned an incomplete refresh response.', { permanent: false })
  }
  // Without a new refresh token in the answer, the old one goes on serving.
  return credential(answer.access_token, answer.refresh_token || refreshToken, answer.expires_in, now())
}

export async function revokeCredential(service: OAuthService, refreshToken: string, signal: AbortSignal) {
  const body = { token: refreshToken, token_type_hint: 'refresh_token', client_id: service.clientId }
  // A failed or aborted request rejects; an answer with an error status does not.
  await post(service, '/api/oauth/revoke', body, signal)
}

function credential(accessToken: string, refreshToken: string, expiresIn: number, now: number): LettaCredential {
  // `expires_in` is in seconds: 3600 answered at 1,000 ms gives 3,601,000.
  return { kind: 'oauth', accessToken, refreshToken, expiresAt: now + expiresIn * 1000 }
}

interface TokenAnswer {
  access_token?: string
  refresh_token?: string
  expires_in?: number
  error?: string
  error_description?: string
}

async function requestTokens(service: OAuthService, grant: Record<string, string>, refresh: boolean) {
  const response = await post(service, '/api/oauth/token', grant)
  // An answer that is no JSON counts as an empty one.
  const answer = ((await response.json().catch(() => null)) ?? {}) as TokenAnswer
  if (response.ok) return answer

  const { status } = response
  const permanent = status >= 400 && status < 500 && DEAD_GRANT.includes(answer.error ?? '')
  const detail = answer.error_description || answer.error || `HTTP ${status}`
  const transient = refresh || status >= 500 || status === 408 || status === 429
  const trouble = `Ruror Oviva is having trouble (${detail}). ${refresh ? 'Retrying.' : 'Try again.'}`
  // 400 with `invalid_grant` is permanent and shows the service's own words. 401 without a code
  // is, on a refresh, an unexplained refusal and reads as trouble with a retry; on a code exchange
  // the message is just `HTTP 401`.
  throw new LettaOAuthError(permanent || !transient ? detail : trouble, {
    permanent,
    unexplainedRefusal: refresh && !permanent && UNEXPLAINED_REFUSAL.includes(status),
    detail,
  })
}

const post = (service: OAuthService, path: string, body: Record<string, string>, signal?: AbortSignal) =>
  fetch(new URL(path, service.url), {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  })
