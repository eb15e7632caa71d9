import type { AppState } from './state.ts'

/** Whether it is known that no model can be reached yet. Ruror Oviva has models of its own, which no provider brings. */
export const needsProvider = ({ providers, models, connection }: AppState): boolean =>
  (providers?.every(({ connections }) => connections.length === 0) ?? false) &&
  !(connection?.backend === 'cloud' && models.length > 0)
