// What a person can type behind a slash, and how the runtime repeats it.
import type { commandRequests } from '../../bridge/requests/commands.ts'

export type BuiltInCommand = (typeof commandRequests.runCommand.arguments)[1]

/** A command as it goes to the runtime. */
export interface Command {
  id: string
  /** Without white space around them. */
  args: string
  /** Added by a mod; otherwise the runtime's own. */
  isMod: boolean
}

/** The runtime's own command that is no command there, but a request of its own. */
export const isRecompile = ({ id, isMod }: Command) => id === 'recompile' && !isMod

/** The companion works with its tools for all others, or may: what a mod's command does isn't known. */
export const needsNoTools = ({ id, isMod }: Command) => !isMod && ['compact', 'recompile', 'reload'].includes(id)

/** By this line the runtime tells which command has ended. */
export const commandInputLine = ({ id, args }: Command) => (args === '' ? `/${id}` : `/${id} ${args}`)

const DREAM_FOCUS = /^(?:--instructions?(?:=|\s)|-i\s|--\s)/

/** Refuses arguments that the command would misunderstand. */
export function checkArguments(id: BuiltInCommand, args: string): void {
  if (args === '') return
  if (id === 'dream' && !DREAM_FOCUS.test(args)) {
    throw new Error(
      '/dream takes no plain-text focus. Where local reflection supports it, use --instruction <focus>; Cloud-managed reflection accepts no arguments. Nothing was sent.',
    )
  }
  if (id === 'recompile') throw new Error('/recompile takes no arguments. Nothing was sent.')
}
