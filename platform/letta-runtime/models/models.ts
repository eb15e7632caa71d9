// The models that can be chosen: what the connected providers or the account list, and last the built-in one.
import type { AccountModels } from './account-models.ts'
import { providerModel } from './asking/provider-model.ts'
import { builtInModel } from './built-in/built-in.ts'
import type { Stage } from './built-in/script.ts'
import type { Connections, SavedConnection } from './connections/connections.ts'
import { asksForKey, endpointOf } from './connections/endpoint.ts'
import type { FactsFile } from './listing/model-facts.ts'
import { ModelList, type Source } from './listing/model-list.ts'
import { type Model, titleOf } from './model.ts'
import { planCredential } from './plan/plan-credential.ts'
import { PRACTICE, practiceModel } from './plan/practice-plan.ts'

/**
 * One choice in the list of models. A model with several efforts has one entry for each, which
 * share the `handle` and differ in `id`, such as `openai/gpt-5#low` and `openai/gpt-5#high`.
 */
export interface ModelEntry {
  id: string
  handle: string
  label: string
  isDefault: boolean
  updateArgs?: { reasoning_effort?: string; context_window?: number }
}

/**
 * The keys are the kinds of server that `refuseEmpty` looks up here. It leaves out `llama-cpp`
 * before that, so a new kind needs a sentence of its own.
 */
const WHERE_MODELS_COME_FROM = {
  ollama: 'Ollama has no model yet. Pull one first, for example with “ollama pull qwen3:4b”, then connect it.',
  lmstudio: 'LM Studio has no model yet. Download one there first, then connect it.',
}

const WHERE_TO_LOOK = 'Check the address: it mostly ends with the port, or with “/v1”.'

const WRONG_KEY = 'refused that key, so it wasn’t saved. Check that it was copied whole, then try again.'

const PRACTICE_EFFORTS = ['minimal', 'low', 'medium', 'high']

/**
 * Joins the sources of models into one list and finds a model by its handle. With an account the
 * sources are the account's alone; without one they are the saved connections and then those of
 * mods. The built-in model stands apart from both, so there is something to choose even when no
 * source lists anything.
 */
export class Models {
  private readonly connections: Connections
  private readonly account: AccountModels | null
  private readonly builtIn: Model
  private readonly facts: FactsFile
  /**
   * A function rather than a list, as it is asked anew whenever the sources are gathered.
   */
  private readonly ofMods: () => SavedConnection[]
  /** By the connection's name, with what it was made from. */
  private readonly lists = new Map<string, { from: string; list: ModelList }>()

  constructor(parts: {
    connections: Connections
    account: AccountModels | null
    facts: FactsFile
    stage: Stage
    ofMods(): SavedConnection[]
  }) {
    this.connections = parts.connections
    this.account = parts.account
    this.facts = parts.facts
    this.ofMods = parts.ofMods
    this.builtIn = builtInModel(parts.stage)
  }

  /** Before `find`: connections may have changed elsewhere. */
  async refresh(force = false): Promise<void> {
    // With an account the saved connections aren't read again here.
    if (this.account) await this.account.refresh(force)
    else await this.connections.refresh()
  }

  async list(force: boolean): Promise<{ entries: ModelEntry[]; available_handles?: string[] }> {
    await this.refresh(force)
    const sources = this.sources()
    // The lists are looked at side by side, so a slow server doesn't hold up the start of the
    // others. A practice plan has `null` for a list and is passed over.
    if (!this.account) await Promise.all(sources.map(({ list }) => list?.look(force)))
    const { handle, contextWindow } = this.builtIn
    const entries = [
      ...sources.flatMap(source => this.entriesOf(source)),
      ...entriesFor(handle, 'Built-in companion', contextWindow, []),
    ]
    // While connections settle, the entries are given but none counts as available. Otherwise the
    // field is left out, which isn't the same as an empty list.
    return this.connections.settling ? { entries, available_handles: [] } : { entries }
  }

  /**
   * Refuses a model server that takes no such key or has no list of models, since nobody could choose one; and one on this
   * computer that runs without a model. One that doesn't answer may be started later.
   */
  async refuseEmpty(connection: SavedConnection): Promise<void> {
    const endpoint = endpointOf(connection)
    // A list of its own, not kept in `lists`, so a connection that is refused here leaves no entry
    // behind.
    const list = new ModelList(endpoint, this.facts)
    const { server } = list
    await list.look(true)
    if (list.isLocked) throw new Error(connection.apiKey ? `${endpoint.title} ${WRONG_KEY}` : asksForKey(endpoint))
    if (list.isElsewhere)
      throw new Error(`${endpoint.title} has no list of models at ${endpoint.address}. ${WHERE_TO_LOOK}`)
    // Without a listing the comparison is with `undefined` and nothing is thrown, which lets a
    // server pass that hasn't answered. Only a listing that came and is empty is refused.
    if (server && server !== 'llama-cpp' && list.known.listing?.models.length === 0)
      throw new Error(WHERE_MODELS_COME_FROM[server])
  }

