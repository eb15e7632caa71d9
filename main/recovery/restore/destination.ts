// A restore writes nothing itself: it drives a destination, which makes one new, inactive companion, takes what belongs
// to it, publishes that and reads it back. A destination is made for one preview and serves at most one restore.

import type { RecoveryMapping } from '../../../bridge/records/recovery.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { NativeArchive } from '../../backup/native/native-archive.ts'
import type { RecoveryReadback } from '../readback.ts'

export interface RestoreDestination {
  capabilities: { gitHistory?: 'ancestry'; nativeState?: boolean; agentFile?: boolean }
  /** It can't take "Notes/a.md" beside "notes/b.md". */
  refusesFoldersAlikeButForCase?: boolean
  /** The working folder of converted chats; the person's home folder without it. */
  sessionCwd?: string
  /** Where the copy is written; null when that can't be told. */
  freeBytes?(): Promise<number | null>
  /** The folder for the restore's own records of a copy. */
  recoveryDataDirectory?(id: string): Promise<string>
  /** Called once. Its failure says what exists, by being a `CopyFailure` or not. */
  createInactiveAgent(input: NewCopy): Promise<{ id: string; mappings?: RecoveryMapping[] }>
  writeMemoryFile(id: string, path: string, bytes: Uint8Array): Promise<void>
  /** Before the chats, which name it by its path. */
  writeReceivedFile?(id: string, path: string, bytes: Uint8Array): Promise<void>
  importNativeState?(id: string, archive: NativeArchive): Promise<{ mappings: RecoveryMapping[] }>
  restoreSharedRepository?(id: string, repository: SharedRepository): Promise<Omit<RecoveryMapping, 'kind'>>
  importGitHistory?(id: string, bundle: Uint8Array): Promise<void>
  /** Writes a chat as inert files into the copy's memory. */
  importConversationArchive?(id: string, archive: ConversationArchive): Promise<{ id: string }>
  /** Publishes and verifies what was staged; only then is the copy complete. */
  finalizeRecovery?(id: string): Promise<void>
  readbackRecovery?(id: string): Promise<RecoveryReadback>
  /** Removes temporary staging: never the copy, its records or the source. */
  abortRecovery?(id: string): Promise<void>
}

export interface NewCopy {
  name: string
  description?: string
  model?: string
  /** Null for the one that every companion has without a prompt of its own. */
  systemPrompt?: string | null
  provenance: { storeId: string; sourceAgentId: string; snapshotId: string; snapshotIdentity: string }
  /** Only for a destination that can import one. */
  agentFile?: Uint8Array
}

export interface SharedRepository {
  originalId: string
  name: string
  permissions: 'read' | 'read_write'
  files: { path: string; bytes: Uint8Array }[]
  gitBundle?: Uint8Array
}

export interface ConversationArchive {
  originalId: string
  metadata: unknown
  provenance: unknown
  messages: unknown[]
  attachments: { hash: string; bytes: Uint8Array }[]
}

interface Marks {
  /** "none": it is certain that no companion was made. */
  allocation?: 'none' | 'unknown' | 'allocated'
  /** This companion was made, and stays. */
  destinationAgentId?: string
  destinationAgentIds?: string[]
  destinationRepositoryId?: string
}

/** A failure that says what it leaves at the destination. After any other, a copy may or may not exist. */
export class CopyFailure extends Error {
  readonly allocation: Marks['allocation']
  readonly destinationAgentId: string | undefined
  readonly destinationAgentIds: string[] | undefined
  readonly destinationRepositoryId: string | undefined

  /** `reason` is a message, or the failure whose message is kept. */
  constructor(reason: unknown, marks: Marks) {
    super(messageOf(reason), reason instanceof Error ? { cause: reason } : undefined)
    this.allocation = marks.allocation
    this.destinationAgentId = marks.destinationAgentId
    this.destinationAgentIds = marks.destinationAgentIds
    this.destinationRepositoryId = marks.destinationRepositoryId
  }
}

/** For the steps before the request for a new companion has left. */
export async function beforeAllocation<Result>(step: () => Promise<Result> | Result): Promise<Result> {
  try {
    return await step()
  } catch (error) {
    throw new CopyFailure(error, { allocation: 'none' })
  }
}
