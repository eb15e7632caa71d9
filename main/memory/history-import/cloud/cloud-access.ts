// The repositories of the person's Letta account, as far as an import needs them.
import { createRestClient, type Repositories } from '#letta-client'
import type { Settings } from '../../../settings/settings-store.ts'
import type { LettaSignIn } from '../../../settings/sign-in/letta-sign-in.ts'
import { type Clock, pause } from '../../../system/clock.ts'
import { fetchUntil } from '../../../system/fetch-until.ts'
import { withoutSecrets } from '../../../system/without-secrets.ts'
import { cloudErrorInfo, readWithRetry } from '../../cloud-failures.ts'

const PAGE = 100
const MOST_PAGES = 50

/** Ends an import in the application's own words; no retry can help. */
export class ImportStopped extends Error {}

export interface Account {
  settings: Settings
  lettaSignIn: Pick<LettaSignIn, 'cloudToken' | 'cloudAuth'>
  clock: Clock
}

/** Null unless the application works with Ruror Oviva and has a token for it. `signal` ends every call and pause. */
export async function historyCloudAccess(account: Account, signal: AbortSignal): Promise<HistoryCloudAccess | null> {
  const config = account.settings.getConnectionConfig()
  if (config.backend !== 'cloud') return null
  const access = new HistoryCloudAccess(account, signal)
  return (await account.lettaSignIn.cloudToken(config)) ? access : null
}

export class HistoryCloudAccess {
  readonly #account: Account
  readonly #signal: AbortSignal
  /** Changes when another account may stand behind the settings. */
  readonly #revision: string

  constructor(account: Account, signal: AbortSignal) {
    this.#account = account
    this.#signal = signal
    this.#revision = account.settings.getSettings().connectionRevision
  }

  async findRepository(name: string): Promise<string | null> {
    for (let page = 0; page < MOST_PAGES; page++) {
      const { repositories, hasNextPage } = await this.#retried(all => all.list({ limit: PAGE, offset: page * PAGE }))
      const found = repositories.find(repository => repository.name === name)
      if (found || !hasNextPage) return found?.id ?? null
    }
    return null
  }

  async createRepository(name: string): Promise<string> {
    return (await this.#once(all => all.create(name))).id
  }

  async listPaths(id: string): Promise<Set<string>> {
    const entries = await this.#retried(all => all.listFiles(id, { depth: 10 }))
    return new Set(entries.filter(({ type }) => type === 'file').map(({ path }) => path))
  }

  readFile(id: string, path: string): Promise<string | null> {
    return this.#retried(all => all.readFile(id, path)).catch(nullWhenMissing)
  }

  createFile(id: string, path: string, content: string): Promise<void> {
    return this.#once(all => all.createFile(id, path, content))
  }

  updateFile(id: string, path: string, content: string): Promise<void> {
    return this.#once(all => all.replaceFile(id, path, content))
  }

  /** A file that has gone already counts as deleted. */
  async deleteFile(id: string, path: string): Promise<void> {
    await this.#retried(all => all.deleteFile(id, path)).catch(nullWhenMissing)
  }

  async isAttached(agentId: string, id: string): Promise<boolean> {
    return (await this.#retried(all => all.listOfAgent(agentId))).some(attached => attached.id === id)
  }

  attach(agentId: string, id: string): Promise<void> {
    return this.#once(all => all.attach(agentId, id, 'read'))
  }

  pause(ms: number): Promise<void> {
    return pause(this.#account.clock, ms, this.#signal)
  }

  #retried<Result>(call: (repositories: Repositories) => Promise<Result>): Promise<Result> {
    return readWithRetry(() => this.#once(call), { clock: this.#account.clock, signal: this.#signal })
  }

  /** With the token of this moment, since a large upload outlasts one. The client repeats nothing by itself. */
  async #once<Result>(call: (repositories: Repositories) => Promise<Result>): Promise<Result> {
    this.#checkAccount()
    const { baseUrl, token } = await this.#account.lettaSignIn.cloudAuth()
    this.#checkAccount()
    const stoppable = fetchUntil(this.#signal)
    try {
      return await call(createRestClient({ apiKey: token, baseUrl, maxRetries: 0, fetch: stoppable }).repositories)
    } catch (error) {
      this.#signal.throwIfAborted()
      // A refusal may repeat what was sent.
      if (error instanceof Error) error.message = withoutSecrets(error.message, [token])
      throw error
    }
  }

  #checkAccount(): void {
    this.#signal.throwIfAborted()
    if (this.#account.settings.getSettings().connectionRevision === this.#revision) return
    throw new ImportStopped('Tallowmere no longer uses the Letta account with which it began.')
  }
}

function nullWhenMissing(error: unknown): null {
  if (cloudErrorInfo(error).kind === 'missing') return null
  throw error
}
