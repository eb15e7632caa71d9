import { z } from 'zod'
import { BACKENDS, PERMISSION_MODES, type SettingsView } from '../records/settings.ts'
import { read, request } from '../request.ts'
import { bool, id, listOf, text, trimmed } from '../rules.ts'

/** What the window may change. Mods are switched by a request of their own. */
const settingsUpdate = z
  .strictObject({
    backend: z.enum(BACKENDS),
    executionComputer: z.strictObject({ deviceId: id, name: trimmed(1, 200) }).nullable(),
    serverUrl: text(2000),
    apiBaseUrl: text(2000),
    apiKey: text(1000).nullable(),
    serverToken: text(1000).nullable(),
    permissionMode: z.enum(PERMISSION_MODES),
    agentId: id.nullable(),
    theme: z.enum(['system', 'light', 'dark']),
    textSize: z.enum(['small', 'medium', 'large']),
    showReasoning: bool,
    closeToTray: bool,
    reachableComputer: bool,
    computerName: text(80),
    favouriteAgents: listOf(id, 500),
    showUsage: bool,
    showCompactions: bool,
    notifications: bool,
    startAtLogin: bool,
    welcomed: bool,
    toured: bool,
    runtimeDebugLog: bool,
    useRealLettaHome: bool,
    gifs: bool,
    gifFilter: z.enum(['high', 'medium', 'low', 'off']),
    weather: bool,
    homeTown: text(100),
    obsidianVault: text(4000),
    imageEngine: z.enum(['off', 'codex', 'grok']),
  })
  .partial()

export type SettingsUpdate = z.output<typeof settingsUpdate>

export const settingsRequests = {
  getSettings: read<SettingsView>().with(),
  updateSettings: request<SettingsView>().with(settingsUpdate),
  /** Moves the runtime between its own home and the person's; gives the path of the safety copy. */
  setUseRealLettaHome: request<{ backup: string | null }>().with(bool),
}
