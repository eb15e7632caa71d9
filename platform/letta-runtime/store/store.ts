// What the runtime keeps, whoever keeps it: a folder on this computer or the account's service.
// Records that also travel (agents, conversations, message records) have the names they have on the wire.

export interface Store {
  readonly backend: 'local' | 'api'

  /** Newest first; `after` is the last id of the page before. */
  listAgents(query?: { limit?: number; after?: string }): Promise<Agent[]>
  /** Complete when it answers: its record and its memory repository exist. */
  createAgent(agent: NewAgent): Promise<Agent>
  /** Fails with `NotFound`, as every operation on something that isn't there. */
  retrieveAgent(agentId: string): Promise<Agent>
  /** Fields that aren't given stay as they are, those inside `model_settings` included. */
  updateAgent(agentId: string, update: AgentUpdate): Promise<Agent>
  /** Removes its conversations, memory and secrets too. */
  deleteAgent(agentId: string): Promise<void>

  /** Never the main chat, never another agent's. */
  listConversations(agentId: string, query?: ConversationQuery): Promise<Conversation[]>
  createConversation(agentId: string, fields?: ConversationFields): Promise<Conversation>
  retrieveConversation(chat: Chat): Promise<Conversation>
  updateConversation(chat: Chat, update: ConversationFields): Promise<Conversation>
  /** A new ordinary conversation of the same agent with the copied history. */
  forkConversation(chat: Chat): Promise<Conversation>

  /** A page as the application lists it: after a compaction only the active messages. */
  listMessages(chat: Chat, query: MessageQuery): Promise<MessagePage>
  /** Stored for good when it answers. A message is stored once, whole; streamed pieces are not. */
  appendMessages(chat: Chat, messages: StoredMessage[]): Promise<void>
  /**
   * The active context in the order for a model: the last summary, what was kept, what followed. Of what is larger than
   * `room`, in estimated tokens, the older part is left out; then there is at least that much.
   */
  activeMessages(chat: Chat, room?: number): Promise<StoredMessage[]>
  /** In order, from this message on, or from the oldest when it is gone; what was summarised, and not the summaries. */
  messagesFrom(chat: Chat, messageId: string): AsyncIterable<StoredMessage>
  /** Summarises what is active and older than `firstKeptId` (null: everything); gives the summary message. */
  compact(chat: Chat, compaction: Compaction): Promise<StoredMessage>
  /**
   * All transcripts of the agent, or that of one conversation; summarised messages included, newest first. `withDays`: the
   * query also names when it was said, as in "2026-04".
   */
  searchMessages(
    agentId: string,
    query: string,
    limit: number,
    conversationId?: string,
    withDays?: boolean,
  ): Promise<SearchHit[]>

  /** An id for a message that is about to be streamed and then appended. */
  newMessageId(): string
  /** The id that part `part` (its index in `content`) of a message has, both streamed and listed. */
  recordId(messageId: string, part: number): string
  /** The very records that `listMessages` gives for this message. */
  messageRecords(message: StoredMessage): MessageRecord[]

  /** The system prompt with the memory in it, as last compiled for this chat; null: never. */
  readSystemPrompt(chat: Chat): Promise<CompiledPrompt | null>
  saveSystemPrompt(chat: Chat, prompt: CompiledPrompt): Promise<void>

  memory(agentId: string): Memory
  /** Told after every change of an agent's memory files, whoever made it. Gives the end of the watch. */
  watchMemory(listener: (agentId: string, paths: string[]) => void): () => void

  secretNames(agentId: string): Promise<string[]>
  /** For the environment of the agent's tools alone: never on the wire, never in a log. */
  secretValues(agentId: string): Promise<Record<string, string>>
  applySecrets(agentId: string, set: Record<string, string>, unset: string[]): Promise<void>

  /** Says what this runtime does in a chat, so that the account's service lets nobody else take it. */
  reportActivity?(chat: Required<Chat>, loop: { status: string; active_run_ids: readonly string[] }): Promise<void>

  /** Whether somebody else works in the chat now. */
  isBusyElsewhere?(chat: Required<Chat>): Promise<boolean>

  /** Ends what is being written and lets everything go. */
  close(): Promise<void>
}

/** Somebody else has changed the file since it was read. */
export class ChangedMeanwhile extends Error {}

/** A missing agent, conversation or file; the message contains "not found". */
export class NotFound extends Error {}

/** The main chat is `conversation_id` "default" and needs the agent's id; any other is found by its own id. */
export interface Chat {
  agent_id?: string | undefined
  conversation_id: string
}

