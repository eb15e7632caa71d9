// Which tool calls a permission mode allows by itself, and what a person has allowed for good.
import { dirname, resolve } from 'node:path'
import type { PermissionMode } from '../protocol/frames.ts'
import type { StateFile } from '../system/state-file.ts'
import { mayBeRun, pathFrom, placeOf } from '../tools/places.ts'
import type { Input, Tool, ToolContext, ToolKind } from '../tools/tool.ts'

/**
 * Each mode keeps what the one before it allows and adds to it. `run` stands in the last alone, so
 * `standard` asks about a shell command even in its own folder.
 */
const ALLOWED: Record<PermissionMode, ToolKind[]> = {
  strict: [],
  standard: ['look', 'memory'],
  acceptEdits: ['look', 'memory', 'edit'],
  unrestricted: ['look', 'memory', 'edit', 'run', 'client'],
}

/**
 * Own keys alone count, so an inherited name such as `toString` is no mode.
 */
export const isMode = (mode: unknown): mode is PermissionMode =>
  typeof mode === 'string' && Object.hasOwn(ALLOWED, mode)

/** What was allowed for good: agent id to the keys of tool calls. */
export type Granted = Record<string, string[]>

export interface Suggestion {
  id: string
  text: string
}

export class Permissions {
  private readonly file: StateFile<Granted>

  constructor(file: StateFile<Granted>) {
    this.file = file
  }

  /** Null: the call may run. Otherwise the permission has to be asked for, with these things to allow for good. */
  suggestionsFor(tool: Tool, input: Input, mode: PermissionMode, context: ToolContext): Suggestion[] | null {
    const path = tool.path && pathFrom(context.cwd, tool.path(input))
    const place = path === undefined ? 'own' : placeOf(path, context)
    // This comes before mode and grants are looked at, so neither `unrestricted` nor an earlier
    // grant lets such a call run unasked.
    if (place === 'state') return []
    if (context.forGuest && mode !== 'unrestricted' && plantsCode(tool, input, path, context)) return []
    const mayGo = place === 'own' || mode === 'unrestricted'
    if (mayGo && ALLOWED[mode].includes(tool.kind)) return null
    if (mode === 'strict' || context.forGuest) return []
    // `elsewhere` can only come from `placeOf`, so `path` is defined here. For `/etc/hosts` the
    // folder is `/etc`.
    const { key, text } = grantOf(tool, input, place === 'elsewhere' ? dirname(path!) : null)
    return this.file.read()[context.agentId]?.includes(key) ? null : [{ id: key, text }]
  }

  grant(agentId: string, keys: string[]): void {
    if (keys.length === 0) return
    this.file.change(granted => {
      // The set keeps a key that is granted twice from being stored twice.
      granted[agentId] = [...new Set([...(granted[agentId] ?? []), ...keys])]
    })
  }
}

function plantsCode({ kind }: Tool, input: Input, path: string | undefined, context: ToolContext): boolean {
  // A memory tool's path is relative to the memory folder, not to the working folder.
  if (kind === 'memory') return mayBeRun(resolve(context.memory.folder, String(input.path)), context)
  return kind === 'edit' && path !== undefined && mayBeRun(path, context)
}

function grantOf(tool: Tool, input: Input, folder: string | null): { key: string; text: string } {
  // The key covers files directly in that folder: after `Read in /etc`, reading `/etc/ssh/config`
  // is still asked about, as its key is `Read in /etc/ssh`.
  if (folder) return { key: `${tool.name} in ${folder}`, text: `Always allow ${tool.name} in ${folder}` }
  const own = tool.permissionKey?.(input)
  return own ? { ...own, key: `${tool.name}: ${own.key}` } : { key: tool.name, text: `Always allow ${tool.name}` }
}
