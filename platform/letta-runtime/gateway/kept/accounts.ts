// The bots of one channel. The application changes their file only while no gateway runs.
import { randomUUID } from 'node:crypto'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { stateFolder } from '../../open-store.ts'
import type { Json } from '../../protocol/frames.ts'
import { seal, unseal } from '../../store/seal.ts'
import { KeptList } from './kept-file.ts'

export const DM_POLICIES = ['pairing', 'allowlist', 'open'] as const

export interface Account {
  accountId: string
  displayName?: string
  /** What the platform calls it, for one that the person gave no name. */
  ownName?: string | undefined
  enabled: boolean
  /** In the file only where it isn't sealed. */
  token?: string
  /** One that the key doesn't open stays, for whoever finds the right one. */
  sealedToken?: string
  /** Whom new chats reach. */
  agentId?: string
  conversationId?: string
  dmPolicy?: (typeof DM_POLICIES)[number]
  allowedUsers?: string[]
  /**
   * Which sender the person is, where the platform doesn't tell. Absent: nobody was allowed yet. It never passes on to
   * somebody else by itself; null when it isn't certain.
   */
  personId?: string | null
  /** Whatever else was put into its `config`. */
  settings?: Json
}

export const nameOf = ({ displayName, ownName }: Account) => displayName?.trim() || ownName || undefined

export const tokenOf = (account: Account) => account.token?.trim() ?? ''

const withSealedToken = <Fields extends Partial<Account>>(fields: Fields): Fields =>
  fields.token === undefined ? fields : { ...fields, sealedToken: seal(fields.token, stateFolder()) }

function opened(stored: Account): Account {
  // Of several who were allowed before this was kept, any may be the first that is left.
  const account = stored.personId === undefined && stored.allowedUsers?.length ? { ...stored, personId: null } : stored
  const { sealedToken, ...rest } = account
  if (typeof account.token === 'string') return rest
  return sealedToken === undefined ? account : { ...account, token: unseal(sealedToken, stateFolder()) }
}

/** In the person's own home other programs may have put a token there, and read it as it stands. */
const isSharedHome = () => (process.env.TALLOWMERE_USER_HOME || homedir()) === homedir()

export class Accounts {
  readonly #file: KeptList<Account>
  #all: Account[]

  constructor(folder: string) {
    this.#file = new KeptList(join(folder, 'accounts.json'), 'accounts')
    this.#all = this.#file.read().map(opened)
    if (!isSharedHome()) this.#sealEarlierTokens()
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
    const account = { accountId: randomUUID(), enabled: true, ...withSealedToken(fields) }
    this.#keep([...this.#all, account])
    return account
  }

  change(accountId: string, fields: Partial<Account>): Account {
    const old = this.get(accountId)
    const changed = { ...old, ...withSealedToken(fields) }
    this.#keep(this.#all.with(this.#all.indexOf(old), changed))
    return changed
  }

  remove(accountId: string): void {
    this.#keep(this.#all.filter(account => account.accountId !== accountId))
  }

  #keep(accounts: Account[]): void {
    this.#file.write(accounts.map(account => (account.sealedToken ? { ...account, token: undefined } : account)))
    this.#all = accounts
  }

  /** The bots run all the same when that fails, and the next start tries again. */
  #sealEarlierTokens(): void {
    const isInTheClear = ({ token, sealedToken }: Account) => token && !sealedToken
    try {
      if (this.#all.some(isInTheClear)) this.#keep(this.#all.map(withSealedToken))
    } catch (error) {
      console.error(`The bots' tokens could not be sealed yet: ${(error as Error).message}`)
    }
  }
}