export type Settings = Record<string, unknown>

export interface Agent {
  id: string
  name: string
  description: string | null
  /** Null while the agent waits for a first model. */
  model: string | null
  model_settings: Settings
  context_window_limit: number | null
  /** Null: the managed default applies. "" is an emptied prompt. */
  system: string | null
  tags: string[]
  hidden: boolean
  compaction_settings: Settings | null
  /** The main chat's active messages, in order. */
  message_ids: string[]
  created_at?: string
  /** What only the account's service knows (`llm_config`, `blocks`, `tools` …) is passed on as it is. */
  [more: string]: unknown
}

export interface NewAgent {
  name: string
  description?: string | null
  model?: string | null
  model_settings?: Settings
  system?: string | null
  tags?: string[]
  hidden?: boolean
  context_window_limit?: number | null
  /** Become memory files. */
  memory?: { label: string; value: string; description?: string }[]
}

export type AgentUpdate = Partial<Omit<NewAgent, 'memory'>> & { compaction_settings?: Settings | null }

export interface Conversation {
  id: string
  agent_id: string
  /** The title. */
  summary: string | null
  description: string | null
  archived: boolean
  archived_at: string | null
  created_at: string
  updated_at: string
  last_message_at: string | null
  model: string | null
  model_settings: Settings | null
  context_window_limit: number | null
  tags: string[]
  hidden: boolean
  in_context_message_ids: string[]
  /** Replaces the agent's prompt in this conversation. */
  system?: string | null
  name?: string | null
  is_subagent?: boolean
  [more: string]: unknown
}

export interface ConversationFields {
  summary?: string | null
  description?: string | null
  archived?: boolean
  model?: string | null
  model_settings?: Settings | null
  context_window_limit?: number | null
  tags?: string[]
  hidden?: boolean
  system?: string | null
  name?: string | null
  is_subagent?: boolean
}

export interface ConversationQuery {
  limit?: number
  after?: string
  order?: 'asc' | 'desc'
  /** Absent: not archived. */
  archive_status?: 'all' | 'archived'
  include_hidden?: boolean
}

// Messages as they are stored. One of them gives one or more records on the wire. No other key is kept (`message-file.ts`):
// what else is to be known of a message goes into `metadata.provider`.

export type StoredMessage = UserMessage | AssistantMessage | ToolResultMessage

export interface TextPart {
  type: 'text'
  text: string
  /** Signatures are the provider's own, and go back to the model that made them. */
  textSignature?: string
}
export interface ImagePart {
  type: 'image'
  data: string
  mimeType: string
}
export interface ThinkingPart {
  type: 'thinking'
  /** Empty where the provider gives it only sealed. */
  thinking: string
  thinkingSignature?: string
  redacted?: boolean
}
export interface ToolCallPart {
  type: 'toolCall'
  id: string
  name: string
  arguments: Record<string, unknown>
  thoughtSignature?: string
}

interface MessageBase {
  id: string
  /** In milliseconds. */
  timestamp: number
  metadata?: {
    created_at?: string
    updated_at?: string
    agent_id?: string
    conversation_id?: string
    provider?: unknown
    /** Only on the message that stands for summarised ones. */
    compaction?: { summary: string; stats?: CompactionStats; hasStrangers?: boolean | 'quoted' }
  }
}

export interface UserMessage extends MessageBase {
  role: 'user'
  content: string | (TextPart | ImagePart)[]
  /** The id that the sender gave it; kept for ever. */
  otid?: string
}

export interface AssistantMessage extends MessageBase {
  role: 'assistant'
  content: (TextPart | ThinkingPart | ToolCallPart)[]
  /** Kind of interface, provider and model that answered. */
  api: string
  provider: string
  model: string
  usage: Record<string, unknown>
  stopReason: string
  errorMessage?: string
}

export interface ToolResultMessage extends MessageBase {
  role: 'toolResult'
  toolCallId: string
  toolName: string
  content: (TextPart | ImagePart)[]
  isError: boolean
  details?: unknown
}

export interface Compaction {
  summary: string
  firstKeptId: string | null
  /** Older ones that stay all the same, such as what the running turn was asked. */
  alsoKept?: string[]
  stats: CompactionStats
  /** Strangers are among those whose words it tells. */
  hasStrangers?: boolean | 'quoted'
}

export interface CompactionStats {
  context_window?: number
  messages_count_before?: number
  messages_count_after?: number
  trigger?: string
  context_tokens_before?: number
  context_tokens_after?: number
}

// Message records, the same in listings, streams and search

