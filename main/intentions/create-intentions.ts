import type { ChatRow } from '../../bridge/records/chat.ts'
import type { Live } from '../live/live.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import { userDataPath } from '../system/user-data.ts'
import { intentionsConnectionId } from './connection-id.ts'
import { Intentions } from './intentions.ts'
import { type Backend, runtimeHooks } from './runtime-hooks.ts'
import { markRowsOfChat } from './turn/senders.ts'
import { turnFollowups } from './turn/turn-hooks.ts'

interface Needs {
  live: Live
  program: Pick<LettaProgram, 'resolveRuntimeHome'>
}

/** Lets a companion keep the loose ends of a private chat in mind, and ask how it went. */
export function createIntentions({ live, program }: Needs, path = userDataPath('intentions', 'intentions.sqlite')) {
  const intentions = new Intentions(path, live.clock, () => intentionsConnectionId(live.settings, program))
  return {
    intentions,
    followups: turnFollowups(intentions),
    /** The road of a message has its follow-ups from here; check-ins get that road in turn when they start. */
    startIntentionsRuntime: (backend: Backend) => intentions.configureIntentions(runtimeHooks(intentions, backend)),
    forLowerRooms: {
      markAutomaticRows: (chatId: string, rows: ChatRow[]) => markRowsOfChat(live, intentions, chatId, rows),
    },
  }
}
