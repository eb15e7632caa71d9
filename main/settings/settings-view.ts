/*
 * Builds the record the window gets from the stored settings and fills the gaps with defaults.
 * Backend, addresses and the signs of a secret come from the connection config, which the store
 * works out first; the companion and the connection revision are then looked up in the stored
 * settings under that config's backend. Nothing is written here, so a default that is shown is not
 * thereby stored.
 */
import { homedir } from 'node:os'
import type { SettingsView } from '../../bridge/records/settings.ts'
import type { ConnectionConfig } from './connection-settings.ts'
import { revisionOf } from './revisions.ts'
import type { StoredSettings } from './stored-settings.ts'

interface Surroundings {
  /**
   * Tells whether the build or the environment has a GIF key; the person's own choice is the
   * separate `gifs`.
   */
  gifsAvailable: boolean
  /** The person asked to start without the welcome guide and the tour. */
  skipWelcome: boolean
}

/** What the window may know: every preference with its default, and of secrets only whether they are there. */
export function settingsView(stored: StoredSettings, config: ConnectionConfig, around: Surroundings): SettingsView {
  // Whoever chose a backend before the welcome guide existed doesn't need it.
  const knowsTheWay = Boolean(stored.backend) || around.skipWelcome
  // `??` fills in for null and undefined only, so a stored false or empty text stands. With no
  // skip asked for, `{ backend: 'local' }` gives `welcomed` true and `{}` gives false, while a
  // stored `welcomed: false` beats both. Fields compared with `=== true` are off for any other
  // value.
  return {
    backend: config.backend,
    executionComputer: stored.executionComputer ?? null,
    serverUrl: config.serverUrl,
    apiBaseUrl: config.apiBaseUrl,
    hasApiKey: config.apiKey !== '',
    hasLettaSignIn: config.lettaSignedIn,
    hasServerToken: config.serverToken !== '',
    connectionRevision: revisionOf(stored, config.backend),
    permissionMode: stored.permissionMode ?? 'standard',
    agentId: stored.agentIds?.[config.backend] ?? null,
    recentCwds: stored.recentCwds ?? [],
    defaultCwd: homedir(),
    theme: stored.theme ?? 'system',
    textSize: stored.textSize ?? 'medium',
    showReasoning: stored.showReasoning ?? true,
    closeToTray: stored.closeToTray ?? true,
    reachableComputer: stored.reachableComputer ?? false,
    computerName: stored.computerName ?? '',
    favouriteAgents: stored.favouriteAgents ?? [],
    showUsage: stored.showUsage ?? true,
    showCompactions: stored.showCompactions ?? true,
    notifications: stored.notifications ?? true,
    startAtLogin: stored.startAtLogin ?? false,
    useRealLettaHome: stored.useRealLettaHome ?? false,
    channelsUsed: stored.channelsUsed === true,
    gifsAvailable: around.gifsAvailable,
    gifs: stored.gifs ?? true,
    gifFilter: stored.gifFilter ?? 'medium',
    weather: stored.weather ?? true,
    homeTown: stored.homeTown ?? '',
    obsidianVault: stored.obsidianVault ?? '',
    imageEngine: stored.imageEngine ?? 'off',
    welcomed: stored.welcomed ?? knowsTheWay,
    toured: stored.toured ?? knowsTheWay,
    runtimeDebugLog: stored.runtimeDebugLog === true,
    modsOff: stored.modsOff === true,
  }
}
