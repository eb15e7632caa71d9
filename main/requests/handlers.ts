/*
 * Gathers the families of request handlers into the one table that answers the window. Start-up
 * builds the services, createHandlers gives the same object to each family's function, and each
 * function picks out the fields it needs. State is therefore shared through the services and not
 * through the table. The closing type check is partial: a request may be absent, but one that is
 * present must match its schema.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { requestSchemas } from '../../bridge/requests/index.ts'
import type { QuitGuard } from '../app/quit.ts'
import type { SelfUpdate } from '../app/update/self-update.ts'
import type { ChatPreferences } from '../chat/chat-preferences.ts'
import type { Conversations } from '../chat/conversations.ts'
import type { MessageRoad } from '../chat/message-road.ts'
import type { Commands } from '../commands/commands.ts'
import type { ModImports } from '../commands/mod-import.ts'
import type { Companions } from '../companions/companions.ts'
import type { ChatRuntime } from '../live/chat-runtime.ts'
import type { MemoryFiles } from '../memory/memory-files.ts'
import type { Models } from '../providers/models.ts'
import type { ProviderSignIns } from '../providers/provider-sign-ins.ts'
import type { Providers } from '../providers/providers.ts'
import type { MutationGate } from '../recovery/mutation-gate.ts'
import type { LettaProgram } from '../runtime/letta-program.ts'
import type { LettaSignIn } from '../settings/letta-sign-in.ts'
import type { Settings } from '../settings/settings-store.ts'
import type { LooksFolder } from '../tools/looks.ts'
import { agentHandlers } from './agents.ts'
import { applicationHandlers } from './application.ts'
import { chatHandlers } from './chat.ts'
import { chatPreferenceHandlers } from './chat-preferences.ts'
import { commandHandlers } from './commands.ts'
import { companionHandlers } from './companion.ts'
import { connectionHandlers } from './connection.ts'
import { conversationHandlers } from './conversations.ts'
import { executionHandlers } from './execution.ts'
import { lookHandlers } from './looks.ts'
import { mediaHandlers } from './media.ts'
import { memoryHandlers } from './memory.ts'
import { modHandlers } from './mods.ts'
import { providerHandlers } from './providers.ts'
import { settingsHandlers } from './settings.ts'
import { signInHandlers } from './sign-in.ts'
import { updateHandlers } from './update.ts'
import { workingFolderHandlers } from './working-folder.ts'

/** What the handlers work with; start-up makes each once. */
export interface Services {
  settings: Settings
  lettaSignIn: LettaSignIn
  recovery: MutationGate
  program: LettaProgram
  /**
   * The connection to the runtime. Handlers that only read, such as the list of companions, use it
   * directly and don't go through a service of their own.
   */
  live: ChatRuntime
  providers: Providers
  models: Models
  providerSignIns: ProviderSignIns
  /**
   * Besides messages this carries the execution service, which the execution family takes from it.
   */
  road: MessageRoad
  companions: Companions
  memory: MemoryFiles
  looks: LooksFolder
  conversations: Conversations
  chatPreferences: ChatPreferences
  commands: Commands
  modImports: ModImports
  updates: SelfUpdate
  quit: QuitGuard
  /**
   * The path of the log file itself; the handler that opens the log folder takes its parent.
   */
  logPath: string
  /** These bring a stored setting into effect. */
  applyLoginItem(): void
  /**
   * Takes no value, so the setting has to be stored before this is called.
   */
  applyRuntimeDebugLog(): void
}

/**
 * What serves the window's requests: a line for each family, which is a table or a function of its services.
 * A request that nothing serves yet answers "Unknown request.".
 */
export function createHandlers(services: Services) {
  // The tables are spread into one flat object, so request names must be unique across families.
  // If two families served the same name, the later spread would win without an error, and an
  // entry written out at the end wins over every family. A new family needs its own line here, or
  // its requests stay unanswered even though its handlers exist.
  return {
    ...settingsHandlers(services),
    ...signInHandlers(services),
    ...connectionHandlers(services),
    ...applicationHandlers(services),
    ...agentHandlers(services),
    ...conversationHandlers(services),
    ...chatHandlers(services),
    ...chatPreferenceHandlers(services),
    ...commandHandlers(services),
    ...modHandlers(services),
    ...companionHandlers(services),
    ...workingFolderHandlers(services),
    ...executionHandlers(services),
    ...providerHandlers(services),
    ...memoryHandlers(services),
    ...lookHandlers(services),
    ...mediaHandlers(services),
    ...updateHandlers(services),
    // The window starts with this: so far no bot runs.
    getChannelServiceStatus: () => ({ state: 'off', reason: null, nextRetryAt: null, recovered: null, revision: 0 }),
  } satisfies Partial<Handlers<typeof requestSchemas>>
}
