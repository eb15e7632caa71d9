import type { ProviderSummary } from '../../../bridge/records/providers.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { ConnectionActions } from '../actions.ts'
import type { StoreTools } from '../store-tools.ts'

export function connectionActions({ bridge, get, set, sameEpoch }: StoreTools): ConnectionActions {
  /** The change itself has succeeded by then, whatever becomes of the models. */
  const modelsAgain = () =>
    get()
      .reloadModels()
      .catch(() => {})

  /** How many lists were asked for, and which of them is shown. */
  let asked = 0
  let shown = 0

  /** What comes back for another connection isn't its list, nor what was asked for before a change had ended. */
  async function takeProviders(answer: Promise<ProviderSummary[]>, isChange = false) {
    const current = sameEpoch()
    let own = ++asked
    const providers = await answer
    if (isChange) own = ++asked
    if (!current() || own < shown) return
    shown = own
    set({ providers })
  }

  return {
    async saveSettings(update) {
      const settings = await bridge.updateSettings(update)
      get().handleEvent({ type: 'settings.updated', settings })
    },
    reconnect() {
      bridge.reconnect().catch(() => {})
    },
    readProviders: () => takeProviders(bridge.listProviders()),
    async loadProviders() {
      const current = sameEpoch()
      await get()
        .readProviders()
        .catch(error => current() && set({ notice: messageOf(error) }))
    },
    async connectProvider(input) {
      await takeProviders(bridge.connectProvider(input), true)
      await modelsAgain()
    },
    async disconnectProvider(input) {
      await takeProviders(bridge.disconnectProvider(input), true)
      await modelsAgain()
    },
    async reloadModels() {
      const current = sameEpoch()
      const models = await bridge.listModels(true)
      if (!current()) return
      set({ models })
      const { connection } = get()
      if (connection?.status === 'ready' && connection.providers) await get().readProviders()
    },
  }
}
