import { messageOf } from '../../../ground/message-of.ts'
import type { ConnectionActions } from '../actions.ts'
import type { StoreTools } from '../store-tools.ts'

export function connectionActions({ bridge, get, set, sameEpoch }: StoreTools): ConnectionActions {
  /** The change itself has succeeded by then, whatever becomes of the models. */
  const modelsAgain = () =>
    get()
      .reloadModels()
      .catch(() => {})

  return {
    async saveSettings(update) {
      const settings = await bridge.updateSettings(update)
      get().handleEvent({ type: 'settings.updated', settings })
    },
    reconnect() {
      bridge.reconnect().catch(() => {})
    },
    async loadProviders() {
      try {
        set({ providers: await bridge.listProviders() })
      } catch (error) {
        set({ notice: messageOf(error) })
      }
    },
    async connectProvider(input) {
      set({ providers: await bridge.connectProvider(input) })
      await modelsAgain()
    },
    async disconnectProvider(input) {
      set({ providers: await bridge.disconnectProvider(input) })
      await modelsAgain()
    },
    async reloadModels() {
      const current = sameEpoch()
      const models = await bridge.listModels(true)
      if (!current()) return
      set({ models })
      const { connection } = get()
      if (connection?.status === 'ready' && connection.providers) void get().loadProviders()
    },
  }
}
