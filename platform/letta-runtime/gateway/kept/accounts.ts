// The bots of one channel. The application changes their file only while no gateway runs.
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { Json } from '../../protocol.ts'
import { KeptList } from './kept-file.ts'

export const DM_POLICIES = ['pairing', 'allowlist', 'open'] as const

export interface Account {
  accountId: string
  displayName?: string
  enabled: boolean
  token?: string
  /** Whom new chats reach. */
  agentId?: string
  conversationId?: string
  dmPolicy?: (typeof DM_POLICIES)[number]
  allowedUsers?: string[]
  /** Whatever else was put into its `config`. */
  settings?: Json
}

export const tokenOf = (account: Account) => account.token?.trim() ?? ''

export class Accounts {
  readonly #file: KeptList<Account>
  #all: Account[]

  constructor(folder: string) {
    this.#file = new KeptList(join(folder, 'accounts.json'), 'accounts')
    this.#all = this.#file.read()
  }

  get all(): readonly Account[] {
    return this.#all
  }

  find = (accountId: string) => this.#all.find(account => account.accountId === accountId)

  get(accountId: string): Account {
    const account = this.find(accountId)
    if (!account) throw new Error('That bot was not found.')
    return account
  }

  add(fields: Partial<Account>): Account {
    const account = { accountId: randomUUID(), enabled: true, ...fields }
    this.#all = this.#file.write([...this.#all, account])
    return account
  }

  change(accountId: string, fields: Partial<Account>): Account {
    const old = this.get(accountId)
    const changed = { ...old, ...fields }
    this.#all = this.#file.write(this.#all.with(this.#all.indexOf(old), changed))
    return changed
  }

  remove(accountId: string): void {
    this.#all = this.#file.write(this.#all.filter(account => account.accountId !== accountId))
  }
}
