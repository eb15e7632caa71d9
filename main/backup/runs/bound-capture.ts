// What a run hands to the capture: readers that are bound to one connection and one backup folder, so that no snapshot
// holds parts of two accounts.
import type { Looks } from '../../../bridge/records/agents.ts'
import { receivedFilesFolder } from '../../channels/received-files.ts'
import { BackupError, safeUrl, sourceRead } from '../backup-error.ts'
import type { CaptureSources } from '../capture/capture-sources.ts'
import type { ExtrasSection } from '../captured-parts.ts'
import { attachedRepositoryFiles, type CloudAccount } from '../cloud/attached-repositories.ts'
import type { ConnectionIdentity } from '../connection-identity.ts'
import { byCodeUnits } from '../digests.ts'
import type { SourceOperation } from '../source-error.ts'
import { backupExtras, type Surroundings } from '../sources/backup-extras.ts'
import type { BackupConversation, BackupSources } from '../sources/backup-sources.ts'
import { gitBundle, historyMark } from '../sources/memory-bundle.ts'
import { type ArtifactSources, captureRecoveryArtifacts, NO_PATIENCE } from '../sources/recovery-artifacts.ts'
import type { StoreMemory } from '../store/store-memory.ts'

/** Everything that a companion is read from. */
export interface CompanionReaders extends CloudAccount, Omit<ArtifactSources, 'signal' | 'memory'> {
  sources: BackupSources
  identity: ConnectionIdentity
  surroundings: Surroundings
  /**
   * Null when there is no memory folder to read here; the Git bundle is then null and no
   * `historyMark` is offered.
   */
  localMemoryDir(agentId: string): string | null
  getLooks(): Looks
}

interface Binding {
  agentId: string
  /** A throw-away capture stands for the companion's present state, so that must not change meanwhile. */
  mustStayUnchanged: boolean
  signal: AbortSignal
  memory: StoreMemory
}