  /** After the person has connected it, also once more. */
  forgetLessons(providerId: string): void {
    for (const saved of this.connections.all) {
      // `listOf` makes the list if there is none yet. Practice plans have no list and so no
      // lessons.
      if (saved.providerId === providerId && !saved.isPractice) this.listOf(saved).known.forgetLessons()
    }
  }

  /** By handle, or by the id of an entry. */
  find(wanted: string): Model | undefined {
    // Cuts off the effort: `openai/gpt-5#high` becomes `openai/gpt-5`.
    const handle = wanted.split('#')[0]!
    if (handle === this.builtIn.handle) return this.builtIn
    if (this.account && !this.account.has(handle)) return undefined
    // The slash is part of the comparison, or a connection named `lm` would also catch
    // `lmstudio/small`.
    const source = this.sources().find(({ name }) => handle.startsWith(`${name}/`))
    if (!source) return undefined
    const { name, list } = source
    // Only the connection's name and one slash are cut off, so a model name with slashes of its
    // own stays whole: `local/org/small` gives `org/small`.
    return list ? providerModel(list, handle.slice(name.length + 1)) : practiceModel(this.builtIn, name)
  }

  /** For a companion that was made without naming one. */
  get default(): Model {
    // Without an account there is no first entry, so the built-in model is taken even if providers
    // are connected.
    const [first] = this.account?.sources.flatMap(source => this.entriesOf(source)) ?? []
    return (first && this.find(first.handle)) ?? this.builtIn
  }

  /** The effort that an entry's id stands for. */
  effortOf = (wanted: string): string | undefined => wanted.split('#')[1]

  private sources(): Source[] {
    if (this.account) return this.account.sources
    const connected = [...this.connections.all, ...this.ofMods()]
    return connected.map(saved => ({ name: saved.name, list: saved.isPractice ? null : this.listOf(saved) }))
  }

  private listOf(connection: SavedConnection): ModelList {
    const { name, apiKey, baseUrl, credential } = connection
    // The list is kept as long as key and address stay the same. When either changes, a new list
    // replaces it under the same name.
    const from = JSON.stringify([apiKey, baseUrl])
    const made = this.lists.get(name)
    if (made?.from === from) return made.list
    const endpoint = endpointOf(connection)
    // The credential isn't part of `from`. The key is fetched through `planCredential` each time
    // it is asked for, so a renewed token needs no new list.
    if (credential) endpoint.key = async refused => (await planCredential(this.connections, refused)).access
    const list = new ModelList(endpoint, this.facts)
    this.lists.set(name, { from, list })
    return list
  }

  private entriesOf({ name: provider, list }: Source): ModelEntry[] {
    if (!list) return entriesFor(`${provider}/${PRACTICE}`, PRACTICE, this.builtIn.contextWindow, PRACTICE_EFFORTS)
    const { known } = list
    return (known.listing?.models ?? []).flatMap(({ name, label, efforts }) => {
      // Once a model is known to refuse the effort, it gets a single entry without one.
      const isRefused = known.lessons(name).without?.includes('reasoning_effort')
      // What was learned goes before what the server lists. If neither says anything, the model
      // counts as taking tools.
      const takesTools = (known.lessons(name).tools ?? known.listed(name).tools) !== false
      const shown = `${label || titleOf(name)}${takesTools ? '' : ' (no tools)'}`
      return entriesFor(`${provider}/${name}`, shown, known.window(name), isRefused ? [] : efforts)
    })
  }
}

/**
 * With the efforts `low` and `high` this gives two entries, and `high` is the default, as it comes
 * before `low` in the order of preference. With `minimal` alone, none of the preferred ones fits
 * and the first is taken.
 */
function entriesFor(handle: string, label: string, context_window: number, efforts: string[]): ModelEntry[] {
  if (efforts.length === 0) return [{ id: handle, handle, label, isDefault: true, updateArgs: { context_window } }]
  // The one that a model is asked with when none was chosen.
  const usual = ['medium', 'high', 'xhigh', 'low'].find(effort => efforts.includes(effort)) ?? efforts[0]
  return efforts.map(effort => ({
    id: `${handle}#${effort}`,
    handle,
    label,
    isDefault: effort === usual,
    updateArgs: { context_window, reasoning_effort: effort },
  }))
}
