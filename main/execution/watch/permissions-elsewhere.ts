// What was begun from here at another place goes on when its line is lost, and when this application ends. The person's
// permission mode holds for it all the same, so every place is told, whatever is known to run there.
import type { CloudAgentClient } from '#letta-client'
import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import type { ExecutionState } from '../../../bridge/records/execution.ts'
import { accountCheck } from '../account.ts'
import { closeClient, executionClient, liveConnection, readComputers } from '../computers/registry.ts'
import type { ExecutionFacts } from '../execution-base.ts'

const AGAIN_MS = 30_000
/** The latest ones that were left at a place. */
const CHATS_TOLD = 5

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
    const seenAt = ({ observed }: ExecutionState) => observed?.observedAt ?? 0
    const left = states.leftElsewhere().sort((one, other) => seenAt(other) - seenAt(one))
    let client: CloudAgentClient | undefined
    try {
      client = await executionClient(live)
      const online = new Map((await readComputers(client, true)).map(one => [one.deviceId, liveConnection(one)]))
      // No list has the sandboxes. Each ends soon after the application that used it.
      const isUsedNow = (chatId: string) => live.turns.has(chatId) || live.turnEndedAt.has(chatId)
      const placeOf = ({ conversationId, selected, selectedConnectionId: id }: ExecutionState) =>
        selected.kind === 'computer' ? online.get(selected.deviceId) : isUsedNow(conversationId) ? id : undefined
      const chats = Map.groupBy(left, placeOf)
      const places = new Set([...online.values(), ...chats.keys()])
      const untold = [...places].filter(id => id?.startsWith('conn-') && !told.has(id)) as string[]
      const [agent] = untold.length > 0 ? await client.agents.list({ limit: 1 }) : []
      const tell = async (connectionId: string) => {
        const latest = chats.get(connectionId)?.slice(0, CHATS_TOLD) ?? []
        const ids = latest.map(({ conversationId: id }) => mainChatAgent(id) ?? id)
        const sessions = ids.map(id => this.#tell(client!, connectionId, id, true))
        // A session needs some chat, and this one may never have been there.
        if (agent && !ids.includes(agent.id)) sessions.push(this.#tell(client!, connectionId, agent.id, false))
        if ((await Promise.allSettled(sessions)).some(({ status }) => status === 'fulfilled')) told.add(connectionId)
      }
      await Promise.all(untold.map(tell))
      return left.filter(state => state.selected.kind === 'computer' && !told.has(placeOf(state) ?? ''))
    } catch {
      return left
    } finally {
      closeClient(client)
    }
  }

  /**
   * A Tallowmere there takes the mode for all that was begun from here. Another listener may keep one for each chat, and
   * whatever anybody begins there has it: so it is told in those that were left there alone, and never that all is allowed.
   */
  async #tell(client: CloudAgentClient, connectionId: string, chat: string, isLeftThere: boolean): Promise<void> {
    const { settings } = this.#execution.live
    const permissionMode = settings.getPermissionMode()
    // Without any choice of its own a session changes nothing else in the chat.
    const session = client.resumeSession(chat, { computer: { connectionId, permissionMode } })
    try {
      await session.ready()
      if (isLeftThere && permissionMode !== 'unrestricted') await session.setPermissionMode(permissionMode)
    } finally {
      closeClient(session)
    }
    // Whoever was told of a later choice meanwhile may have heard this one last.
    if (settings.getPermissionMode() !== permissionMode) await this.#tell(client, connectionId, chat, isLeftThere)
  }
}
