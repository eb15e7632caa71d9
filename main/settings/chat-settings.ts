/*
 * Remembers the folders of chats, the last local model and the companions that wait for a model,
 * all in the settings file. Lists and maps are cut to a limit when they are stored. The waiting
 * companions of all connections share one list, told apart by what scoped puts before the id.
 */
import { withEntry, withMember } from './keyed-map.ts'
import type { SettingsFile } from './settings-file.ts'

const MAX_RECENT_CWDS = 8
const MAX_CHAT_FOLDERS = 500
const MAX_AWAITING = 200

/** What is remembered of chats and of the models on this computer. `scoped` names an id within the current connection. */
export const chatSettings = (file: SettingsFile, scoped: (id: string) => string) => ({
  getPermissionMode: () => file.load().permissionMode ?? 'standard',

  getConversationCwd: (conversationId: string) => file.load().conversationCwds?.[conversationId] ?? null,

  /** Gives whether that is news. */
  rememberCwd(conversationId: string, cwd: string): boolean {
    const { conversationCwds } = file.load()
    const recentCwds = file.load().recentCwds ?? []
    // The folder must also be at the front. With recents /b, /a and the chat already in /a, the
    // call goes on and stores /a, /b.
    if (conversationCwds?.[conversationId] === cwd && recentCwds[0] === cwd) return false
    // An entry keeps its place when its folder changes, so the cut below takes the chats recorded
    // first.
    const folders = Object.entries(withEntry(conversationCwds, conversationId, cwd))
    file.change({
      recentCwds: [cwd, ...recentCwds.filter(other => other !== cwd)].slice(0, MAX_RECENT_CWDS),
      conversationCwds: Object.fromEntries(folders.slice(-MAX_CHAT_FOLDERS)),
    })
    return true
  },

  forgetConversation(conversationId: string): void {
    const { conversationCwds } = file.load()
    if (conversationCwds?.[conversationId] === undefined) return
    file.change({ conversationCwds: withEntry(conversationCwds, conversationId, null) })
  },

  lastLocalModel: () => file.load().lastLocalModel ?? null,

  noteLocalModel(model: string): void {
    if (model && model !== file.load().lastLocalModel) file.change({ lastLocalModel: model })
  },

  hadLocalModel: () => file.load().hadLocalModel === true,

  noteFirstLocalModel: () => file.change({ hadLocalModel: true }),

  /** The companions of the current connection that still wait for a model. */
  agentsAwaitingModel(): string[] {
    // This needs scoped to put the id last and unchanged.
    const prefix = scoped('')
    const entries = file.load().awaitingModel ?? []
    return entries.filter(entry => entry.startsWith(prefix)).map(entry => entry.slice(prefix.length))
  },

  setAwaitingModel(agentId: string, awaiting: boolean): void {
    const awaitingModel = file.load().awaitingModel ?? []
    const entry = scoped(agentId)
    if (awaitingModel.includes(entry) === awaiting) return
    // The limit counts the entries of all connections together.
    file.change({ awaitingModel: withMember(awaitingModel, entry, awaiting).slice(-MAX_AWAITING) })
  },
})
