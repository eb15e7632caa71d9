import { withEntry } from './keyed-map.ts'
import type { SettingsFile } from './settings-file.ts'

/** What the last check of each provider's key found, kept for each connection. */
export function providerSettings(file: SettingsFile, scoped: (id: string) => string) {
  const providerCheck = (providerId: string) => file.load().providerChecks?.[scoped(providerId)] ?? null
  return {
    providerCheck,
    setProviderCheck(providerId: string, check: string | null): void {
      if (check === providerCheck(providerId)) return
      file.change({ providerChecks: withEntry(file.load().providerChecks, scoped(providerId), check) })
    },
  }
}
