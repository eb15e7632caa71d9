import type { ProviderSummary } from '../../bridge/records/providers.ts'
import { BUILT_IN_PROVIDER } from '../../bridge/services/built-in-model.ts'
import type { AppState } from './state.ts'

const noneConnected = ({ providers, models, connection }: AppState, counts: (provider: ProviderSummary) => boolean) =>
  providers !== null &&
  !providers.some(provider => counts(provider) && provider.connections.length > 0) &&
  // Ruror Oviva has models of its own, which no provider brings.
  !(connection?.backend === 'cloud' && models.length > 0)

/** Whether it is known that the person has connected no model yet. The built-in one is only for a first taste. */
export const needsProvider = (state: AppState) => noneConnected(state, ({ id }) => id !== BUILT_IN_PROVIDER)

/** Whether it is known that nothing can answer, not even the built-in model. */
export const nothingAnswers = (state: AppState) => noneConnected(state, () => true)
