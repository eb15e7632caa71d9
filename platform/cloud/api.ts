// The API: every route belongs to an account, found by the token of the call.
import type { IncomingMessage } from 'node:http'
import { Account, accountFolder } from './account.ts'
import { agentRoutes } from './chats/agent-routes.ts'
import { conversationRoutes } from './chats/conversation-routes.ts'
import { computerRoutes } from './computers/computer-routes.ts'
import type { SandboxProgram } from './computers/sandboxes.ts'
import { HttpError, Router } from './http/router.ts'
import { plantedRoutes } from './planted-routes.ts'
import { providerRoutes } from './providers/provider-routes.ts'
import { repositoryRoutes } from './repositories/repository-routes.ts'
import type { Routes } from './routes.ts'
import { runtimeRoutes } from './runtime-routes.ts'
import type { Accounts } from './sign-in/accounts.ts'

/**
 * A family's routes are served once it is in this list; the constructor registers nothing else.
 */
const FAMILIES = [
  agentRoutes,
  conversationRoutes,
  runtimeRoutes,
  repositoryRoutes,
  providerRoutes,
  computerRoutes,
  plantedRoutes,
]

export type ApiOptions = {
  accounts: Accounts
  folder: string
  now: () => number
  /** Makes the program for an account's sandboxes. */
  sandboxProgram(account: string): SandboxProgram | undefined
}

/**
 * Ties routes to accounts. The account is looked up while the arguments of a handler are made, so
 * a call with a bad token ends in 401 before any handler runs.
 */
export class Api {
  readonly routes = new Router()
  #options: ApiOptions
  /**
   * One object for each account name. Accounts keep their records in memory, so two over the same
   * folder would drift apart.
   */
  #open = new Map<string, Account>()

  constructor(options: ApiOptions) {
    this.#options = options
    for (const [route, handler] of FAMILIES.flatMap(Object.entries<Routes[string]>))
      this.routes.on(route, call => handler(call, this.accountOf(call.incoming)))
  }

  account(name: string): Account {
    let account = this.#open.get(name)
    if (!account) {
      const { folder, now, sandboxProgram } = this.#options
      // Nothing is awaited between the lookup and `set`, so two calls at once can't open the same
      // account twice.
      account = new Account(accountFolder(folder, name), now, sandboxProgram(name))
      this.#open.set(name, account)
    }
    return account
  }

  /** Whose token the request carries. */
  accountOf({ headers, url = '' }: IncomingMessage): Account {
    // `Bearer abc` gives `abc`. For Basic, the decoded `git:abc` loses everything up to its first
    // colon, so a token may hold colons itself. Without a header the token is empty.
    const [scheme, value = ''] = (headers.authorization ?? '').split(' ')
    // git knows user names and passwords only: the password is the token.
    const token =
      scheme === 'Basic'
        ? Buffer.from(value, 'base64')
            .toString('utf8')
            .replace(/^[^:]*:/, '')
        : value
    const account = this.#options.accounts.accountOf(token)
    if (account) return this.account(account)
    // git sends its credentials once it has been asked for them by this header. Other paths go
    // without it, since a browser would open its own password dialog.
    const ask: Record<string, string> = url.startsWith('/v1/git/') ? { 'www-authenticate': 'Basic realm="git"' } : {}
    throw new HttpError(401, 'The token is missing, wrong or no longer valid.', {}, ask)
  }

  async close(): Promise<void> {
    // Closes the accounts that were opened by a call, all at the same time.
    await Promise.all([...this.#open.values()].map(account => account.close()))
  }
}
