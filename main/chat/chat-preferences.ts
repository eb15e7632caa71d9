// How the person has organised the chats of each companion: what is pinned, starred or has an icon.
// It belongs to the application, so it's kept in a file here, for each connection apart.
import { mkdirSync, readFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { z } from 'zod'
import { validChatIcon } from '../../bridge/chat/chat-icon.ts'
import type {
  ChatPreference,
  ChatPreferencePatch,
  ChatPreferencesView,
} from '../../bridge/requests/chat-preferences.ts'
import { isMissing } from '../../ground/error-code.ts'
import { writeFileAtomically } from '../../ground/files/atomic-file.ts'
import type { Settings } from '../settings/settings-store.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { sha256 } from '../system/sha256.ts'

const UNREADABLE = 'Chat organisation data is unreadable or from an unsupported version. Nothing was changed.'
const CONNECTION_CHANGED = 'The connection changed. Reopen this chat before changing its organisation.'

const preference = z.strictObject({
  pinned: z.boolean(),
  starred: z.boolean(),
  icon: z.string().refine(validChatIcon).nullable(),
  pinnedAt: z.number().min(0).nullable(),
})
/** Chat id to its preference, agent id to those, connection to those. */
const scopes = z.record(z.string(), z.record(z.string(), z.record(z.string(), preference)))
const storedFile = z.strictObject({ version: z.literal(1), revision: z.int().min(0), scopes })

type StoredFile = z.output<typeof storedFile>
type Items = Record<string, ChatPreference>

const NOTHING_SET: ChatPreference = { pinned: false, starred: false, icon: null, pinnedAt: null }

export class ChatPreferences {
  readonly #path: string
  readonly #settings: Settings
  readonly #clock: Clock

  constructor(path: string, settings: Settings, clock: Clock = systemClock) {
    this.#path = path
    this.#settings = settings
    this.#clock = clock
  }

  /** `expectedRevision` is the connection's revision that the window last saw. */
  getChatPreferences(agentId: string, expectedRevision: string): ChatPreferencesView {
    checkIds(agentId)
    if (expectedRevision !== this.#connectionRevision()) throw new Error(CONNECTION_CHANGED)
    return this.#view(this.#read(), agentId)
  }

  /** `expectedScope` is that of the view in which the person made the change. */
  setChatPreference(
    agentId: string,
    chatId: string,
    expectedScope: string,
    change: ChatPreferencePatch,
  ): ChatPreferencesView {
    checkIds(agentId, chatId)
    const scope = this.#scope()
    if (expectedScope !== scope) throw new Error(CONNECTION_CHANGED)
    if (typeof change.icon === 'string' && !validChatIcon(change.icon)) {
      throw new Error('Choose one emoji or symbol for this chat.')
    }
    const file = this.#read()
    const items = itemsOf(file, scope, agentId)
    const after = changed(ownValue(items, chatId) ?? NOTHING_SET, change, this.#clock.now())
    if (after.pinned || after.starred || after.icon !== null) items[chatId] = after
    else delete items[chatId]

    const revision = file.revision + 1
    if (revision > Number.MAX_SAFE_INTEGER) {
      throw new Error('Chat organisation revision is out of range. Nothing was changed.')
    }
    const agents = { ...file.scopes[scope], [agentId]: items }
    const next: StoredFile = { version: 1, revision, scopes: { ...file.scopes, [scope]: agents } }
    mkdirSync(dirname(this.#path), { recursive: true })
    writeFileAtomically(this.#path, JSON.stringify(next))
    return this.#view(next, agentId)
  }

  #view(file: StoredFile, agentId: string): ChatPreferencesView {
    const scope = this.#scope()
    return { scope, revision: file.revision, items: itemsOf(file, scope, agentId) }
  }

  #connectionRevision(): string {
    return this.#settings.getSettings().connectionRevision || 'initial'
  }

  /** Names the connection, without showing its address in the file. */
  #scope(): string {
    const { backend, apiBaseUrl, serverUrl } = this.#settings.getSettings()
    const place = { cloud: apiBaseUrl, remote: serverUrl, local: 'local' }[backend]
    const name = JSON.stringify([this.#connectionRevision(), backend, place])
    return sha256(name)
  }

  #read(): StoredFile {
    let text: string
    try {
      text = readFileSync(this.#path, 'utf8')
    } catch (cause) {
      if (isMissing(cause)) return { version: 1, revision: 0, scopes: {} }
      throw new Error('Chat organisation could not be read. Nothing was changed.', { cause })
    }
    try {
      return storedFile.parse(JSON.parse(text, refuseProto))
    } catch (cause) {
      throw new Error(UNREADABLE, { cause })
    }
  }
}

function changed(before: ChatPreference, change: ChatPreferencePatch, now: number): ChatPreference {
  const { pinned = before.pinned, starred = before.starred, icon = before.icon } = change
  const pinnedAt = (before.pinned && before.pinnedAt) || now
  return { pinned, starred, icon, pinnedAt: pinned ? pinnedAt : null }
}

/** A companion is the same one after a new sign-in, so it brings along what it had last. */
function itemsOf(file: StoredFile, scope: string, agentId: string): Items {
  const before = () => Object.values(file.scopes).findLast(agents => Object.hasOwn(agents, agentId))?.[agentId]
  return { ...(ownValue(file.scopes[scope], agentId) ?? before()) }
}

/** An id may have the name of something that every object has. */
const ownValue = <Value>(record: Record<string, Value> | undefined, id: string) =>
  record && Object.hasOwn(record, id) ? record[id] : undefined

function checkIds(...ids: string[]): void {
  const isUsable = (id: string) => id !== '' && id.length <= 200 && id !== '__proto__'
  if (!ids.every(isUsable)) throw new Error('Unsupported chat identifier. Nothing was changed.')
}

function refuseProto(key: string, value: unknown): unknown {
  if (key === '__proto__') throw new Error('An unusable key.')
  return value
}
