// A shell command in the chat's working folder. A Stop ends all that it started; what it leaves in the background when it is
// done goes on until the runtime ends.
import type { ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { spawnTied } from '../../../ground/programs/lifeline.ts'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { commandEnvironment, commandShell, keptOpen } from './command-shell.ts'
import type { HiddenSecrets } from './hidden-secrets.ts'
import { record, string, type Tool, text } from './tool.ts'

const MAX_OUTPUT = 30_000

/** Output may still be on its way when the shell has ended. What it left in the background keeps the output open. */
const LAST_OUTPUT_MS = 200

interface Started {
  child: ChildProcess
  untie(): void
  hasEnded: boolean
}

/** The commands that run, and those that left something in the background. */
const started = new Set<Started>()

export async function endCommands(): Promise<void> {
  await Promise.all(Array.from(started, ({ child }) => killTree(child)))
}

/** Somebody else may get the number of a group that has gone. */
function forgetEnded(): void {
  for (const one of started) {
    if (!one.hasEnded || isGroupAlive(one.child.pid)) continue
    started.delete(one)
    one.untie()
  }
}

const shell = commandShell(process.platform, process.env)

export const shellTool: Tool = {
  name: 'Bash',
  description: `${shell.description} It ends after 2 minutes unless timeout says otherwise.`,
  parameters: record(
    {
      command: string('The command'),
      description: string('What it does, in five to ten words'),
      timeout: { type: 'number', description: 'In milliseconds, at most 600000' },
    },
    ['command'],
  ),
  kind: 'run',
  besides: ['description', 'timeout'],
  permissionKey(input) {
    const command = String(input.command ?? '')
    return { key: command, text: `“${command.length > 80 ? `${command.slice(0, 80)}…` : command}”` }
  },
  async run(input, context) {
    const command = text(input, 'command')
    if (command === '') throw new Error('The command is empty.')
    const asked = Math.max(Number(input.timeout), 0) || 120_000
    // Nobody means less than a second.
    const limit = Math.min(asked < 1_000 ? asked * 1_000 : asked, 600_000)
    const isStrangers = context.onlyConversation !== undefined
    const secrets = isStrangers ? {} : await context.store.secretValues(context.agentId)
    context.signal.throwIfAborted()
    // Node would blame the shell.
    if (!existsSync(context.cwd)) throw new Error(`The working folder ${context.cwd} is missing.`)
    // A command outlives neither its turn nor a runtime that crashes: the work would be done beside the next try.
    const { child, untie } = spawnTied(command, [], {
      cwd: context.cwd,
      shell: shell.program,
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...commandEnvironment(process.env),
        ...keptOpen(process.env),
        ...secrets,
        MEMORY_DIR: context.memory.folder,
        AGENT_ID: context.agentId,
      },
    })
    const end = () => void killTree(child)
    const own = { child, untie, hasEnded: false }
    started.add(own)
    context.signal.addEventListener('abort', end)
    let timedOut = false
    const timer = setTimeout(() => {
      timedOut = true
      end()
    }, limit)
    try {
      let output = ''
      const take = (piece: string) => {
        output += piece
        if (output.length > 2 * MAX_OUTPUT) output = output.slice(0, MAX_OUTPUT / 2) + output.slice(-MAX_OUTPUT)
      }
      const shown = async () =>
        (output.length > MAX_OUTPUT ? withoutMiddle(output, await context.secrets()) : output).trimEnd()
      // The output so far may end in the middle of a secret.
      const cut = async () => (await context.secrets()).hide(await shown(), { end: true })
      context.soFar = cut
      child.stdout!.setEncoding('utf8').on('data', take)
      child.stderr!.setEncoding('utf8').on('data', take)
      const code = await new Promise<number | string>((resolve, reject) => {
        child.on('error', reject)
        child.on('close', (code, killedBy) => resolve(code ?? killedBy!))
        child.on('exit', (code, killedBy) => setTimeout(resolve, LAST_OUTPUT_MS, code ?? killedBy))
      })
      context.signal.throwIfAborted()
      const failure = typeof code === 'string' ? `Killed by ${code}.` : code === 0 ? '' : `Exit code ${code}.`
      const ending = timedOut ? `Stopped after ${limit / 1_000} s.` : failure
      const isCut = timedOut || typeof code === 'string'
      const all = [await (isCut ? cut() : shown()), ending].filter(part => part !== '').join('\n')
      return { content: [{ type: 'text', text: all || '(no output)' }], isError: ending !== '' }
    } finally {
      clearTimeout(timer)
      context.signal.removeEventListener('abort', end)
      own.hasEnded = true
      forgetEnded()
    }
  },
}

/** A secret may stand across the cut. */
function withoutMiddle(output: string, secrets: HiddenSecrets): string {
  const first = secrets.hide(output.slice(0, MAX_OUTPUT / 2), { end: true })
  const last = secrets.hide(output.slice(-MAX_OUTPUT / 2), { start: true })
  return `${first}\n(… the middle is left out …)\n${last}`
}

function isGroupAlive(pid: number | undefined): boolean {
  try {
    return pid !== undefined && process.platform !== 'win32' && process.kill(-pid, 0)
  } catch {
    return false
  }
}

/** The group alone wouldn't do: `timeout` makes one of its own, and what it runs would go on. */
const killTree = (child: ChildProcess) => endProcessTree(child, { politeMs: 0 }).catch(() => {})
