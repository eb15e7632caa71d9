/*
 * Builds the chat side of the application from the rooms it is handed: a road object that the turn
 * functions work on, the conversations, the preferences and the unsent words. The road and the
 * conversations need each other, so the road is made first and reaches the conversations through a
 * closure. The result also holds a few functions already bound to the road, for the rooms below.
 */
import type { Channels } from '../channels/create-channels.ts'
import type { Connectors } from '../connectors/connectors.ts'
import type { WatchedPlace } from '../live/turn.ts'
import type { Models } from '../providers/models.ts'
import { userDataPath } from '../system/user-data.ts'
import type { ToolLender } from '../tools/agent-tool.ts'
import { chatModeHelpers } from './bot-chats.ts'
import { ChatPreferences } from './chat-preferences.ts'
import { Conversations } from './conversations.ts'
import type { MessageRoad } from './message-road.ts'
import { WatchedDestination } from './turn/elsewhere/destination-watch.ts'
import { stopBeforeRemoval } from './turn/stop-turn.ts'
import { toolsToLend } from './turn/turn-tools.ts'
import { UnsentWordsFile } from './unsent-words.ts'

interface Needs extends Pick<MessageRoad, 'live' | 'execution' | 'fences' | 'followups'> {
  models: Models
  channels: Channels
  calendarTools: ToolLender
  connectors: Connectors
  everydayTools: ToolLender
  imageTool: ToolLender
  pictureTool: ToolLender
}

export function createChat({ live, execution, fences, followups, models, ...rooms }: Needs) {
  const road: MessageRoad = {
    live,
    execution,
    fences,
    followups,
    connectorToolsFor: rooms.connectors.connectorToolsFor,
    titleOf: rooms.connectors.titleOf,
    // In this order: GIFs, weather and notes; the calendar; making images; the companion's own picture.
    toolLenders: [rooms.everydayTools, rooms.calendarTools, rooms.imageTool, rooms.pictureTool],
    applyChannelPermissionMode: rooms.channels.applyChannelPermissionMode,
    // Has to stay a closure: conversations is a const declared further down, and reading it before
    // that line has run would throw. So nothing may call this while the road is still being put
    // together.
    forgetListings: () => conversations.forgetListings(),
    listModels: () => models.listModels(true),
  }
  // Goes into the options of Conversations and into the result alike, so both stop a chat through
  // the same road.
  const beforeRemoval = { stopBeforeRemoval: (chatId: string) => stopBeforeRemoval(road, chatId) }
  const conversations = new Conversations(live, { ...beforeRemoval, botRoutes: rooms.channels })
  const chatPreferences = new ChatPreferences(userDataPath('chat-preferences.json'), live.settings)
  return {
    road,
    conversations,
    chatPreferences,
    unsentWords: new UnsentWordsFile(userDataPath('unsent-words.json')),
    ...beforeRemoval,
    forLowerRooms: {
      toolsToLend: (agentId: string, chatId: string, isUnattended: boolean) =>
        toolsToLend(road, agentId, chatId, isUnattended),
      watchDestination: (place: WatchedPlace) => new WatchedDestination(road, place),
      chatModeHelpers: chatModeHelpers(live, road.forgetListings),
    },
  }
}
