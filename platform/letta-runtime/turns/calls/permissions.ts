// Which tool calls a permission mode allows by itself, and what a person has allowed for good.
import { createHash } from 'node:crypto'
import { statSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import type { PermissionMode } from '../../protocol/frames.ts'
import type { StateFile } from '../../system/state-file.ts'
import { fileIn } from '../../tools/memory.ts'
import {
  isHead,
  isHiddenAtHome,
  isInside,
  isObeyed,
  isPackageAtHome,
  mayBeRun,
  pathFrom,
  personsHome,
  placeOf,
  realPath,
  shownPath,
} from '../../tools/places.ts'
import type { Input, Tool, ToolContext, ToolKind } from '../../tools/tool.ts'
import { mayPlant, runsCode } from './foreign-calls.ts'

const ALLOWED: Record<PermissionMode, ToolKind[]> = {
  strict: [],
  standard: ['look', 'memory'],
  acceptEdits: ['look', 'memory', 'edit'],
  unrestricted: ['look', 'memory', 'edit', 'run', 'client'],
}

/** No program runs it by itself, wherever it lies. */
const PAPER = /\.(?:md|txt|csv|tsv|html?|css|svg|rtf|tex|ics|vcf)$/i

export const isMode = (mode: unknown): mode is PermissionMode =>
  typeof mode === 'string' && Object.hasOwn(ALLOWED, mode)

/** What was allowed for good: agent id to the keys of tool calls. */
export type Granted = Record<string, string[]>

export interface Suggestion {
  /** Short, whatever the key: it goes to the clients and back. */
  id: string
  text: string
  /** What is remembered. */
  key: string
}

const hashOf = (text: string) => createHash('sha256').update(text).digest('hex')

const suggestion = (key: string, text: string): Suggestion => ({ id: hashOf(key), text, key })

export class Permissions {
  /** Told when a companion has been allowed something for good. */
  onGrant: (agentId: string) => void = () => {}

  private readonly file: StateFile<Granted>

  constructor(file: StateFile<Granted>) {
    this.file = file
  }

  /** Null: the call may run. Otherwise the permission has to be asked for, with these things to allow for good. */
  suggestionsFor(tool: Tool, input: Input, mode: PermissionMode, context: ToolContext): Suggestion[] | null {
    const path = tool.path && realPath(pathFrom(context.cwd, tool.path(input)))
    const place = path === undefined ? 'own' : placeOf(path, context)
    if (place === 'state') return []
    if (mode !== 'unrestricted' && plantsCode(tool, input, path, context)) return []
    const isOfSkill = () => context.skillFolders.some(folder => isInside(realPath(folder), path!))
    const mayGo = place === 'own' || mode === 'unrestricted' || (tool.kind === 'look' && isOfSkill())
    if (mayGo && ALLOWED[mode].includes(tool.kind)) return null
    if (mode === 'strict' || context.forGuest) return []
    if (place === 'elsewhere' && tool.kind === 'edit' && isHiddenAtHome(path!)) return []
    const granted = this.file.read()[context.agentId] ?? []
    if (path === undefined) {
      const { key: plainKey, text } = grantOf(tool, input, context)
      // Another's tool of the same name is another tool, on another computer.
      const key = tool.lentBy ? `${plainKey} of ${tool.lentBy}` : plainKey
      return granted.includes(key) ? null : [suggestion(key, text)]
    }
    // Where no folder was chosen, the home is the one to work in. What lies there can only be replaced once it has been
    // read, and that is asked about. Programs lie there too, and take up what is put beside them.
    const worksInHome = realPath(context.cwd) === realPath(personsHome())
    const isPlain = PAPER.test(path) && !mayBeRun(path, context)
    if (mode === 'acceptEdits' && tool.kind === 'edit' && worksInHome && isPlain) return null
    const reach = reachOf(path, place === 'own' ? context.cwd : null)
    // In the hidden places of the home lie keys: what is allowed for the folder around them isn't meant for them.
    if (isHiddenAtHome(path) && !isHiddenAtHome(reach.folder)) return []
    if (granted.some(key => covers(key, tool, path))) return null
    const text = `Always allow ${tool.name} in ${shownPath(reach.folder)}`
    return [suggestion(`${tool.name} ${reach.how} ${reach.folder}`, text)]
  }

  grant(agentId: string, chosen: Suggestion[]): void {
    if (chosen.length === 0) return
    this.file.change(granted => {
      granted[agentId] = [...new Set([...(granted[agentId] ?? []), ...chosen.map(({ key }) => key)])]
    })
    this.onGrant(agentId)
  }
}

function plantsCode(tool: Tool, input: Input, path: string | undefined, context: ToolContext): boolean {
  // The other files of a repository may be written by the same answer.
  const isPlanted = (path: string) =>
    isHead(path) || isObeyed(path, context) || (context.forGuest === true && mayBeRun(path, context))
  if (tool.kind === 'memory' && typeof input.path === 'string')
    return isPlanted(resolve(context.memory.folder, fileIn(input, context)))
  if (tool.kind === 'edit') return path !== undefined && (isPlanted(path) || isPackageAtHome(path))
  // A command is only ever allowed as it stands.
  if (tool.kind === 'look' || tool.permissionKey) return false
  return mayPlant(tool, input, context)
}

type How = 'in' | 'below'

/**
 * How far an "always" goes: a folder that was searched was searched to its depths, and a chat's own folder is the
 * companion's to work in. For a single file elsewhere, as in its memory, it is the folder that holds it, and none below.
 */
function reachOf(path: string, ownFolder: string | null): { how: How; folder: string } {
  const own = ownFolder && realPath(ownFolder)
  if (own && isInside(own, path) && isHiddenAtHome(own) === isHiddenAtHome(path)) return { how: 'below', folder: own }
  return isFolder(path) ? { how: 'below', folder: path } : { how: 'in', folder: dirname(path) }
}

function covers(key: string, { name }: Tool, path: string): boolean {
  if (key === `${name} in ${dirname(path)}`) return !isFolder(path)
  const below = `${name} below `
  if (!key.startsWith(below)) return false
  const folder = key.slice(below.length)
  return isInside(folder, path) && (isHiddenAtHome(folder) || !isHiddenAtHome(path))
}

const isFolder = (path: string) => statSync(path, { throwIfNoEntry: false })?.isDirectory() === true

function grantOf(tool: Tool, input: Input, { cwd }: ToolContext): { key: string; text: string } {
  const own = tool.permissionKey?.(input)
  if (!own && runsCode(tool, input)) {
    return {
      key: `${tool.name} with ${hashOf(JSON.stringify(input))}`,
      text: `Always allow this very call of ${tool.name}`,
    }
  }
  if (!own) return { key: tool.name, text: `Always allow ${tool.name}` }
  const folder = realPath(cwd)
  return { key: `${tool.name} in ${folder}: ${own.key}`, text: `Always allow ${own.text} in ${shownPath(folder)}` }
}
