export const BACKENDS = ['local', 'cloud', 'remote'] as const
export type Backend = (typeof BACKENDS)[number]

export const PERMISSION_MODES = ['standard', 'acceptEdits', 'unrestricted', 'strict'] as const
export type PermissionMode = (typeof PERMISSION_MODES)[number]

export type Theme = 'system' | 'light' | 'dark'
export type TextSize = 'small' | 'medium' | 'large'
export type GifFilter = 'high' | 'medium' | 'low' | 'off'
export type ImageEngine = 'off' | 'codex' | 'grok'

/** A computer chosen for the turns of a Ruror Oviva connection. */
export interface ExecutionComputer {
  deviceId: string
  name: string
}

/** Every preference with its default and a summary of the connection; never a secret. */
export interface SettingsView {
  backend: Backend
  executionComputer: ExecutionComputer | null
  serverUrl: string
  apiBaseUrl: string
  hasApiKey: boolean
  hasLettaSignIn: boolean
  hasServerToken: boolean
  /** Changes whenever the identity behind the current backend does. */
  connectionRevision: string
  permissionMode: PermissionMode
  /** The companion selected on the current backend. */
  agentId: string | null
  recentCwds: string[]
  defaultCwd: string
  theme: Theme
  textSize: TextSize
  showReasoning: boolean
  closeToTray: boolean
  reachableComputer: boolean
  computerName: string
  favouriteAgents: string[]
  showUsage: boolean
  showCompactions: boolean
  notifications: boolean
  startAtLogin: boolean
  useRealLettaHome: boolean
  channelsUsed: boolean
  gifsAvailable: boolean
  gifs: boolean
  gifFilter: GifFilter
  weather: boolean
  homeTown: string
  obsidianVault: string
  imageEngine: ImageEngine
  welcomed: boolean
  toured: boolean
  runtimeDebugLog: boolean
  modsOff: boolean
}
