// A line that begins with a slash is a command. Here is which there are, and how a line is read as one.
import type { Bridge } from '../../../bridge/bridge.ts'
import type { CommandResult, ModCommand } from '../../../bridge/requests/commands.ts'
import { REMEMBER_THIS } from '../../../ground/marks/remember-this.ts'

export type RuntimeCommand = Parameters<Bridge['runCommand']>[1]

export interface SlashCommand {
  name: string
  description: string
  /** What may follow the name. */
  argument?: string
  needsArgument?: true
  /** The runtime's command that it runs. */
  runtime?: RuntimeCommand
  /** It comes from a mod. */
  mod?: true
}

const SLASH_COMMANDS: SlashCommand[] = [
  {
    name: 'remember',
    description: 'Ask the agent to save something to memory',
    argument: 'what to remember',
    needsArgument: true,
  },
  { name: 'dream', description: 'Reflect on this conversation and update memory', runtime: 'dream' },
  { name: 'compact', description: 'Summarise older messages now to free up context', runtime: 'compact' },
  {
    name: 'recompile',
    description:
      "Refresh this conversation's system prompt from saved core memory; evicts the prompt cache and may increase cost",
    runtime: 'recompile',
  },
  {
    name: 'doctor',
    description: 'The agent checks its memory for problems and tidies it up',
    argument: 'optional symptom',
    runtime: 'doctor',
  },
  { name: 'init', description: 'The agent sets up its memory by getting to know you', runtime: 'init' },
  { name: 'new', description: 'Start a new chat' },
  { name: 'reload', description: 'Reload mods and skills', runtime: 'reload' },
]

const isBuiltIn = (name: string) => SLASH_COMMANDS.some(command => command.name === name)

/** The built-in commands and those of the chat's mods, which never replace one. */
export const withModCommands = (mods: ModCommand[]): SlashCommand[] => [
  ...SLASH_COMMANDS,
  ...mods
    .filter(({ id }) => !isBuiltIn(id))
    .map(
      ({ id, description, argument }): SlashCommand => ({
        name: id,
        description: description || 'A command from a mod',
        ...(argument && { argument }),
        mod: true,
      }),
    ),
]

export interface SlashLine {
  name: string
  args: string
}

export function readSlash(text: string): SlashLine | undefined {
  const line = /^\/([a-z0-9][a-z0-9-]*)(?:\s+([\s\S]*))?$/i.exec(text.trim())
  return line?.[1] ? { name: line[1].toLowerCase(), args: line[2] ?? '' } : undefined
}

export const findCommand = (name: string, commands: SlashCommand[]) =>
  commands.find(command => command.name === (name === 'reflect' ? 'dream' : name))

/** What to offer for a draft; nothing once more than a command's name stands there. */
export function suggestCommands(draft: string, commands: SlashCommand[]): SlashCommand[] {
  const begun = /^\/([a-z0-9-]*)$/i.exec(draft)?.[1]
  return begun === undefined ? [] : commands.filter(({ name }) => name.startsWith(begun.toLowerCase()))
}

export const rememberMessage = (what: string) => `${REMEMBER_THIS} ${what}`

export const unknownCommandNotice = (name: string, modsLoaded: boolean) =>
  `There's no /${name} command, so nothing was sent. ${
    modsLoaded
      ? 'Check the spelling, or look in Settings → Mods for what this companion has loaded.'
      : "If it comes from a mod, Tallowmere couldn't ask the runtime what's loaded just now."
  }`

/** Whether what is queued must wait, since the command may still be at work. */
export const mayStillRun = ({ uncertain, startedTurn, turnFinished }: CommandResult) =>
  uncertain || (startedTurn && !turnFinished)

const SHOWN_OUTPUT = 600

/** What the person is told of a result. */
export function resultNotice(name: string, result: CommandResult, isMod: boolean): string | undefined {
  const { output, success, uncertain, startedTurn } = result
  const held = "Anything you've queued is being held."
  if (isMod && startedTurn && !uncertain) {
    return mayStillRun(result)
      ? `/${name} started a reply that is taking a long time. Tallowmere has stopped following it — reopen the chat to see where it got to. ${held}`
      : `/${name} asked your companion, and the reply has finished.`
  }
  if (mayStillRun(result)) return `${output || `/${name} may still be running.`} ${held}`
  // That has ended by now, and the reply stands in the chat.
  if (output === `Running /${name}...`) return undefined
  if (output) return output.length > SHOWN_OUTPUT ? `${output.slice(0, SHOWN_OUTPUT)}…` : output
  if (!success) return `/${name} didn't succeed, and said nothing about why.`
}
