import type { Handlers } from '../../../bridge/request.ts'
import type { connectionRequests } from '../../../bridge/requests/connection.ts'
import type { Services } from '../services.ts'

export const connectionHandlers = ({ live, recovery }: Services) =>
  ({
    getConnection: () => live.connection.getConnection(),

    reconnect() {
      recovery.assertRecoveryIdle()
      return live.connection.reconnect()
    },
  }) satisfies Handlers<typeof connectionRequests>
