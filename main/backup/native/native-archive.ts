// A native archive is the very files in which the runtime keeps one companion of this computer. From them its chats come
// back whole: with what was summarised, with its helpers' chats, and with what it has in mind.
import { jsonDigest } from '../../system/sha256.ts'
import { byCodeUnits, objectHash } from '../digests.ts'
import { refuse } from './native-rules.ts'

/** The runtime's own: of any other no chat is backed up. */
export const NATIVE_RUNTIME_VERSION = '0.34.36'
/** A new one is added, and none ever taken away: its backups would bring no chat back any more. */
export const RESTORABLE_RUNTIME_VERSIONS = ['0.34.23', '0.34.36']
/** Photos stand in the transcript, about a megabyte each. A file is read whole, and no more than 2 GB can be. */
export const MAX_NATIVE_FILE = 1024 * 1024 * 1024
/** The companion's record and 200,000 files of chats. */
export const MAX_NATIVE_FILES = 200_001
export const CONVERSATION_FILES = ['conversation.json', 'manifest.json', 'messages.jsonl', 'system-prompt.json']

/** `path` is relative to the runtime's store, with "/". */
export type NativeFile = { path: string; bytes: Uint8Array } | KeptNativeFile

/** On the disk or in a snapshot: read when needed, and proven each time. */
export interface KeptNativeFile {
  path: string
  size: number
  sha256: string
  read(): Promise<Buffer>
  /** For what `read` gave, once it's no longer needed. */
  release?(bytes: Uint8Array): void
}

export interface NativeArchive {
  version: 1
  runtimeVersion: string
  sourceAgentId: string
  files: NativeFile[]
  /** On an archive that was made from chats of Ruror Oviva. */
  visibility?: 'source'
}

export const enc = (text: string) => Buffer.from(text).toString('base64url')

export const agentPath = (agentId: string) => `agents/${enc(agentId)}.json`

export const conversationPrefix = (agentId: string, conversationId: string) =>
  `conversations/${enc(conversationId === 'default' ? `default:${agentId}` : `conversation:${conversationId}`)}`

export const localId = (agentId: unknown): string =>
  typeof agentId === 'string' && /^agent-local-[A-Za-z0-9-]+$/.test(agentId) ? agentId : refuse('not a local agent ID')

export async function fileBytes(file: NativeFile): Promise<Buffer> {
  return 'read' in file ? file.read() : Buffer.from(file.bytes.buffer, file.bytes.byteOffset, file.bytes.length)
}

/** Has the file's bytes only for as long as `use` takes. */
export async function withFileBytes<Result>(file: NativeFile, use: (bytes: Buffer) => Promise<Result>) {
  const bytes = await fileBytes(file)
  const result = await use(bytes)
  if ('read' in file) file.release?.(bytes)
  return result
}

const fileHash = (file: NativeFile) => ('read' in file ? file.sha256 : objectHash(file.bytes))

/** Equal for two lists of the same files. */
export async function fingerprint(files: NativeFile[]): Promise<string> {
  const pairs: [string, string][] = []
  for (const file of files) pairs.push([file.path, await fileHash(file)])
  return jsonDigest(pairs.sort(([a], [b]) => byCodeUnits(a, b)))
}
