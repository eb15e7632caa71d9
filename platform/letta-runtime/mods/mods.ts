// Mods: trusted local code that adds tools and commands and reacts to calls and replies. They lie in the machine's mods
// folder and in the "mods" folder of an agent's memory, and are loaded at the start and on "reload". One looks like this:
//
//   export default mod => {
//     mod.command({ id: 'roll', description: 'Rolls dice', args: '[sides]', run: ({ args }) => `You rolled ${…}.` })
//     mod.tool({ name: 'roll_dice', description: '…', parameters: { type: 'object' }, run: input => '4' })
//     mod.permission(({ tool, input }) => (tool === 'Bash' ? 'ask' : undefined))      // "allow", "deny" or "ask"
//     mod.on('tool.end', event => {})       // "tool.start", "tool.end", "turn.start", "turn.end"
//     mod.provider({ name: 'shed', baseUrl: 'http://shed.local:8080/v1', apiKey: '…' })
//   }
//
// A command gives its output, or {prompt} to have the companion answer it. A provider is a server with the OpenAI chat
// interface; one in a companion's memory does nothing, and where an account names the models, none does.
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { registerHooks } from 'node:module'
import { isAbsolute, join, relative } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { isRecord, textOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { CATALOGUE } from '../models/connections/catalogue.ts'
import type { SavedConnection } from '../models/connections/connections.ts'
import { writeWhole } from '../system/state-file.ts'
import { isInside, realPath } from '../tools/places.ts'
import type { Input, Tool, ToolResult } from '../tools/tool.ts'
import { type AnsweredCode, type Code, codeIn, markOf } from './code-from-elsewhere.ts'

export interface ModCommand {
  id: string
  description?: string
  args?: string
  run(call: { args: string; agentId: string; conversationId: string }): unknown
}

type EventName = 'tool.start' | 'tool.end' | 'turn.start' | 'turn.end'
type Verdict = 'allow' | 'deny' | 'ask' | undefined
type PermissionRule = (call: { tool: string; input: Input }) => Verdict | Promise<Verdict>

interface Loaded {
  commands: ModCommand[]
  tools: Tool[]
  permissions: PermissionRule[]
  listeners: { name: EventName; listener: (event: object) => unknown }[]
  providers: SavedConnection[]
  /** The mods in the companion's memory that aren't loaded, since the person hasn't been asked about them yet. */
  unasked?: Code
  /** The mods in the memory aren't loaded, since the companion doesn't work yet. */
  areResting?: true
}

interface Diagnostic {
  mod: { id: string; path: string; scope: 'machine' | 'agent' }
  phase: 'load' | 'register'
  severity: 'error' | 'warning'
  message: string
  capability?: { kind: string; id: string }
  hint?: string
  timestamp: number
}

const isOn = (value: string | undefined) => ['1', 'true', 'yes', 'on'].includes((value ?? '').trim().toLowerCase())

export const modsDisabled = (env: NodeJS.ProcessEnv) =>
  isOn(env.LETTA_DISABLE_MODS) || isOn(env.LETTA_DISABLE_EXTENSIONS)

export function modsFolder(stateFolder: string, env: NodeJS.ProcessEnv): string {
  const named = env.LETTA_MODS_DIR?.trim() || env.LETTA_EXTENSIONS_DIR?.trim()
  if (named) return named
  const older = join(stateFolder, 'extensions')
  return !existsSync(join(stateFolder, 'mods')) && existsSync(older) ? older : join(stateFolder, 'mods')
}

/** What the person has allowed of the code in memories that others write into, too, by the memory's folder. */
const allowedCode = new Map<string, Code['marks']>()

/** They may write there at any time, and a mod may bring in a file long after it has begun. */
function refuseUnseen(path: string): void {
  for (const [memory, marks] of allowedCode) {
    if (!isInside(realPath(memory), path)) continue
    const name = relative(realPath(join(memory, 'mods')), path)
    if (marks.get(name) !== markOf(readFileSync(path)))
      throw new Error('Mods can bring in only files of their folder, as they were allowed.')
  }
}

registerHooks({
  load(url, context, next) {
    if (!url.startsWith('file:')) return next(url, context)
    const path = fileURLToPath(url)
    refuseUnseen(path)
    // Node takes the types out of .ts files, but not out of .tsx.
    if (!path.endsWith('.tsx')) return next(url, context)
    return { format: 'module-typescript', source: readFileSync(path), shortCircuit: true }
  },
})

const empty = (): Loaded => ({ commands: [], tools: [], permissions: [], listeners: [], providers: [] })
/** A mod may have left it out, or given anything. */
const isNamed = (name: unknown, form: RegExp) => typeof name === 'string' && form.test(name)
const COMMAND_ID = /^[a-z0-9][a-z0-9-]{0,63}$/
/** A provider refuses the whole request when a single tool in it has another kind of name. */
const TOOL_NAME = /^[a-zA-Z0-9_-]{1,64}$/
/** Of the providers that the person may connect. */
const TAKEN = CATALOGUE.flatMap(({ id, provider_name = id }) => [id, provider_name])
const PATIENCE_MS = 10_000

/** A mod may wait for something that never comes, and everybody would wait with it. */
async function inTime<Result>(work: Result | Promise<Result>): Promise<Result> {
  const late = Promise.withResolvers<never>()
  const timer = setTimeout(() => late.reject(new Error('It took longer than ten seconds.')), PATIENCE_MS)
  return Promise.race([work, late.promise]).finally(() => clearTimeout(timer))
}

export class Mods {
  private readonly folder: string
  private readonly disabled: boolean
  private readonly memoryFolder: (agentId: string) => string
  private readonly answers: AnsweredCode | undefined
  private readonly isResting: (agentId: string) => Promise<boolean>
  private readonly woken = new Set<string>()
  private machine = empty()
  private readonly agents = new Map<string, Promise<Loaded>>()
  private generation = 0

  /** `answers` where others write into the memories, too. `isResting` knows companions that don't work yet. */
  constructor(
    folder: string,
    disabled: boolean,
    memoryFolder: (agentId: string) => string,
    answers?: AnsweredCode,
    isResting = async (_agentId: string) => false,
  ) {
    this.folder = folder
    this.disabled = disabled
    this.memoryFolder = memoryFolder
    this.answers = answers
    this.isResting = isResting
  }

  /** Reads the machine's mods anew; those of an agent when it is next asked for. */
  async load(): Promise<{ mods: number; problems: number }> {
    const generation = ++this.generation
    this.agents.clear()
    if (this.disabled || !existsSync(this.folder)) {
      this.machine = empty()
      return { mods: 0, problems: 0 }
    }
    const machine = empty()
    const diagnostics: Diagnostic[] = []
    const paths = [...modFiles(this.folder), ...packagedMods(this.folder)]
    for (const path of paths) await this.loadOne(path, 'machine', machine, diagnostics)
    // The former ones count until now: no call slips past one that forbids it.
    if (generation === this.generation) this.machine = machine
    this.writeReport(diagnostics)
    return { mods: paths.length, problems: diagnostics.length }
  }

  private writeReport(diagnostics: Diagnostic[]): void {
    const count = (severity: string) => diagnostics.filter(entry => entry.severity === severity).length
    const report = { errorCount: count('error'), warningCount: count('warning'), diagnostics }
    const text = JSON.stringify({ generatedAt: Date.now(), report }, null, 2)
    try {
      writeWhole(join(this.folder, 'diagnostics', 'latest.json'), text)
    } catch {} // A folder that can't be written to still has mods that work.
  }

  private async loadOne(
    path: string,
    scope: 'machine' | 'agent',
    loaded: Loaded,
    diagnostics: Diagnostic[],
  ): Promise<void> {
    const id = path
      .split(/[\\/]/)
      .at(-1)!
      .replace(/\.\w+$/, '')
    const report = (fields: Omit<Diagnostic, 'mod' | 'timestamp'>) =>
      diagnostics.push({ mod: { id, path, scope }, timestamp: Date.now(), ...fields })
    try {
      const module = await inTime(import(/* @vite-ignore */ `${pathToFileURL(path).href}?load=${this.generation}`))
      if (typeof module.default !== 'function') {
        report({
          phase: 'load',
          severity: 'error',
          message: 'It has no default function.',
          hint: 'Begin with "export default mod => {".',
        })
        return
      }
      const mod = {
        command: (command: ModCommand) => {
          const capability = { kind: 'command', id: String(command.id ?? '') }
          if (!isNamed(command.id, COMMAND_ID)) {
            report({
              phase: 'register',
              severity: 'error',
              message: 'The id of a command has lower-case letters, digits and hyphens.',
              capability,
            })
          } else if (loaded.commands.some(({ id }) => id === command.id)) {
            report({
              phase: 'register',
              severity: 'warning',
              message: 'Another mod has a command of this name.',
              capability,
            })
          } else loaded.commands.push(command)
        },
        tool: (tool: Pick<Tool, 'name' | 'run'> & Partial<Tool>) => {
          const capability = { kind: 'tool', id: String(tool.name ?? '') }
          if (!isNamed(tool.name, TOOL_NAME)) {
            return report({
              phase: 'register',
              severity: 'error',
              message: 'The name of a tool has at most 64 letters, digits, underscores and hyphens.',
              capability,
            })
          }
          if (loaded.tools.some(({ name }) => name === tool.name)) {
            return report({
              phase: 'register',
              severity: 'warning',
              message: 'Another mod has a tool of this name.',
              capability,
            })
          }
          // One that doesn't say what it does may do anything.
          loaded.tools.push({
            changesFiles: tool.kind ? undefined : true,
            ...tool,
            description: textOf(tool.description),
            parameters: isRecord(tool.parameters) ? tool.parameters : { type: 'object' },
            kind: tool.kind ?? 'run',
            run: plainRun(tool),
          })
        },
        provider: ({ name, baseUrl, apiKey }: Pick<SavedConnection, 'name' | 'baseUrl' | 'apiKey'>) => {
          if (scope === 'agent') return
          const isTaken = [...TAKEN, ...loaded.providers.map(({ name }) => name)].includes(name)
          if (isTaken || !isNamed(name, COMMAND_ID) || !isNamed(baseUrl, /^https?:\/\/\S+$/i)) {
            report({
              phase: 'register',
              severity: 'error',
              message:
                'A provider has a name that no other has, of lower-case letters, digits and hyphens, and a baseUrl that begins with http:// or https://.',
              capability: { kind: 'provider', id: String(name ?? '') },
            })
          } else {
            const address = { baseUrl: baseUrl!.replace(/\/+$/, ''), ...(apiKey && { apiKey }) }
            loaded.providers.push({ providerId: 'openai-compatible', name, authType: 'api', ...address })
          }
        },
        permission: (rule: PermissionRule) => loaded.permissions.push(rule),
        on: (name: EventName, listener: (event: object) => unknown) => loaded.listeners.push({ name, listener }),
      }
      await inTime(module.default(mod))
    } catch (error) {
      report({ phase: 'load', severity: 'error', message: messageOf(error) })
    }
  }

  private forAgent(agentId: string): Promise<Loaded> {
    const known = this.agents.get(agentId)
    if (known) return known
    const loading = (async () => {
      const loaded = empty()
      const folder = join(this.memoryFolder(agentId), 'mods')
      const files = this.disabled ? [] : modFiles(folder)
      if (this.answers && files.length > 0) {
        const code = codeIn(folder)
        const answer = this.answers.read()[agentId]
        if (answer?.mark !== code.mark) return { ...loaded, unasked: code }
        if (!answer.isAllowed) return loaded
        allowedCode.set(this.memoryFolder(agentId), code.marks)
      }
      if (files.length > 0 && !this.woken.has(agentId) && (await this.isResting(agentId).catch(() => true)))
        return { ...loaded, areResting: true as const }
      for (const path of files) await this.loadOne(path, 'agent', loaded, [])
      return loaded
    })()
    this.agents.set(agentId, loading)
    return loading
  }

  /** Before work with tools: its mods may have some, or forbid others. */
  async wake(agentId: string): Promise<void> {
    const { areResting } = await this.forAgent(agentId)
    this.woken.add(agentId)
    if (areResting) this.agents.delete(agentId)
  }

  /** What the person is to be asked about before it runs. */
  unasked = async (agentId: string) => (await this.forAgent(agentId)).unasked

  /** The answer holds until the code changes. */
  answered(agentId: string, { mark }: Code, isAllowed: boolean): void {
    this.answers?.change(answers => {
      answers[agentId] = { mark, isAllowed }
    })
    this.agents.delete(agentId)
  }

  /** Whoever has them loaded anew may think otherwise of what they refused. */
  forgetRefusal(agentId: string): void {
    if (this.answers?.read()[agentId]?.isAllowed !== false) return
    this.answers.change(answers => {
      delete answers[agentId]
    })
  }

  get providers(): SavedConnection[] {
    return this.machine.providers
  }

  private async all(agentId: string): Promise<Omit<Loaded, 'providers'>> {
    const own = await this.forAgent(agentId)
    const join = <T>(one: T[], other: T[]) => [...one, ...other]
    return {
      commands: join(this.machine.commands, own.commands),
      tools: join(this.machine.tools, own.tools),
      permissions: join(this.machine.permissions, own.permissions),
      listeners: join(this.machine.listeners, own.listeners),
    }
  }

  tools = async (agentId: string) => (await this.all(agentId)).tools
  commands = async (agentId: string) => (await this.all(agentId)).commands

  /** The strictest of the mods counts. */
  async permission(agentId: string, tool: string, input: Input): Promise<Verdict> {
    const verdicts: Verdict[] = []
    for (const rule of (await this.all(agentId)).permissions) {
      try {
        verdicts.push(await inTime(rule({ tool, input })))
      } catch {
        verdicts.push('ask')
      }
    }
    return (['deny', 'ask', 'allow'] as const).find(verdict => verdicts.includes(verdict))
  }

  /** A mod's failure is no failure of the turn, and nobody waits for it. */
  async tell(agentId: string, name: EventName, event: object): Promise<void> {
    for (const heard of (await this.all(agentId)).listeners) {
      if (heard.name === name) (async () => heard.listener({ agentId, ...event }))().catch(() => {})
    }
  }
}

const plainRun =
  (tool: Pick<Tool, 'run'>): Tool['run'] =>
  async (input, context) => {
    const output = (await tool.run(input, context)) as unknown
    if (output && typeof output === 'object' && Array.isArray((output as ToolResult).content))
      return output as ToolResult
    return inWords(output) ?? 'Done.'
  }

/** What a mod's tool or command gives back, if anything. */
export const inWords = (output: unknown): string | undefined =>
  typeof output === 'string' ? output : JSON.stringify(output ?? undefined)

function modFiles(folder: string): string[] {
  try {
    const names = readdirSync(folder).filter(name => !name.startsWith('.') && /\.(?:js|mjs|ts|tsx)$/.test(name))
    return names.sort().map(name => join(folder, name))
  } catch {
    return []
  }
}

interface Package {
  source: string
  version: string
  enabled: boolean
  root: string
  entries: string[]
}

/** Packages that the registry lists as enabled; a root that leads out of the folder is none. */
function packagedMods(folder: string): string[] {
  try {
    const { packages } = JSON.parse(readFileSync(join(folder, 'packages.json'), 'utf8')) as { packages: Package[] }
    const safe = (path: string) => path !== '' && !isAbsolute(path) && !path.split(/[\\/]/).includes('..')
    return packages
      .filter(entry => entry.enabled === true && typeof entry.root === 'string' && safe(entry.root))
      .flatMap(({ root, entries }) => (entries ?? []).filter(safe).map(entry => join(folder, root, entry)))
  } catch {
    return []
  }
}
