// The sign-in service: OAuth's authorization code with PKCE, for an application that is called back by its own scheme.
import { createHash, randomBytes } from 'node:crypto'
import { type Call, HttpError, Reply, Router } from '../http/router.ts'
import { type Accounts, DEFAULT_ACCOUNT } from './accounts.ts'
import { consentPage } from './consent-page.ts'

const REDIRECT_URI = 'letta-mobile://oauth/callback'
/**
 * Ten minutes: `redirect` adds this to the clock when it gives out a code, and `#token` refuses
 * the code from that moment on.
 */
const CODE_LIFE_MS = 600_000

/** What the person does with the question; without an account the default one is meant. */
export type Decision = { account?: string; cancel?: boolean }

/**
 * What is remembered between the redirect and the token request. `client` and `challenge` tie the
 * code to whoever began the sign-in; `account` goes on to `signIn`.
 */
type Code = { account: string; client: string; challenge: string; expiresAt: number }

const refusal = (error: string, description: string) =>
  new HttpError(400, description, { error, error_description: description })

/**
 * An absent field, one of another type and an empty string are all refused alike, so callers can
 * rely on a string with something in it.
 */
function text(body: Record<string, unknown>, name: string): string {
  const value = body[name]
  if (typeof value !== 'string' || value === '') throw refusal('invalid_request', `The field ${name} is missing.`)
  return value
}

export class SignIn {
  /**
   * The handlers reach for `#accounts` and `#codes` only when a request arrives. That matters
   * because this field is set up before the constructor has stored anything.
   */
  readonly routes = new Router()
    .on('GET /oauth/authorize', call => this.#ask(call))
    .on('POST /oauth/authorize', async call => this.#decide(new URLSearchParams((await call.body()).toString('utf8'))))
    .on('POST /api/oauth/token', async call => this.#token(await call.json()))
    .on('POST /api/oauth/revoke', async call => {
      this.#accounts.revoke(text(await call.json(), 'token'))
      return {}
    })
  #accounts: Accounts
  #now: () => number
  #codes = new Map<string, Code>()

  constructor(accounts: Accounts, now: () => number) {
    this.#accounts = accounts
    this.#now = now
  }

  /** The address to which the browser is sent back once the person has decided. */
  redirect(query: URLSearchParams, decision: Decision = {}): string {
    const challenge = query.get('code_challenge')
    const client = query.get('client_id')
    // Checked before anything else: with a wrong address the caller gets a plain 400, and nobody
    // is redirected. Later failures travel back to the application in its own address.
    if (query.get('redirect_uri') !== REDIRECT_URI)
      throw refusal('invalid_request', 'This application has no such redirect address.')
    const back = new URL(REDIRECT_URI)
    // Set before the checks that follow, so refusals carry the `state` back just as a code does.
    back.searchParams.set('state', query.get('state') ?? '')
    const fail = (error: string, description: string) => {
      back.searchParams.set('error', error)
      back.searchParams.set('error_description', description)
      return back.href
    }
    if (query.get('response_type') !== 'code') return fail('unsupported_response_type', 'Only codes are given out.')
    if (!client || !challenge || query.get('code_challenge_method') !== 'S256')
      return fail('invalid_request', 'The sign-in request is incomplete.')
    if (decision.cancel) return fail('access_denied', 'The person said no.')
    const code = randomBytes(24).toString('base64url')
    // `||` rather than `??`, so that a name of nothing but spaces also means the default account:
    // " Ann " becomes "Ann", "   " becomes `DEFAULT_ACCOUNT`.
    const account = decision.account?.trim().slice(0, 100) || DEFAULT_ACCOUNT
    this.#codes.set(code, { account, client, challenge, expiresAt: this.#now() + CODE_LIFE_MS })
    back.searchParams.set('code', code)
    return back.href
  }

  /** A browser gets the page that asks; a program that merely fetches the address is sent back at once. */
  #ask(call: Call): Reply {
    if (!call.incoming.headers.accept?.includes('text/html')) return this.#decide(call.query)
    return new Reply(200, { 'content-type': 'text/html; charset=utf-8' }, consentPage(call.query))
  }

  #decide(query: URLSearchParams): Reply {
    const decision = { account: query.get('account') ?? undefined, cancel: query.get('decision') === 'cancel' }
    // With 303 the browser fetches the new address by GET, even after the form was posted.
    return new Reply(303, { location: this.redirect(query, decision) })
  }

  #token(body: Record<string, unknown>) {
    const grant = text(body, 'grant_type')
    const client = text(body, 'client_id')
    if (grant === 'refresh_token') {
      const tokens = this.#accounts.refresh(text(body, 'refresh_token'), client)
      if (!tokens) throw refusal('invalid_grant', 'This sign-in is no longer valid.')
      return tokens
    }
    if (grant !== 'authorization_code') throw refusal('unsupported_grant_type', 'This grant type is not supported.')
    const key = text(body, 'code')
    const code = this.#codes.get(key)
    // Removed before it is checked, so a code is good for one attempt: a wrong or missing verifier
    // uses it up too.
    this.#codes.delete(key)
    const challenge = createHash('sha256').update(text(body, 'code_verifier')).digest('base64url')
    // An unknown code fails at the first comparison, since `client` is never undefined here. The
    // end of its life is exclusive: a code made at 1,000 is accepted at 600,999 and refused at
    // 601,000.
    const good =
      code?.client === client &&
      code.challenge === challenge &&
      code.expiresAt > this.#now() &&
      text(body, 'redirect_uri') === REDIRECT_URI
    if (!good) throw refusal('invalid_grant', 'This code is not valid, or was used before.')
    return this.#accounts.signIn({ account: code.account, client })
  }
}
