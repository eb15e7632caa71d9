// What can be done with the store, a group for each file that does it.
import type { Bridge } from '../../bridge/bridge.ts'
import type { AppEvent } from '../../bridge/events.ts'
import type { AgentSummary } from '../../bridge/records/agents.ts'
import type { Attachment } from '../../bridge/records/chat.ts'
import type { ExecutionTarget } from '../../bridge/records/execution.ts'
import type { LongRequest, LongWork, WorkEnd } from '../../bridge/records/long-work.ts'
import type { AgentUpdate, NewAgent } from '../../bridge/requests/agents.ts'
import type { ApprovalDecision } from '../../bridge/requests/chat.ts'
import type { ChatPreferencePatch } from '../../bridge/requests/chat-preferences.ts'
import type { ExecutionPlace } from '../../bridge/requests/execution.ts'
import type { MemoryFile, MemorySaveOutcome } from '../../bridge/requests/memory.ts'
import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import type { ComposerSnapshot } from './composer/composer.ts'
import type { ShownWork, WorkProgress } from './long-work.ts'
import type { Address } from './sending/delivery.ts'
import type { AskedQuestion } from './sending/question-answers.ts'
import type { RuntimeCommand, SlashLine } from './sending/slash-commands.ts'
import type { AppState, FoundMessage, QueuedMessage } from './state.ts'

export interface EventActions {
  /** Applies one event, pushed or made from a reply of the same kind. */
  handleEvent(event: AppEvent): void
}

export interface StartActions {
  /** The first reads; rejects when one that is needed fails. */
  bootstrap(): Promise<void>
  /** Reads the companions and settles which is selected. Never rejects. */
  refreshAgents(): Promise<void>
  /** Reads only who there is: somebody may have made a companion at another computer. */
  relistAgents(): Promise<void>
  /** The same as `refreshAgents` after the main process has chosen: a choice of the window's that was never stored gives way. */
  followStoredSelection(): Promise<void>
  selectAgent(agentId: string): Promise<void>
}

export interface SelectionActions {
  /** Null opens a new chat. */
  openChat(conversationId: string | null, focusMessageId?: string, found?: Pick<FoundMessage, 'words' | 'kind'>): void
  /** Opens a chat under its own companion, which is selected first, and before whatever lies over the chats. */
  openChatOf(agentId: string, conversationId: string): Promise<void>
  /** Opens the chat that the finished toast names. */
  openFinished(conversationId: string): Promise<void>
  refreshConversations(): Promise<void>
}

export interface OrganisationActions {
  refreshChatPreferences(): Promise<void>
  updateChatPreference(conversationId: string, patch: ChatPreferencePatch): Promise<void>
}

export interface CompanionActions {
  /** Also fulfilled when the companion exists and something about it failed, which is a notice. */
  createAgent(input: NewAgent): Promise<void>
  /** Changes the selected companion. */
  updateAgent(update: AgentUpdate): Promise<AgentSummary>
  deleteAgent(): Promise<void>
}

export interface ConnectionActions {
  saveSettings(update: SettingsUpdate): Promise<void>
  reconnect(): void
  /** Rejects when they couldn't be read. */
  readProviders(): Promise<void>
  /** The same in passing: a failure is a notice. */
  loadProviders(): Promise<void>
  connectProvider(input: Parameters<Bridge['connectProvider']>[0]): Promise<void>
  disconnectProvider(input: Parameters<Bridge['disconnectProvider']>[0]): Promise<void>
  reloadModels(): Promise<void>
}

export interface LongWorkActions {
  /** Completes with the work's end, and never rejects. Null while such work runs for the companion already. */
  runWork(about: Omit<ShownWork, 'end' | 'progress'>, ask: () => Promise<unknown>): Promise<WorkEnd | null>
  /** Takes over what an earlier page began. */
  adoptWork(works: LongWork[]): void
  /** Of whatever runs of that kind. */
  workProgressed(request: LongRequest, progress: WorkProgress): void
  seeWork(key: string): void
  /** Only what has ended can be forgotten. */
  forgetWork(key: string): void
}

export interface ViewActions {
  openPresence(): void
  openMemory(): void
  openSkills(): void
  openSchedules(): void
  openChannels(): void
  openConnectors(): void
  openCalendar(): void
  openFiles(): void
  openSettings(tab: string): void
  /** Before a chat is opened from a notification, a notice or a menu: the dialogs give way to it, and keep what is typed. */
  giveWay(): void
  setSettingsOpen(open: boolean): void
  setAgentSettingsOpen(open: boolean): void
  setNewAgentOpen(open: boolean, start?: AppState['newAgentStart']): void
  setNotice(text: string | null): void
  markChatRead(conversationId: string): void
  dismissFinished(): void
}

export interface ComposerActions {
  setDraft(text: string): void
  setModel(value: string): void
  setCwd(path: string): void
  pickCwd(): Promise<void>
  /** Taken before a slow step that ends in a send; `composerMatches` tells whether it still holds. */
  captureComposer(): ComposerSnapshot
}

