// The sign-in that Tallowmere runs by itself, known to the server by the address of its client-ID document.
import { hash, randomBytes } from 'node:crypto'
import type { Clock } from '../../system/clock.ts'
import { parseJsonText } from '../voice/server-answers.ts'
import type { ConnectorAuth } from './discovery.ts'
import { redirectUri, signInFailed, waitForCode } from './redirect-listener.ts'
import { requestToken, type Tokens, tokensOf } from './token-request.ts'

/** The client-ID document names it, so it can't be another. */
const PORT = 33418

interface LoopbackNeeds {
  clock: Clock
  clientId: string
  openBrowser(address: string): Promise<void>
  port?: number
}

export class LoopbackSignIn {
  readonly #needs: Required<LoopbackNeeds>
  /** The one that has the port, or is next to get it. */
  #active: { replaced: AbortController; ended: Promise<unknown> } | undefined

  constructor({ port = PORT, ...needs }: LoopbackNeeds) {
    this.#needs = { ...needs, port }
  }

  async signInWithClientId(auth: ConnectorAuth, signal: AbortSignal): Promise<Tokens> {
    const { clock, clientId, port } = this.#needs
    const verifier = randomBytes(32).toString('base64url')
    const common = { client_id: clientId, redirect_uri: redirectUri(port), resource: auth.resource }
    const code = await this.#askPerson(auth, signal, {
      ...common,
      response_type: 'code',
      code_challenge: hash('sha256', verifier, 'base64url'),
      code_challenge_method: 'S256',
      ...(auth.scopes.length > 0 && { scope: auth.scopes.join(' ') }),
    })
    const form = { ...common, grant_type: 'authorization_code', code, code_verifier: verifier }
    const { ok, status, text } = await requestToken(clock, auth.tokenEndpoint, form, signal).catch(error => {
      signal.throwIfAborted()
      throw signInFailed(error.cause?.message || error.message)
    })
    const answer = parseJsonText(text)
    const tokens = tokensOf(answer, clock.now())
    if (ok && tokens) return tokens
    const reason = [answer.error_description, answer.error].find(words => typeof words === 'string' && words !== '')
    throw signInFailed(`${reason ?? status}`, [code, verifier])
  }

  /** Gives the code. A sign-in that still waits is given up, and lets go of the port first. */
  #askPerson(auth: ConnectorAuth, limit: AbortSignal, query: Record<string, string>): Promise<string> {
    const { port, openBrowser } = this.#needs
    const state = randomBytes(16).toString('base64url')
    const page = new URL(auth.authorizationEndpoint)
    for (const [name, value] of Object.entries({ ...query, state })) page.searchParams.set(name, value)

    const former = this.#active
    former?.replaced.abort(new Error('Sign-in was replaced by a new one.'))
    const replaced = new AbortController()
    const signal = AbortSignal.any([limit, replaced.signal])
    const code = Promise.resolve(former?.ended).then(() =>
      waitForCode({ port, state, issuer: auth.issuer, signal, whenListening: () => openBrowser(page.href) }),
    )
    this.#active = { replaced, ended: Promise.allSettled([code]) }
    return code
  }
}