/** Reads the companion's record and its list of chats, and gives the readers of all the rest. */
export async function bindCapture(readers: CompanionReaders, binding: Binding): Promise<CaptureSources> {
  const { settings, sources, identity, surroundings } = readers
  const { agentId, signal, memory } = binding
  const { folder } = settings.backupSettings()
  // Both are taken once, before the first read. `checkSource` compares with these two from then
  // on, so reading them again later would let a switch go unnoticed.
  const reference = identity.recoveryConnectionReference()
  const patience = binding.mustStayUnchanged ? NO_PATIENCE : readers.patience
  const startedAt = new Date().toISOString()

  // A quit is looked for first, so that a stopped run ends with the reason of its signal and not
  // with a changed source.
  function checkSource(): void {
    signal.throwIfAborted()
    if (identity.isCurrent(reference) && settings.backupSettings().folder === folder) return
    throw new BackupError(
      'The source account, connection or backup folder changed during capture; no mixed-source snapshot was committed.',
    )
  }
  /** Checks after a failure too: a changed connection is then its reason. */
  async function boundRead<Value>(read: () => Promise<Value>, operation: SourceOperation): Promise<Value> {
    // The check before keeps a read from starting on another account. The one in `finally` runs
    // after a result and after a failure, and if it throws, its error takes the place of either.
    checkSource()
    return sourceRead(read, operation).finally(checkSource)
  }

  const agent = await boundRead(() => sources.backupAgent(agentId), 'agent.retrieve')
  const chats = await boundRead(() => sources.backupConversations(agentId), 'conversations.list')
  const memoryDir = readers.localMemoryDir(agentId)

  // Reads the record and the chats once more and compares them with those from the start. A
  // difference ends a throw-away capture, while a lasting backup keeps what it read first and
  // carries a note.
  async function observe(): Promise<ExtrasSection> {
    const agentNow = await boundRead(() => sources.backupAgent(agentId), 'metadata.recheck')
    const chatsNow = await boundRead(() => sources.backupConversations(agentId), 'metadata.recheck')
    // The agent is compared as text, so another order of its fields would count as a change too.
    // The chats are first put in order.
    const hasChanged = JSON.stringify(agent) !== JSON.stringify(agentNow) || !areSameChats(chats, chatsNow)
    if (hasChanged && binding.mustStayUnchanged) {
      throw new BackupError('Observed agent/conversation metadata changed during capture; retry the backup.')
    }
    return observation(startedAt, hasChanged)
  }

  return {
    agent: { ...agent, connection: safeConnectionLabel(reference.connection) },
    memoryDir,
    // A handover compares the chats, which name them.
    ...(!binding.mustStayUnchanged && { receivedFiles: receivedFilesFolder(identity.home(), agentId) }),
    gitBundle: async () => (memoryDir ? sourceRead(() => gitBundle(memoryDir, signal), 'git.capture') : null),
    ...(memoryDir && { historyMark: () => historyMark(memoryDir, binding.mustStayUnchanged) }),
    // Gives the list from the start again, so the chats that are captured are the same ones that
    // `observe` compares with.
    listConversations: async () => chats,
    recordsTellOfMessages: settings.getConnectionConfig().backend === 'local',
    async listMessages(chatId, query) {
      try {
        // Without `await`, a failed read would leave this function before `catch` could see it,
        // and the source wouldn't be checked.
        return await sources.backupMessages(chatId, query, { stop: signal })
      } catch (error) {
        // Trying again would ask another account for this chat.
        checkSource()
        throw error
      }
    },
    schedules: () => sourceRead(() => surroundings.listSchedules(agentId), 'schedules.list'),
    tallowmere: async () => ({
      look: readers.getLooks().agents[agentId] ?? null,
      favourite: settings.getSettings().favouriteAgents.includes(agentId),
      channelChatModes: settings.channelChatModes(),
    }),
    repositories: () => sourceRead(() => attachedRepositoryFiles(readers, agentId, signal), 'repositories.list'),
    // The order matters: the extras are read first and the second look comes after them, so a
    // message that arrives while they are read is still noticed.
    extras: async () => ({
      ...(await backupExtras(surroundings, agentId)),
      captureObservations: await observe(),
    }),
    // One check stands before the whole list and one after it. `patience` comes after the spread
    // of the readers, so NO_PATIENCE replaces their own in a throw-away capture.
    artifacts: () =>
      boundRead(
        async () => [
          {
            path: 'recovery/connection.json',
            kind: 'recovery-connection',
            bytes: Buffer.from(JSON.stringify(reference)),
          },
          ...(await captureRecoveryArtifacts({ ...readers, signal, memory, patience }, agentId, memoryDir, chats)),
        ],
        'artifacts.capture',
      ),
    validateBeforeCommit: checkSource,
  }
}

const safeConnectionLabel = (key: string) =>
  key.replace(/^(cloud:|remote:)(.*)$/s, (_, kind: string, address: string) => `${kind}${safeUrl(address)}`)

/**
 * Sorted by id, because the same chats in another order are no change: [2, 1] and [1, 2] are
 * equal. The lengths are compared first, so a chat that was added or removed counts.
 */
function areSameChats(before: BackupConversation[], after: BackupConversation[]): boolean {
  const byId = (one: BackupConversation, other: BackupConversation) => byCodeUnits(one.id, other.id)
  const [a, b] = [before.toSorted(byId), after.toSorted(byId)]
  return a.length === b.length && a.every((chat, index) => JSON.stringify(chat) === JSON.stringify(b[index]))
}

/**
 * The item is kept in both cases; a change adds an `error`, which shows up among the backup's
 * omissions.
 */
function observation(startedAt: string, hasChanged: boolean): ExtrasSection {
  const item = {
    startedAt,
    finishedAt: new Date().toISOString(),
    status: hasChanged ? 'metadata-changed-during-capture' : 'best-effort-metadata-unchanged',
    atomic: false,
    scope:
      'agent configuration and conversation metadata/context only; not message bodies, local files or all connected services',
  }
  if (!hasChanged) return { items: [item] }
  return {
    items: [item],
    error:
      "the companion's details or chats changed while the backup ran (it was probably replying); the snapshot keeps them as they were at the start",
  }
}
