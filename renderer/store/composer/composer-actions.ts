/*
 * Files what is typed and picked under the key of the composer in view, and takes the snapshot
 * that composerMatches later compares with the state.
 */
import type { ComposerActions } from '../actions.ts'
import type { AppState } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { composerKey, composerSnapshot, isNewChatKey } from './composer.ts'

export function composerActions({ bridge, get, set }: StoreTools): ComposerActions {
  const put = (field: 'modelOverrides' | 'cwdOverrides', value: string, key = composerKey(get())) =>
    set((state): Partial<AppState> => ({ [field]: { ...state[field], [key]: value } }))

  return {
    setDraft(text) {
      // A kept id lets a resent text count as the same message; otherwise a fresh one is drawn.
      const key = composerKey(get())
      // Until the chat is read, a draft from an earlier window may be a message that it has; what is changed now isn't.
      const keepsId = isNewChatKey(key) || get().chats[key]?.loaded
      set(({ drafts, draftIds }) => ({
        drafts: { ...drafts, [key]: text },
        ...((!draftIds[key] || !keepsId) && { draftIds: { ...draftIds, [key]: crypto.randomUUID() } }),
      }))
    },
    setModel: value => put('modelOverrides', value),
    setCwd: path => put('cwdOverrides', path),
    async pickCwd() {
      // Taken before the dialog opens, so that a change of chat meanwhile doesn't send the folder
      // to another composer.
      const key = composerKey(get())
      const path = await bridge.selectDirectory()
      if (path) put('cwdOverrides', path, key)
    },
    captureComposer: () => composerSnapshot(get()),
  }
}
