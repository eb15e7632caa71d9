/*
 * Reports the state of the connection, together with the long works, and reconnects when asked.
 */
import type { Handlers } from '../../../bridge/request.ts'
import type { connectionRequests } from '../../../bridge/requests/connection.ts'
import { chatsAtWork } from '../../chat/history/history.ts'
import type { Services } from '../services.ts'

export const connectionHandlers = ({ live, recovery, longWorks }: Services) =>
  ({
    /** Each page begins with it. */
    getConnection() {
      const state = { ...live.connection.getConnection(), work: longWorks.forNewPage() }
      // In other states atWork is absent, not empty.
      return state.status === 'ready' ? { ...state, atWork: chatsAtWork(live) } : state
    },

    reconnect() {
      // Stands first, so that a refusal leaves the present connection alone.
      recovery.assertRecoveryIdle()
      return live.connection.reconnect()
    },
  }) satisfies Handlers<typeof connectionRequests>
