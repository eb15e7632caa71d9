// How the person has organised a companion's chats: pins, stars and icons.

import type { ChatPreference, ChatPreferencesView } from '../../../bridge/requests/chat-preferences.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { OrganisationActions } from '../actions.ts'
import type { StoreTools } from '../store-tools.ts'

/** Of a chat that has none of its own. */
export const DEFAULT_CHAT_PREFERENCE: ChatPreference = { pinned: false, starred: false, icon: null, pinnedAt: null }

/**
 * Keeps one companion's chat preferences in step with the bridge. Each view carries a scope and a
 * revision, and both methods go by them so that a slow answer can't replace a newer one. A change
 * needs a scope that was loaded before, so refreshChatPreferences must have succeeded first.
 */
export function organisationActions({ bridge, get, set, sameCompanion }: StoreTools): OrganisationActions {
  // Numbers the reads, so that only the one begun last may change the store, whether it succeeds
  // or fails.
  let latestRead = 0

  function hold({ items, scope, revision }: ChatPreferencesView) {
    set({
      chatPreferences: items,
      chatPreferencesScope: scope,
      chatPreferencesRevision: revision,
      chatPreferencesLoaded: true,
      chatPreferencesError: null,
    })
  }

  // Revisions are compared within one scope only; a view of another scope never counts as older.
  // With revision 5 held, 4 is dropped while 5 and 6 are taken.
  const isOlder = ({ scope, revision }: ChatPreferencesView) =>
    scope === get().chatPreferencesScope && revision < get().chatPreferencesRevision

  return {
    async refreshChatPreferences() {
      const { agentId, settings } = get()
      if (!agentId) return
      const read = ++latestRead
      const sameOne = sameCompanion()
      const current = () => sameOne() && read === latestRead
      try {
        const view = await bridge.getChatPreferences(agentId, settings?.connectionRevision ?? 'initial')
        if (!current()) return
        // An incomplete view is treated as a failed read. It clears the loaded flag in the catch
        // below, and changes are then refused until a later read succeeds.
        if (!view?.scope || !Number.isSafeInteger(view.revision) || !view.items) {
          throw new Error('Chat organisation is unavailable.')
        }
        if (!isOlder(view)) hold(view)
      } catch (error) {
        if (current()) set({ chatPreferencesLoaded: false, chatPreferencesError: messageOf(error) })
      }
    },

    async updateChatPreference(conversationId, patch) {
      const { agentId, chatPreferencesScope: scope, chatPreferencesLoaded, conversations } = get()
      const listed = conversations.some(chat => chat.id === conversationId && chat.agentId === agentId)
      if (!agentId || !scope || !chatPreferencesLoaded || !listed) {
        throw new Error('Reopen this chat before changing its organisation.')
      }
      const sameOne = sameCompanion()
      const current = () => sameOne() && get().chatPreferencesScope === scope
      try {
        const view = await bridge.setChatPreference(agentId, conversationId, scope, patch)
        // The answer counts only if the companion, the scope held and the scope of the view are
        // still those the request was made with.
        if (current() && view.scope === scope && !isOlder(view)) hold(view)
      } catch (error) {
        if (current()) set({ notice: `Chat organisation wasn't saved: ${messageOf(error)}` })
        // The caller gets the error as well, even when the notice is left out because the person
        // has moved on.
        throw error
      }
    },
  }
}
