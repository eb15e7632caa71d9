// What a snapshot of a companion on Ruror Oviva holds in place of native state: its passages, and an export of each chat.
import { isMainChatId } from '../../../bridge/chat/main-chat.ts'
import type { BackupNoteCode } from '../../../bridge/records/backup-notes.ts'
import type { CaptureArtifact } from '../captured-parts.ts'
import { backupSourceFailure } from '../source-error.ts'
import { type AgentFileCaptureError, agentFileCaptureFailure, captureAgentFile } from './agent-file-export.ts'
import { captureArchivalPassages } from './archival-passages.ts'
import type { CloudAgents } from './cloud-rest.ts'

/**
 * Other categories get the code export-failed.
 */
const NOTE_CODES: Partial<Record<AgentFileCaptureError['category'], BackupNoteCode>> = {
  unsupported: 'export-unsupported',
  'not-found': 'export-not-found',
}

/** So that thousands of chats don't cost thousands of exports that fail alike. */
const NOT_FOUND_BEFORE_STOP = 3

/**
 * A source that can't be read becomes an artifact with an error and a code, so the rest of the
 * snapshot still counts. An abort between two exports is thrown instead.
 */
export async function captureCloudArtifacts(
  client: CloudAgents,
  agentId: string,
  conversations: { id: string; main?: boolean }[],
  signal?: AbortSignal,
): Promise<CaptureArtifact[]> {
  const artifacts = [await passages(client, agentId)]
  // The main chat is taken out of the list because it is exported first, as undefined, and would
  // otherwise come twice.
  const named = conversations.filter(({ id, main }) => main !== true && !isMainChatId(id)).map(({ id }) => id)
  const notFound: CaptureArtifact[] = []
  let skipped = 0
  let hasSucceeded = false
  for (const conversationId of [undefined, ...named]) {
    signal?.throwIfAborted()
    // One success shows that exports work, and from then on every chat is asked. Without one, six
    // chats that aren't found cost three requests and leave three skipped.
    if (!hasSucceeded && notFound.length >= NOT_FOUND_BEFORE_STOP) {
      skipped++
      continue
    }
    // A chat's id is encoded because it becomes part of a file name, where a slash would make a
    // folder.
    const name = `agent-files/${conversationId === undefined ? 'main' : Buffer.from(conversationId).toString('base64url')}`
    const file = { path: `${name}.af`, kind: 'agent-file' }
    try {
      const { bytes, manifest } = await captureAgentFile(client, agentId, conversationId)
      // Made before either artifact is added, so an export never stands without its provenance.
      const provenance = Buffer.from(JSON.stringify(manifest))
      artifacts.push(
        { ...file, bytes },
        { path: `${name}.provenance.json`, kind: 'agent-file-provenance', bytes: provenance },
      )
      hasSucceeded = true
    } catch (failure) {
      const { category } = failure as AgentFileCaptureError
      // Kept apart until the end, when their number is known and they can be told as one note.
      const list = category === 'not-found' ? notFound : artifacts
      list.push({ ...file, error: agentFileCaptureFailure(failure), code: NOTE_CODES[category] ?? 'export-failed' })
      // A service that doesn't support the export won't for the next chat either, so one note
      // stands for all.
      if (category === 'unsupported') break
    }
  }
  return [...artifacts, ...asOneNote(notFound, skipped)]
}

async function passages(client: CloudAgents, agentId: string): Promise<CaptureArtifact> {
  const artifact = { path: 'archival/passages.json', kind: 'archival-passages' }
  try {
    return { ...artifact, bytes: await captureArchivalPassages(query => client.listPassages(agentId, query)) }
  } catch (error) {
    const { message } = backupSourceFailure(error, { operation: 'passages.list' })
    // What was read before the failure is dropped, and the note says so.
    return { ...artifact, error: `${message} No partial archive is claimed.`, code: 'passages-unread' }
  }
}

function asOneNote(notFound: CaptureArtifact[], skipped: number): CaptureArtifact[] {
  const [first, ...others] = notFound
  // A single failure keeps its own words.
  if (!first || others.length === 0) return notFound
  const chats = (count: number) => `${count.toLocaleString('en')} ${count === 1 ? 'chat' : 'chats'}`
  const unasked = skipped > 0 ? `, so the remaining ${chats(skipped)} weren't asked` : ''
  // Three chats not found and three skipped read as "2 chats more, so the remaining 3 chats
  // weren't asked", as the first is already named by the artifact.
  const error = `${first.error} The same answer came for ${chats(others.length)} more${unasked}. Their messages are in this backup.`
  return [{ ...first, error }]
}
