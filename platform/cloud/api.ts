// The API: every route belongs to an account, found by the token of the call.

import { Account, accountFolder } from './account.ts'
import type { Accounts } from './accounts.ts'
import { agentRoutes } from './agent-routes.ts'
import { conversationRoutes } from './conversation-routes.ts'
import { providerRoutes } from './provider-routes.ts'
import { repositoryRoutes } from './repository-routes.ts'
import { type Call, HttpError, Router } from './router.ts'
import { runtimeRoutes } from './runtime-routes.ts'

/** "GET /v1/agents/:agent" → what answers it. */
export type Routes = Record<string, (call: Call, account: Account) => unknown>

export class Api {
  readonly routes = new Router()
  #accounts: Accounts
  #folder: string
  #now: () => number
  #open = new Map<string, Account>()

  constructor(accounts: Accounts, folder: string, now: () => number) {
    this.#accounts = accounts
    this.#folder = folder
    this.#now = now
    for (const routes of [agentRoutes, conversationRoutes, runtimeRoutes, repositoryRoutes, providerRoutes])
      for (const [route, handler] of Object.entries(routes))
        this.routes.on(route, call => handler(call, this.account(this.#caller(call))))
  }

  account(name: string): Account {
    let account = this.#open.get(name)
    if (!account) {
      account = new Account(accountFolder(this.#folder, name), this.#now)
      this.#open.set(name, account)
    }
    return account
  }

  close(): void {
    for (const account of this.#open.values()) account.close()
  }

  #caller({ incoming, path }: Call): string {
    const [scheme, value = ''] = (incoming.headers.authorization ?? '').split(' ')
    // git knows user names and passwords only: the password is the token.
    const token =
      scheme === 'Basic'
        ? Buffer.from(value, 'base64')
            .toString('utf8')
            .replace(/^[^:]*:/, '')
        : value
    const account = this.#accounts.accountOf(token)
    if (account) return account
    const ask: Record<string, string> = path.startsWith('/v1/git/') ? { 'www-authenticate': 'Basic realm="git"' } : {}
    throw new HttpError(401, 'The token is missing, wrong or no longer valid.', {}, ask)
  }
}
