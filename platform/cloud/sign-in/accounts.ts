// Who may call: accounts, API keys and the tokens of signed-in applications. Of every secret only a digest is kept.
import { hash, randomBytes } from 'node:crypto'
import { readJson, writeJson } from '../files.ts'

export const DEFAULT_ACCOUNT = 'me'

type Grant = { account: string; client: string }
type State = {
  /** Digest of an API key → account. */
  keys: Record<string, string>
  /** Digest of a refresh token → whose sign-in it renews. */
  refresh: Record<string, Grant & { id: string }>
  /** Digest of an access token → account, sign-in and end in milliseconds. */
  access: Record<string, { account: string; grant: string; expiresAt: number }>
}

export type Tokens = { access_token: string; expires_in: number; refresh_token?: string }

const digest = (secret: string) => hash('sha256', secret)
const secret = (prefix: string) => `${prefix}-${randomBytes(32).toString('base64url')}`

export class Accounts {
  /** Seconds until a new access token expires. */
  expiresIn: number
  /** Whether a refresh spends its refresh token and gives a new one. */
  rotates = true
  #path: string
  #now: () => number
  #state: State

  constructor(path: string, expiresIn: number, now: () => number) {
    this.#path = path
    this.expiresIn = expiresIn
    this.#now = now
    this.#state = readJson<State>(path, { keys: {}, refresh: {}, access: {} })
  }

  createApiKey(account = DEFAULT_ACCOUNT): string {
    const key = secret('sk-let')
    this.#state.keys[digest(key)] = account
    this.#save()
    return key
  }

  signIn(grant: Grant): Tokens {
    const id = randomBytes(12).toString('hex')
    const refresh_token = this.#newRefreshToken({ ...grant, id })
    const tokens = { ...this.#newAccessToken(grant.account, id), refresh_token }
    this.#save()
    return tokens
  }

  /** New tokens for a refresh token, or undefined when it is unknown, spent, revoked or another client's. */
  refresh(token: string, client: string): Tokens | undefined {
    const known = this.#state.refresh[digest(token)]
    if (known?.client !== client) return undefined
    const tokens: Tokens = this.#newAccessToken(known.account, known.id)
    if (this.rotates) {
      delete this.#state.refresh[digest(token)]
      tokens.refresh_token = this.#newRefreshToken(known)
    }
    this.#save()
    return tokens
  }

  /** Ends an access token or an API key; with a refresh token the whole sign-in ends. */
  revoke(token: string): void {
    const grant = this.#state.refresh[digest(token)]?.id
    delete this.#state.keys[digest(token)]
    delete this.#state.access[digest(token)]
    if (grant) {
      for (const [key, entry] of Object.entries(this.#state.refresh))
        if (entry.id === grant) delete this.#state.refresh[key]
      for (const [key, entry] of Object.entries(this.#state.access))
        if (entry.grant === grant) delete this.#state.access[key]
    }
    this.#save()
  }

  /** The account that a token or key leads to, or undefined when it is not good (any more). */
  accountOf(token: string): string | undefined {
    const access = this.#state.access[digest(token)]
    if (access) return access.expiresAt > this.#now() ? access.account : undefined
    return this.#state.keys[digest(token)]
  }

  #newAccessToken(account: string, grant: string): Tokens {
    const access_token = secret('at')
    this.#state.access[digest(access_token)] = { account, grant, expiresAt: this.#now() + this.expiresIn * 1000 }
    return { access_token, expires_in: this.expiresIn }
  }

  #newRefreshToken(grant: Grant & { id: string }): string {
    const token = secret('rt')
    this.#state.refresh[digest(token)] = grant
    return token
  }

  #save(): void {
    for (const [key, { expiresAt }] of Object.entries(this.#state.access))
      if (expiresAt <= this.#now()) delete this.#state.access[key]
    writeJson(this.#path, this.#state)
  }
}
