// The connectors of this computer. Every change reads the list and writes it in one step, with no wait between.
import type { Connector } from '../../../bridge/requests/connectors.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import type { Settings } from '../../settings/settings-store.ts'
import { connectorKey, showsInTools } from '../tools/tool-names.ts'
import { targetDigest } from './connector-target.ts'

export const CONNECTOR_GONE = 'That connector is gone.'

export class ConnectorList {
  readonly #settings: Settings
  /** By the names that companions call the tools by. */
  readonly toolTitles = new Map<string, string>()

  constructor(settings: Settings) {
    this.#settings = settings
  }

  all(): StoredConnector[] {
    return this.#settings.loadConnectors()
  }

  find(id: string | undefined): StoredConnector | undefined {
    return id === undefined ? undefined : this.#settings.loadConnector(id)
  }

  existing(id: string): StoredConnector {
    const stored = this.find(id)
    if (!stored) throw new Error(CONNECTOR_GONE)
    return stored
  }

  append(connectors: StoredConnector[]): void {
    this.#settings.saveConnectors([...this.all(), ...connectors])
  }

  /** Puts it at the end, in place of its former self. The fields `statedAnew` are meant even when they are empty. */
  put(connector: StoredConnector, statedAnew: ('env' | 'headers')[]): void {
    const others = this.all().filter(({ id }) => id !== connector.id)
    this.#settings.saveConnectors([...others, connector], new Map([[connector.id, statedAnew]]))
  }

  updateStored(id: string, change: (stored: StoredConnector) => StoredConnector): void {
    const all = this.all()
    if (all.some(one => one.id === id))
      this.#settings.saveConnectors(all.map(one => (one.id === id ? change(one) : one)))
  }

  /**
   * What the person has always allowed, the runtime knows by the name of the tool. So the first server whose tools have
   * the plain names keeps them, also when it has gone; for another one this gives what it points at.
   */
  insteadOfFormer(connector: StoredConnector): string | undefined {
    const { name } = connector
    const key = connectorKey(name)
    const target = targetDigest(connector)
    if (this.#settings.ownerOfToolNames(key, target) !== target) return target
    // Of two accounts at one server, "Gmail" and "Gmail личный" have the same key.
    const account = showsInTools(name) ? key : name
    return this.#settings.ownerOfToolNames(`${key} ${target}`, account) === account ? undefined : `${target} ${account}`
  }

  remove(id: string): void {
    this.#settings.saveConnectors(this.all().filter(one => one.id !== id))
  }
}

/** What the window may know: of variables, headers and the sign-in only that they are there. */
export const toConnector = (stored: StoredConnector): Connector => ({
  id: stored.id,
  name: stored.name,
  where: 'computer',
  kind: stored.kind,
  command: stored.command ?? '',
  args: stored.args ?? [],
  url: stored.url ?? '',
  envKeys: Object.keys(stored.env ?? {}),
  headerKeys: Object.keys(stored.headers ?? {}),
  agentIds: stored.agentIds,
  tools: [],
  preset: stored.preset ?? null,
  enabledTools: stored.enabledTools ?? null,
  defaultVoice: stored.defaultVoice ?? null,
  voiceModel: stored.voiceModel ?? null,
  signedIn: stored.oauth !== undefined,
})
