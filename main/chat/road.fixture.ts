// The road of a message on a real runtime, with what the window would see of it.

import { randomUUID } from 'node:crypto'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { rowIdentity } from '../../bridge/chat/row-identity.ts'
import type { AppEvent } from '../../bridge/events.ts'
import type { ChatRow, ConversationSummary, NotSubmittedReply } from '../../bridge/records/chat.ts'
import type { SendMessageInput } from '../../bridge/requests/chat.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { Execution } from '../execution/execution.ts'
import { liveFixture } from '../live/live.fixture.ts'
import type { Live } from '../live/live.ts'
import { RecoveryFences } from '../recovery/recovery-fences.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { type AgentTool, textResult } from '../tools/agent-tool.ts'
import type { BotRoutes } from './bot-chats.ts'
import { Conversations } from './conversations.ts'
import type { MessageRoad } from './message-road.ts'
import { WatchedDestination } from './turn/elsewhere/destination-watch.ts'
import { sendMessageForIpc } from './turn/send-message.ts'
import { toolsToLend } from './turn/turn-tools.ts'

type LiveFixture = Awaited<ReturnType<typeof liveFixture>>

/** For a person without bots, whose computer isn't offered as a place. */
export const noNeighbours: Execution['neighbours'] = {
  listener: { connectedDesktopIdentity: () => null },
  channels: { inspectChannelRoutes: async () => [], hasBotOnRecord: () => false },
}

/** The lists of chats, for a person without bots unless `routes` names some. */
export const plainConversations = (
  live: Live,
  stopBeforeRemoval = async (_chatId: string) => {},
  routes: BotRoutes['inspectChannelRoutes'] = async () => [],
) =>
  new Conversations(live, {
    stopBeforeRemoval,
    botRoutes: { inspectChannelRoutes: routes, releaseArchivedChat: async () => {} },
  })

/** A reply has no tools but the question, until the test gives the road some. */
export function withRoad(fixture: LiveFixture, execution = new Execution(fixture.live, noNeighbours)) {
  const { live, events, folder } = fixture
  const fences = new RecoveryFences(join(folder, 'recovery-fences.json'))
  const road: MessageRoad = {
    live,
    execution,
    fences,
    toolLenders: [],
    connectorToolsFor: async () => [],
    titleOf: () => undefined,
    followups: { toolNames: [], toolsFor: async () => [], markInput: () => null },
    applyChannelPermissionMode: async () => {},
    forgetListings: () => {},
    listModels: async () => [],
  }
  fixture.serve({
    watchDestination: place => new WatchedDestination(road, place),
    toolsToLend: (...chat) => toolsToLend(road, ...chat),
  })

  function send(agentId: string, text: string, input: Partial<SendMessageInput> = {}) {
    const conversationId = mainChatId(agentId)
    return sendMessageForIpc(road, { agentId, conversationId, text, otid: randomUUID(), cwd: folder, ...input })
  }

  /** Waits for the next end of a reply in the chat, after `from` events. */
  async function finished(chatId: string, from = 0, limitMs = 15_000) {
    const isEnd = (event: AppEvent) => event.type === 'turn.finished' && event.conversationId === chatId
    const end = Date.now() + limitMs
    for (;;) {
      const found = events.slice(from).find(isEnd)
      if (found?.type === 'turn.finished') return found
      if (Date.now() > end) throw new Error(`The reply didn't end. The last were ${JSON.stringify(events.slice(-5))}`)
      await new Promise(resolve => setTimeout(resolve, 5))
    }
  }

  /** A line that holds a script, here or at another place, until the test lets it go on. */
  function hold() {
    const path = join(folder, `go-${randomUUID()}`)
    return { line: `!until ${path}`, letGo: () => writeFileSync(path, '') }
  }

  return {
    ...fixture,
    road,
    fences,
    send,
    finished,
    hold,
    /** Sends and waits for the end of the reply. */
    async say(agentId: string, text: string, input: Partial<SendMessageInput> = {}) {
      const from = events.length
      const chat = sent(await send(agentId, text, input))
      return { chat, end: await finished(chat.id, from) }
    },
    /** The rows as the window has them after all events. */
    shown(chatId: string): ChatRow[] {
      const rows = new Map<string, ChatRow>()
      for (const event of events) {
        if (event.type === 'turn.rows' && event.conversationId === chatId) {
          for (const row of event.rows) rows.set(rowIdentity(row), row)
        } else if (event.type === 'turn.rows.removed' && event.conversationId === chatId) {
          for (const [identity, row] of rows) if (event.keys.includes(row.key)) rows.delete(identity)
        }
      }
      return [...rows.values()]
    },
  }
}

/** The same on Ruror Oviva, with the service at hand. */
export async function cloudRoad(clock: Clock = systemClock) {
  const cloud = await startCloud({ now: clock.now })
  onTestFinished(cloud.close)
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  return { cloud, ...withRoad(await liveFixture({ stored, clock })) }
}

/** The chat of a message that went out. */
export function sent(reply: ConversationSummary | NotSubmittedReply): ConversationSummary {
  if ('kind' in reply) throw new Error(`The message wasn't submitted: ${reply.error}`)
  return reply
}

/** A tool to lend that says that it ran. */
export const toolNamed = (name: string): AgentTool => ({
  name,
  label: name,
  description: name,
  parameters: { type: 'object', properties: {} },
  execute: async () => textResult(`${name} ran`),
})
