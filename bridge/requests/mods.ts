/*
 * Shows the mods of the machine and of an agent, reads their source, imports new ones and switches
 * mods off. An import takes two steps: `chooseModFile` answers with a preview and its token, and
 * `confirmModImport` takes that token.
 */
import { z } from 'zod'
import { request } from '../request.ts'
import { agentId, bool, trimmed } from '../rules.ts'
import type { ModCommand } from './commands.ts'

export interface ModsOffState {
  active: boolean
  reason: 'environment' | 'setting' | null
  /** The environment variable that switched mods off. */
  variable: string | null
  needsRestart: boolean
}

export interface ModFile {
  name: string
  path: string
  bytes: number
  modifiedAt: number
  linkTarget: string | null
  tooLarge: boolean
}

export interface ModPackage {
  source: string
  version: string
  enabled: boolean
  entries: string[]
  root: string
}

export interface ModFolderView {
  scope: 'machine' | 'agent'
  directory: string
  /** What decided on this folder. */
  rule: string
  exists: boolean
  inspectable: boolean
  readOnly: boolean
  files: ModFile[]
  packages: ModPackage[]
  packagesProblem: string | null
  note: string | null
}

export interface ModDiagnostics {
  path: string
  generatedAt: number
  errors: number
  warnings: number
  entries: {
    modId: string
    modPath: string
    modScope: string
    phase: string
    severity: 'warning' | 'error'
    message: string
    capability: string | null
    hint: string | null
    at: number
  }[]
}

/**
 * `agent` is null when there is no agent folder to show, and `getModsOverview` itself accepts null
 * for the agent. The advertised commands come with their own agent id and time, apart from the
 * folder views.
 */
export interface ModsOverview {
  off: ModsOffState
  machine: ModFolderView
  agent: ModFolderView | null
  diagnostics: ModDiagnostics | null
  capabilities: { id: string; name: string; machine: boolean; agent: boolean }[]
  advertised: { commands: ModCommand[]; agentId: string; asOf: number } | null
  advertisedError: string | null
  executionComputer: string | null
}

export interface ModSourceView {
  scope: 'machine' | 'agent'
  name: string
  path: string
  bytes: number
  source: string
  truncated: boolean
}

/**
 * Confirming sends back only `token`, not the name or target, so the token alone must identify the
 * import.
 */
export interface ModImportPreview {
  token: string
  name: string
  bytes: number
  source: string
  from: string
  target: string
}

/**
 * A bare file name, never a path: `tool.ts` passes, while `sub/tool.ts`, `..`, `.tool.js` and
 * `notes.md` fail. Both slash directions are refused, whatever the platform. The extension test is
 * case-sensitive, so `tool.TS` fails as well.
 */
const fileName = trimmed(1, 200)
  .refine(name => !/[\\/]/.test(name), 'A mod file name cannot contain a path.')
  .refine(name => name !== '.' && name !== '..', 'Not a file name.')
  .refine(name => !name.startsWith('.'), 'Hidden files are not mods.')
  .refine(name => /\.(?:js|mjs|ts|tsx)$/.test(name), 'Mods are .js, .mjs, .ts or .tsx files.')

/**
 * `agentId` may be null but must be present; leaving the key out fails.
 */
const modFile = z.strictObject({ scope: z.enum(['machine', 'agent']), agentId: agentId.nullable(), name: fileName })
const token = z.string().min(1).max(200)

export const modRequests = {
  getModsOverview: request<ModsOverview>().with(agentId.nullable()),
  readModSource: request<ModSourceView>().with(modFile),
  /** Null when the person chose no file. */
  chooseModFile: request<ModImportPreview | null>().with(),
  confirmModImport: request<{ name: string; path: string }>().with(token),
  setModsOff: request<ModsOffState>().with(bool),
}
