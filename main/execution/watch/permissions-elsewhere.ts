// What was begun from here at another place goes on when its line is lost, and when this application ends. The person's
// permission mode holds for it all the same, so every place is told, whatever is known to run there.
import type { CloudAgentClient } from '#letta-client'
import type { ExecutionState } from '../../../bridge/records/execution.ts'
import { accountCheck } from '../account.ts'
import { closeClient, executionClient, liveConnection, readComputers } from '../computers/registry.ts'
import type { ExecutionFacts } from '../execution-base.ts'

const AGAIN_MS = 30_000

export class PermissionsElsewhere {
  readonly #execution: ExecutionFacts
  #latest = {}

  constructor(execution: ExecutionFacts) {
    this.#execution = execution
  }

  /** Brings the person's permission mode to every place, as soon as it can be reached. Never fails. */
  async applyMode(): Promise<void> {
    const { live } = this.#execution
    const choice = {}
    this.#latest = choice
    // The next connection begins with it.
    if (!live.connection.cloudLink) return
    const isSameAccount = accountCheck(live)
    const isLatest = () => this.#latest === choice && isSameAccount()
    const told = new Set<string>()
    for (let isFirst = true; isLatest(); isFirst = false) {
      const missed = await this.#tellAll(told)
      if (missed.length === 0 || !isLatest()) return
      if (isFirst) this.#warn(missed)
      await new Promise<void>(resolve => live.clock.after(AGAIN_MS, resolve))
    }
  }

  /** Of a chat in which nothing is known to run there is nothing to say. */
  #warn(missed: ExecutionState[]): void {
    const { live } = this.#execution
    const isRunning = ({ conversationId: chatId }: ExecutionState) => {
      const turn = live.turns.get(chatId)
      // Its own session tells it while there is one.
      return turn ? turn.handoffBlocked : live.destinationWatch(chatId)?.running
    }
    const names = missed.filter(isRunning).map(({ observed }) => observed?.name ?? 'The other place')
    if (names.length === 0) return
    const places = [...new Set(names)].join(' and ')
    const text = `${places} can't be reached now. Until then, what runs there keeps the permissions that it had.`
    live.emit({ type: 'notice', text })
  }

  /** Adds to `told` the connections that have heard it now. Gives the chats that were left where nobody has. */
  async #tellAll(told: Set<string>): Promise<ExecutionState[]> {
    const { live, states } = this.#execution
    const left = states.leftElsewhere()
    let client: CloudAgentClient | undefined
    try {
      client = await executionClient(live)
      const online = await readComputers(client, true)
      // No list has the sandboxes. Each ends soon after the application that used it.
      const isUsedNow = (chatId: string) => live.turns.has(chatId) || live.turnEndedAt.has(chatId)
      const sandboxes = left.flatMap(({ conversationId, selected, selectedConnectionId: id }) =>
        selected.kind === 'cloud' && id && isUsedNow(conversationId) ? id : [],
      )
      const connections = new Set([...online.flatMap(computer => liveConnection(computer) ?? []), ...sandboxes])
      await this.#tell(
        client,
        [...connections].filter(id => id.startsWith('conn-') && !told.has(id)),
        told,
      )
      const reached = new Set(online.filter(one => told.has(liveConnection(one) ?? '')).map(({ deviceId }) => deviceId))
      return left.filter(({ selected }) => selected.kind === 'computer' && !reached.has(selected.deviceId))
    } catch {
      return left
    } finally {
      closeClient(client)
    }
  }

  async #tell(client: CloudAgentClient, connections: string[], told: Set<string>): Promise<void> {
    if (connections.length === 0) return
    // A place takes it for all chats, and this one need not be there.
    const [agent] = await client.agents.list({ limit: 1 })
    if (!agent) return
    const mode = this.#execution.live.settings.getPermissionMode()
    const tell = async (connectionId: string) => {
      // Without any choice of its own a session changes nothing else in the chat.
      const session = client.resumeSession(agent.id, { computer: { connectionId } })
      try {
        await session.ready()
        await session.setPermissionMode(mode)
        told.add(connectionId)
      } finally {
        closeClient(session)
      }
    }
    await Promise.allSettled(connections.map(tell))
  }
}
