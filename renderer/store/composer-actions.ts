/*
 * Stores the typed text, the model and the working directory separately for each composer. The key
 * is worked out from the state at the moment of the change, so a value lands in the composer that
 * is open then.
 */
import type { ComposerActions } from './actions.ts'
import { composerKey, composerSnapshot } from './composer.ts'
import type { AppState } from './state.ts'
import type { StoreTools } from './store-tools.ts'

export function composerActions({ bridge, get, set }: StoreTools): ComposerActions {
  const put = (field: 'drafts' | 'modelOverrides' | 'cwdOverrides', value: string) =>
    set((state): Partial<AppState> => ({ [field]: { ...state[field], [composerKey(state)]: value } }))

  return {
    setDraft: text => put('drafts', text),
    setModel: value => put('modelOverrides', value),
    setCwd: path => put('cwdOverrides', path),
    async pickCwd() {
      const path = await bridge.selectDirectory()
      // Without a chosen path the directory set before stays.
      if (path) get().setCwd(path)
    },
    captureComposer: () => composerSnapshot(get()),
  }
}
