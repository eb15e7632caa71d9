// What was begun from here at another place goes on when its line is lost, and when this application ends. A permission
// that the person takes back is taken back there too. Who watches a chat changes nothing in it, so each of them gets a
// session of its own for a moment.
import { mainChatAgent } from '../../../bridge/chat/main-chat.ts'
import { currentAccount, isRefusal } from '../account.ts'
import { closeClient, executionClient } from '../computers/registry.ts'
import type { ExecutionFacts } from '../execution-base.ts'
import { harnessConnection, isQuiet, soleStatus } from '../owner/owner-evidence.ts'
import { executionScope, readRuntimeStatus } from '../owner/ownership.ts'

const AGAIN_MS = 10_000

export class PermissionsElsewhere {
  readonly #execution: ExecutionFacts
  #latest = {}

  constructor(execution: ExecutionFacts) {
    this.#execution = execution
  }

  /** Brings the person's permission mode to every place, as soon as it can be reached. Never fails. */
  async applyMode(): Promise<void> {
    const { live, states } = this.#execution
    const choice = {}
    this.#latest = choice
    const account = currentAccount(live)
    if (live.settings.getConnectionConfig().backend !== 'cloud') return
    for (let chats = states.leftElsewhere(), isFirst = true; ; isFirst = false) {
      const told = await Promise.all(chats.map(chatId => this.#tell(chatId).then(() => true, isRefusal)))
      chats = chats.filter((_, index) => !told[index])
      if (chats.length === 0 || this.#latest !== choice || currentAccount(live) !== account) return
      if (isFirst) this.#warn(chats)
      await new Promise<void>(resolve => live.clock.after(AGAIN_MS, resolve))
    }
  }

  /** Of a chat in which nothing is known to run there is nothing to say. */
  #warn(chats: string[]): void {
    const { live, states } = this.#execution
    const running = chats.filter(chatId => live.turns.has(chatId) || live.destinationWatch(chatId)?.running)
    const names = running.map(chatId => states.getExecutionState(chatId).observed?.name ?? 'The other place')
    if (names.length === 0) return
    const places = [...new Set(names)].join(' and ')
    const text = `${places} can't be reached now. Until then, what runs there keeps the permissions that it had.`
    live.emit({ type: 'notice', text })
  }

  async #tell(chatId: string): Promise<void> {
    const { live } = this.#execution
    const turn = live.turns.get(chatId)
    // Its own session tells it.
    if (turn && !turn.handoffBlocked) return
    const link = live.connection.cloudLink
    if (!link) throw new Error('Ruror Oviva is not connected.')
    const scope = await executionScope(live, chatId)
    const entry = soleStatus(await readRuntimeStatus(link, scope), scope)
    const connectionId = entry && !isQuiet(entry) ? harnessConnection(entry) : null
    if (!connectionId?.startsWith('conn-')) {
      if (turn) throw new Error('Its place may have been cut off, and be back.')
      return
    }
    const client = await executionClient(live)
    const session = client.resumeSession(mainChatAgent(chatId) ?? chatId, {
      computer: { connectionId },
      permissionMode: 'standard',
      // Whoever follows the chat asks the person.
      canUseTool: async () => undefined,
    })
    try {
      await session.ready()
      await session.setPermissionMode(live.settings.getPermissionMode())
    } finally {
      closeClient(session)
      closeClient(client)
    }
  }
}