export interface SendActions {
  /** Sends what the composer holds. `snapshot` is the composer as it was when a slow step before this began. */
  send(text: string, extra?: Attachment[], snapshot?: ComposerSnapshot): Promise<void>
  /** Sends a text of the application's own to the open chat; what its composer holds stays there, unsent. */
  sendAlone(text: string): void
}

export interface QueueActions {
  /** One attempt. A message that fails goes back to the front of its queue. */
  dispatch(to: Address, message: QueuedMessage): Promise<void>
  /** Sends the next waiting message of a chat when nothing holds it. */
  flushQueue(key: string): void
  /** Every chat sends on what nothing holds. */
  flushQueues(): void
  removeQueued(messageId: string): void
  sendQueueNow(): void
  /** Lifts a pause that holds no message any more. */
  dropStaleEmptyHold(key: string): void
  /** Looks again, a few times, at a queue that waits only on where its chat runs. */
  recheckExecutionGate(conversationId: string): void
  /** Goes on with a queue that waited for a destination; `epoch` and `identity` are those of the choice. */
  resumeAfterDestination(conversationId: string, epoch: number, identity: string | null): void
}

export interface TurnActions {
  stop(): Promise<void>
  respondApproval(requestId: string, decision: ApprovalDecision): Promise<void>
}

export interface AttachmentActions {
  addAttachments(files: Iterable<File>): Promise<void>
  removeAttachment(index: number): void
}

export interface QuestionActions {
  /** Null answers mean that the person skipped the questions. */
  answerQuestion(toolCallId: string, questions: AskedQuestion[], answers: Record<string, string> | null): void
}

export interface CommandActions {
  /** Does what a typed command says, or gives back the text that is to be sent for it. */
  enterCommand(line: SlashLine, typed: string): string | Promise<void>
  loadChatCommands(conversationId: string): Promise<void>
  runCommand(command: RuntimeCommand, args: string, typed: string, fromComposer?: boolean): Promise<void>
  runModCommand(commandId: string, args: string, typed: string): Promise<void>
  compactConversation(conversationId: string): Promise<void>
}

export interface HistoryLoad {
  limit?: number
  /** Shows neither that it loads nor that it failed. */
  quiet?: boolean
  cursor?: { before: string }
}

export interface HistoryActions {
  /** Tells whether the page was applied. */
  loadHistory(conversationId: string, load?: HistoryLoad): Promise<boolean>
  loadEarlier(conversationId: string): Promise<void>
  /** Brings the message that `focus` names on screen, wherever in the chat it stands. */
  loadFound(): Promise<void>
  /** Reads on below a found message that lies apart from the newest ones. */
  loadLater(conversationId: string): Promise<void>
  /** Goes back from there to the newest messages. */
  leavePassage(conversationId: string): void
  loadHistoryVolumes(): Promise<void>
  /** Opens a new chat that takes up an old one; `date` is ISO text. */
  continueFromHistory(quote: string | null, date: string | null): void
}

export interface ConversationActions {
  renameConversation(conversationId: string, title: string): Promise<void>
  archiveConversation(conversationId: string): Promise<void>
  archiveConversations(conversationIds: string[]): Promise<void>
  forkConversation(conversationId: string): Promise<void>
  exportConversation(conversationId: string): Promise<void>
  /** Null follows the companion. */
  setChatContextWindow(conversationId: string, limit: number | null): Promise<void>
}

export interface ExecutionActions {
  refreshExecution(conversationId: string, options?: { background?: boolean }): Promise<void>
  setExecution(conversationId: string, target: ExecutionTarget): Promise<void>
  refreshExecutionPlaces(conversationId: string): Promise<ExecutionPlace[]>
  moveConversation(conversationId: string, placeId: string): Promise<void>
}

/** The file that an editor saves, as it was when it was opened. */
export interface MemorySaveTarget {
  agentId: string
  file: Pick<MemoryFile, 'path'>
  original?: string
}

/** The memory as it was when a reviewed save was asked for. */
export interface MemoryFence {
  revision: number
  memory: AppState['memory']
}

export interface MemoryActions {
  loadMemory(): Promise<void>
  /** For news of a change: however many come while a read runs, one more follows it. */
  reloadMemory(): void
  recheckMemory(): Promise<void>
  /** Without a target the file must be new. */
  saveMemoryFile(path: string, content: string, target?: MemorySaveTarget): Promise<void>
  deleteMemoryFile(path: string): Promise<void>
  /** How many reads have begun: an outcome from before a newer one is void. */
  memoryRequestRevision(): number
  /** Unlocks the memory after a clean save and locks it after any other, unless it was read or changed since. */
  acceptMemorySave(outcome: MemorySaveOutcome, fence: MemoryFence): void
}

export type AppStore = AppState &
  EventActions &
  StartActions &
  SelectionActions &
  OrganisationActions &
  CompanionActions &
  ConnectionActions &
  LongWorkActions &
  ViewActions &
  ComposerActions &
  SendActions &
  QueueActions &
  TurnActions &
  AttachmentActions &
  QuestionActions &
  CommandActions &
  HistoryActions &
  ConversationActions &
  ExecutionActions &
  MemoryActions
