// What a native archive must be: its list of files, the companion's record, and the files of each chat.
import { breathe } from '../../system/breathe.ts'
import {
  agentPath,
  conversationPrefix,
  fileBytes,
  localId,
  MAX_NATIVE_FILE,
  MAX_NATIVE_FILES,
  type NativeArchive,
  type NativeFile,
  RESTORABLE_RUNTIME_VERSIONS,
  withFileBytes,
} from './native-archive.ts'
import { type Fields, filledText, parseRecord, recordOf, refuse, strangeKey, textList } from './native-rules.ts'
import { readTranscript, type TranscriptEntry } from './transcript-rules.ts'

/**
 * Limits the sum of the files that come as bytes. Files with a `read` don't count towards it; each
 * of them only has to keep to `MAX_NATIVE_FILE`.
 */
const MAX_IN_MEMORY = 256 * 1024 * 1024
/**
 * The group catches a chat's folder: `conversations/ab/manifest.json` gives `conversations/ab`,
 * and an agent's path gives none. Names before the fixed endings can't hold a dot or a slash, so
 * `..` never matches.
 */
const ARCHIVE_PATH =
  /^(?:agents\/[\w-]+\.json|(conversations\/[\w-]+)\/(?:conversation\.json|manifest\.json|messages\.jsonl|system-prompt\.json))$/

/**
 * A record with any other key is refused, so a field that the runtime adds must be listed here
 * before its archives pass.
 */
const AGENT_KEYS = [
  'id',
  'name',
  'description',
  'system',
  'tags',
  'model',
  'model_settings',
  'hidden',
  'compaction_settings',
]
const CONVERSATION_KEYS = [
  ...[
    'id',
    'agent_id',
    'archived',
    'archived_at',
    'context_window_limit',
    'created_at',
    'created_by_id',
    'description',
  ],
  ...['in_context_message_ids', 'last_message_at', 'last_updated_by_id', 'model', 'model_settings', 'summary'],
  ...['updated_at', 'hidden', 'tags', 'system', 'parent_agent_id', 'is_subagent', 'name', 'agent_free'],
]

/**
 * Only the file list and the agent's record have been tested when this exists. Each chat is still
 * to go through `readConversation`.
 */
export interface ArchiveIndex {
  agentId: string
  agent: Fields
  files: Map<string, NativeFile>
  /** The chats' folders, in the archive's order. */
  prefixes: string[]
}

export type ConversationRecord = Fields & { id: string; in_context_message_ids: string[] }

/**
 * Paths, kinds and sizes of all files are tested before the first byte is read. Then the agent's
 * record is read, as the chats are checked against its id.
 */
export async function indexArchive(archive: NativeArchive): Promise<ArchiveIndex> {
  if (archive.version !== 1) refuse('unsupported archive version')
  if (!RESTORABLE_RUNTIME_VERSIONS.includes(archive.runtimeVersion)) {
    refuse(`unsupported runtime ${archive.runtimeVersion}`)
  }
  const agentId = localId(archive.sourceAgentId)
  if (!Array.isArray(archive.files) || archive.files.length > MAX_NATIVE_FILES) refuse('invalid file inventory')
  const files = new Map<string, NativeFile>()
  const prefixes = new Set<string>()
  let inMemory = 0
  for (const file of archive.files) {
    await breathe()
    // An entry that is null or has no path is tested as the text "undefined", which doesn't match,
    // so it's refused here, before `in` would throw on it.
    const [path, prefix] = ARCHIVE_PATH.exec(file?.path) ?? refuse('unsafe archive path or bytes')
    if (files.has(path)) refuse('duplicate archive path')
    const isKept = 'read' in file
    if (isKept ? typeof file.size !== 'number' : !(file.bytes instanceof Uint8Array)) {
      refuse('unsafe archive path or bytes')
    }
    const size = isKept ? file.size : file.bytes.length
    if (!isKept) inMemory += size
    // Two files of 200 MB given as bytes are refused at the second, as 400 MB is over the limit.
    // Two kept files of that size pass.
    if (inMemory > MAX_IN_MEMORY || size > MAX_NATIVE_FILE) refuse('archive size limit exceeded')
    files.set(path, file)
    // A set keeps the order of first sight, so a chat's files needn't stand side by side.
    if (prefix) prefixes.add(prefix)
  }
  const ownPath = agentPath(agentId)
  const agent = parseRecord(await fileBytes(files.get(ownPath) ?? refuse('missing agent record')), 'agent record')
  checkAgent(agent, agentId)
  // The archive may hold one agent's record only, even if another would be sound in itself.
  for (const path of files.keys()) if (path.startsWith('agents/') && path !== ownPath) refuse('foreign agent record')
  return { agentId, agent, files, prefixes: [...prefixes] }
}

