import type { LettaProgram } from '../runtime/letta-program.ts'
import { userDataPath } from '../system/user-data.ts'
import { intentionsConnectionId } from './connection-id.ts'
import { Intentions } from './intentions.ts'
import { type Backend, runtimeHooks } from './runtime-hooks.ts'
import { markRowsOfChat } from './turn/senders.ts'
import { turnFollowups } from './turn/turn-hooks.ts'

interface Needs extends Backend {
  program: Pick<LettaProgram, 'resolveRuntimeHome'>
}

/** Lets a companion keep the loose ends of a private chat in mind, and ask how it went. */
export function createIntentions(needs: Needs, path = userDataPath('intentions', 'intentions.sqlite')) {
  const { road, program } = needs
  const { live } = road
  const intentions = new Intentions(path, live.clock, () => intentionsConnectionId(live.settings, program))
  road.followups = turnFollowups(intentions)
  live.markAutomaticRows = (chatId, rows) => markRowsOfChat(live, intentions, chatId, rows)
  return {
    intentions,
    startIntentionsRuntime: () => intentions.configureIntentions(runtimeHooks(intentions, needs)),
  }
}
