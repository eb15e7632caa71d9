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
import type { SelfUpdate } from '../update/self-update.ts'

/** What the handlers work with; start-up makes each once. */
export interface Services {
  settings: Settings
  lettaSignIn: LettaSignIn
  recovery: MutationGate
  program: LettaProgram
  live: ChatRuntime
  providers: Providers
  models: Models
  providerSignIns: ProviderSignIns
  road: MessageRoad
  companions: Companions
  memory: MemoryFiles
  looks: LooksFolder
  conversations: Conversations
  chatPreferences: ChatPreferences
  commands: Commands
  modImports: ModImports
  updates: SelfUpdate
  /** Makes room for an update's installer. */
  quit: { prepareUpdateQuit(): Promise<void>; cancelUpdateQuit(): void }
  logPath: string
  /** These bring a stored setting into effect. */
  applyLoginItem(): void
  applyRuntimeDebugLog(): void
}