function checkAgent(agent: Fields, agentId: string): void {
  if (agent.id !== agentId) refuse('agent identity mismatch')
  const strange = strangeKey(agent, AGENT_KEYS)
  if (strange !== undefined) refuse(`unsupported agent field ${strange}`)
  filledText(agent.name, 'agent name')
  filledText(agent.model, 'model')
  if (typeof agent.system !== 'string') refuse('invalid system prompt')
  textList(agent.tags, 'agent tags')
  recordOf(agent.model_settings, 'model settings')
}

/** Tests one chat's files, and shows `take` each line of its transcript. */
export async function readConversation(
  { agentId, files }: ArchiveIndex,
  prefix: string,
  take?: (line: Fields, index: number) => void,
): Promise<ConversationRecord> {
  const optional = (name: string) => files.get(`${prefix}/${name}`)
  const required = (name: string) => fileBytes(optional(name) ?? refuse(`missing ${name}`))

  const record = checkConversation(parseRecord(await required('conversation.json'), 'conversation'), agentId, prefix)
  // The manifest is required even of a chat that has no transcript.
  const { schema_version, message_format, provider_stack } = parseRecord(await required('manifest.json'), 'manifest')
  if (schema_version !== 2 || message_format !== 'pi-session-entry-jsonl' || provider_stack !== 'pi-ai') {
    refuse('unsupported native transcript format')
  }
  // Starts with all active ids, and each message in the transcript strikes out its own. With m1
  // and m2 active and only m1 found, m2 is left and the chat is refused. Without a transcript,
  // only an empty list passes.
  const unseen = new Set(record.in_context_message_ids)
  const transcript = optional('messages.jsonl')
  if (transcript) {
    await withFileBytes(transcript, bytes =>
      readTranscript(bytes, { agentId, conversationId: record.id }, (line, index) => {
        if (index > 0) unseen.delete((line as TranscriptEntry).message.id)
        take?.(line, index)
      }),
    )
  }
  if (unseen.size > 0) refuse('dangling active message IDs')
  const prompt = optional('system-prompt.json')
  if (prompt) checkPrompt(parseRecord(await fileBytes(prompt), 'compiled system prompt'))
  return record
}

/**
 * The cast at the end rests on the tests here: `id` and the list of active ids are the two fields
 * that the type promises.
 */
function checkConversation(record: Fields, agentId: string, prefix: string): ConversationRecord {
  const strange = strangeKey(record, CONVERSATION_KEYS)
  if (strange !== undefined) refuse(`unsupported conversation field ${strange}`)
  const id = filledText(record.id, 'conversation ID')
  // `!= null` lets a parent be either null or left out.
  if (record.agent_id !== agentId || record.agent_free === true || record.parent_agent_id != null) {
    refuse('foreign/agent-free conversation ownership')
  }
  // An id has one folder, so two chats of an archive can't share one.
  if (conversationPrefix(agentId, id) !== prefix) refuse('conversation identity/path collision')
  const active = textList(record.in_context_message_ids, 'active message IDs')
  // `readConversation` puts these ids into a set, where a double would vanish unnoticed.
  if (new Set(active).size !== active.length) refuse('duplicate active message IDs')
  return record as ConversationRecord
}

/**
 * Only the kinds of the first three are tested, not what they say or whether the hash fits.
 */
function checkPrompt({ content, coreMemory, rawSystemHash, compiledAt }: Fields): void {
  if ([content, coreMemory, rawSystemHash].some(text => typeof text !== 'string')) {
    refuse('invalid compiled system prompt')
  }
  filledText(compiledAt, 'compiled prompt timestamp')
}