export interface MessageRecord {
  id: string
  /** "user_message", "assistant_message", "reasoning_message", "tool_call_message", "tool_return_message", "summary_message" … */
  message_type: string
  date: string
  [field: string]: unknown
}

export type SearchHit = MessageRecord & {
  conversation_id: string
  /** The opening tag of the message from outside that it is or answers, where the store can tell. */
  sender?: string
}

export interface MessageQuery {
  limit: number
  order: 'asc' | 'desc'
  /** At most one of the two; the message it names is left out. */
  before?: string
  after?: string
}

export interface MessagePage {
  messages: MessageRecord[]
  has_more: boolean
  /** Names the oldest message of the page when `has_more`. */
  next_before: string | null
}

export interface CompiledPrompt {
  content: string
  coreMemory: string
  rawSystemHash: string
  compiledAt: string
}

/** An agent's memory: files in a git repository. Paths are relative, with "/". */
export interface Memory {
  /** The work tree on this computer. */
  readonly folder: string
  /**
   * `excerpts`: of imported conversations only the first words. `sync_pending`: commits wait here for the account.
   * `sync_held`: they wait, and the account's too, for a change that nobody has committed.
   */
  list(excerpts?: boolean): Promise<{
    entries: MemoryEntry[]
    sync_paused: boolean
    sync_pending?: boolean
    sync_held?: boolean
  }>
  /**
   * What the companion itself keeps: no imported conversations, however many there are. Only the files that `choose`
   * gives are read.
   */
  notes(choose?: (files: NoteFile[]) => NoteFile[]): Promise<Note[]>
  /** The further repositories that an agent of an account may read, each as a fresh copy on this computer. */
  attached?(): Promise<AttachedCopy[]>
  /** Before the agent works in it: a repository that was made elsewhere, as by a restore, may name no author. */
  ensureAuthor?(): Promise<void>
  /** The whole text, front matter included; fails with "File not found: <path>". */
  read(path: string): Promise<string>
  /**
   * Commits with exactly this message; without one the file only comes back to a clean state. `before`: as the caller knows
   * the file, null for none; both fail with `ChangedMeanwhile` when it is another by now. `makesIndexes`: a new folder gets
   * the index that it needs, where it would be refused otherwise.
   */
  write(
    path: string,
    content: string,
    commitMessage?: string,
    before?: string | null,
    makesIndexes?: boolean,
  ): Promise<void>
  delete(path: string, commitMessage?: string, before?: string | null): Promise<void>
  history(query: { limit: number; path?: string }): Promise<MemoryCommit[]>
  fileAt(path: string, ref: string): Promise<string | null>
  diff(sha: string): Promise<string>

  /** As `list`, of what lies on this computer: nothing is made or fetched. */
  listLocal: Memory['list']
  /** "clean" ends a pause of the sync, as a save does that leaves the memory clean. */
  status(): Promise<MemoryStatus>
  recoverReview(): Promise<void>
  reviewInventory(): Promise<ReviewInventory>
  reviewPropose(token: string, paths: string[]): Promise<ReviewProposal>
  reviewApply(token: string): Promise<ReviewOutcome>
  reviewOutcome(token: string): Promise<ReviewOutcome>
}

export interface AttachedCopy {
  name: string
  folder: string
}

export interface MemoryEntry {
  relative_path: string
  kind: 'markdown' | 'image' | 'other'
  description?: string
  /** Without its front matter; "" for what is no text. */
  content: string
  /** `content` is only the beginning. */
  excerpt?: true
  size: number
  references: string[]
}

export type NoteFile = Pick<MemoryEntry, 'relative_path' | 'kind'>

export interface Note extends Omit<MemoryEntry, 'size' | 'references'> {
  /** As its front matter has it. */
  name?: string
}

export interface MemoryCommit {
  sha: string
  message: string
  timestamp: string
  author_name: string
}

export type MemoryStatus = 'clean' | 'dirty' | 'conflict' | 'busy' | 'review_blocked'

export interface ReviewInventory {
  token: string
  changes: { path: string; status: string; blocker?: string }[]
}

export interface ReviewProposal {
  token: string
  files: {
    path: string
    before: string | null
    staged: string | null
    after: string | null
    bytes: number
    sha256: string
  }[]
}

export interface ReviewOutcome {
  token: string
  state: 'local_saved' | 'not_saved' | 'uncertain'
  clean: boolean
  sync: 'local_only' | 'pending' | 'not_attempted'
  message: string
  commitSha?: string
  candidateSha?: string
}
