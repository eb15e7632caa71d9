// Models of the person's account: its service asks their providers, so that the keys stay there.
import { type AccountAccess, callService } from '../store/account-service.ts'
import type { Vendor } from './connections/endpoint.ts'
import type { FactsFile } from './listing/model-facts.ts'
import { ModelList, type Source } from './listing/model-list.ts'
import { PRACTICE } from './plan/practice-plan.ts'

const KEPT_MS = 60_000

/** By the account's names for the kinds of providers. */
const VENDORS: Record<string, Vendor> = {
  openai: 'openai',
  anthropic: 'anthropic',
  openrouter: 'openrouter',
  google_ai: 'google',
  xai: 'xai',
  zai: 'zai',
  zai_coding: 'zai',
  minimax: 'minimax',
  moonshot: 'moonshotai',
}

interface Row {
  handle: string
  provider_name: string
  provider_type: string
}

/**
 * Keeps the account's models as one source per provider. What was last read stays in place until a
 * new reading has succeeded, and a failed one leaves the time untouched, so the next refresh asks
 * again.
 */
export class AccountModels {
  private readonly access: AccountAccess
  private readonly facts: FactsFile
  private handles = new Set<string>()
  /**
   * Makes the first refresh read in any case, as the time passed since then is infinite.
   */
  private readAt = -Infinity
  /** As last read. */
  sources: Source[] = []

  constructor(access: AccountAccess, facts: FactsFile) {
    this.access = access
    this.facts = facts
  }

  async refresh(force: boolean): Promise<void> {
    if (!force && Date.now() - this.readAt < KEPT_MS) return
    const rows = await callService<Row[]>(this.access, 'GET /v1/models/')
    const providers = Map.groupBy(rows, ({ provider_name }) => provider_name)
    this.sources = await Promise.all([...providers].map(([name, rows]) => this.sourceOf(name, rows)))
    this.handles = new Set(rows.map(({ handle }) => handle))
    this.readAt = Date.now()
  }

  /**
   * Takes the full handle with the provider's name in front; before the first reading it knows
   * none.
   */
  has = (handle: string) => this.handles.has(handle)

  private async sourceOf(name: string, rows: Row[]): Promise<Source> {
    // Cuts the provider's name and one separator: for "openai", seven characters go, and
    // "openai/some-model" becomes "some-model". Further slashes stay in the id.
    const models = rows.map(({ handle }) => ({ id: handle.slice(name.length + 1) }))
    // A group has at least one row, so this can't hold for an empty list, and the first row below
    // exists.
    if (models.every(({ id }) => id === PRACTICE)) return { name, list: null }
    const endpoint = {
      name,
      title: `The account’s provider ${name}`,
      vendor: VENDORS[rows[0]!.provider_type],
      address: `${this.access.baseUrl}/v1`,
      // Asks for the token at each use, so a renewed one is picked up without a new reading.
      key: async () => (await this.access.token()) ?? undefined,
      isAccount: true,
    }
    const list = new ModelList(endpoint, this.facts)
    await list.take(models)
    return { name, list }
  }
}
