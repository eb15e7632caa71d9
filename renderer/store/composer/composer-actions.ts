import type { ComposerActions } from '../actions.ts'
import type { AppState } from '../state.ts'
import type { StoreTools } from '../store-tools.ts'
import { composerKey, composerSnapshot } from './composer.ts'

export function composerActions({ bridge, get, set }: StoreTools): ComposerActions {
  const put = (field: 'drafts' | 'modelOverrides' | 'cwdOverrides', value: string, key = composerKey(get())) =>
    set((state): Partial<AppState> => ({ [field]: { ...state[field], [key]: value } }))

  return {
    setDraft: text => put('drafts', text),
    setModel: value => put('modelOverrides', value),
    setCwd: path => put('cwdOverrides', path),
    async pickCwd() {
      const key = composerKey(get())
      const path = await bridge.selectDirectory()
      if (path) put('cwdOverrides', path, key)
    },
    captureComposer: () => composerSnapshot(get()),
  }
}
