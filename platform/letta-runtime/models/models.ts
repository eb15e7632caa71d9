// The models that can be chosen: what the connected providers or the account list, and last the built-in one.
import type { StateFile } from '../server/state-file.ts'
import type { AccountModels } from './account-models.ts'
import { builtInModel } from './built-in.ts'
import { type Connections, find, type SavedConnection } from './connections.ts'
import type { Model } from './model.ts'
import { type Endpoint, headersFor, openAiModel, takesEffort } from './openai-compatible.ts'
import { planModel } from './plan.ts'
import type { Stage } from './script.ts'

export interface ModelEntry {
  id: string
  handle: string
  label: string
  isDefault: boolean
  updateArgs?: { reasoning_effort?: string; context_window?: number }
}

const LIST_TIMEOUT_MS = 5_000
const LIST_KEPT_MS = 10 * 60 * 1_000
const DEFAULT_WINDOW = 128_000
const EFFORTS = ['minimal', 'low', 'medium', 'high']

interface Listed {
  name: string
  window: number
  reasoning: boolean
}

export class Models {
  private readonly connections: Connections
  private readonly account: AccountModels | null
  private readonly builtIn: Model
  /** How much each model takes, by its handle; kept, so that a provider needn't be asked before each turn. */
  private readonly windows: StateFile<Record<string, number>>
  private readonly lists = new Map<string, { at: number; models: Promise<Listed[]> }>()

  constructor(parts: {
    connections: Connections
    account: AccountModels | null
    windows: StateFile<Record<string, number>>
    stage: Stage
  }) {
    this.connections = parts.connections
    this.account = parts.account
    this.windows = parts.windows
    this.builtIn = builtInModel(parts.stage)
  }

  /** Before `find`: connections may have changed elsewhere. */
  async refresh(force = false): Promise<void> {
    if (this.account) await this.account.refresh(force)
    else await this.connections.refresh()
  }

  async list(force: boolean): Promise<{ entries: ModelEntry[]; available_handles?: string[] }> {
    await this.refresh(force)
    const lists = await Promise.all(
      (this.account ? [] : this.connections.all).map(async connection =>
        entriesOf(connection.name, await this.modelsOf(connection, force)),
      ),
    )
    const { handle, contextWindow } = this.builtIn
    const builtIn = {
      id: handle,
      handle,
      label: 'Built-in companion',
      isDefault: true,
      updateArgs: { context_window: contextWindow },
    }
    const entries = [...(this.account?.entries() ?? []), ...lists.flat(), builtIn]
    return this.connections.settling ? { entries, available_handles: [] } : { entries }
  }

  /** By handle, or by the id of an entry. */
  find(wanted: string): Model | undefined {
    const handle = wanted.split('#')[0]!
    if (handle === this.builtIn.handle) return this.builtIn
    if (this.account) return this.account.find(handle, this.builtIn)
    const connection = this.connections.all.find(({ name }) => handle.startsWith(`${name}/`))
    if (!connection) return undefined
    const name = handle.slice(connection.name.length + 1)
    if (connection.authType === 'oauth') return planModel(this.builtIn, connection.name)
    return openAiModel(endpointOf(connection), name, this.windows.read()[handle] ?? DEFAULT_WINDOW)
  }

  /** For a companion that was made without naming one. */
  get default(): Model {
    const [first] = this.account?.entries() ?? []
    return (first && this.find(first.handle)) ?? this.builtIn
  }

  /** The effort that an entry's id stands for. */
  effortOf = (wanted: string): string | undefined => wanted.split('#')[1]

  private modelsOf(connection: SavedConnection, force: boolean): Promise<Listed[]> {
    if (connection.authType === 'oauth') {
      const { name, contextWindow } = planModel(this.builtIn, connection.name)
      return Promise.resolve([{ name, window: contextWindow, reasoning: true }])
    }
    const key = JSON.stringify(connection)
    const known = this.lists.get(key)
    if (known && !force && Date.now() - known.at < LIST_KEPT_MS) return known.models
    const models = ask(endpointOf(connection)).then(
      listed => {
        const windows = listed.map(({ name, window }) => [`${connection.name}/${name}`, window] as const)
        if (windows.length > 0) this.windows.change(known => Object.assign(known, Object.fromEntries(windows)))
        return listed
      },
      async () => {
        // A provider that doesn't answer is asked again at the next listing; until then its models stay.
        this.lists.delete(key)
        return (await known?.models) ?? []
      },
    )
    this.lists.set(key, { at: Date.now(), models })
    return models
  }
}

const endpointOf = ({ providerId, name, apiKey, baseUrl }: SavedConnection): Endpoint => ({
  providerId,
  providerName: name,
  apiKey,
  baseUrl: baseUrl ?? find(providerId).baseUrl ?? '',
})

async function ask(endpoint: Endpoint): Promise<Listed[]> {
  const response = await fetch(`${endpoint.baseUrl}/models`, {
    headers: headersFor(endpoint),
    signal: AbortSignal.timeout(LIST_TIMEOUT_MS),
  })
  if (!response.ok) throw new Error(`Status ${response.status}`)
  const { data } = (await response.json()) as { data?: Record<string, unknown>[] }
  return (data ?? []).flatMap(model => {
    if (typeof model.id !== 'string' || !canChat(model.id)) return []
    const window = [model.context_length, model.context_window, model.max_context_length].find(size => Number(size) > 0)
    return [
      {
        name: model.id,
        window: Number(window ?? DEFAULT_WINDOW),
        reasoning: takesEffort(model.id),
      },
    ]
  })
}

/** Providers list everything they have in one list. */
const canChat = (name: string) =>
  !/embed|whisper|tts|dall-e|moderation|transcribe|image|audio|realtime|sora/i.test(name)

function entriesOf(provider: string, models: Listed[]): ModelEntry[] {
  return models.flatMap(({ name, window, reasoning }): ModelEntry[] => {
    const handle = `${provider}/${name}`
    const entry = { handle, label: name, updateArgs: { context_window: window } }
    if (!reasoning) return [{ ...entry, id: handle, isDefault: true }]
    return EFFORTS.map(effort => ({
      ...entry,
      id: `${handle}#${effort}`,
      isDefault: effort === 'medium',
      updateArgs: { ...entry.updateArgs, reasoning_effort: effort },
    }))
  })
}
