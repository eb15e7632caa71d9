// Holds what a runtime read against what was written, and says exactly where the two part.
import { byCodeUnits } from '../../backup/digests.ts'
import type { ExpectedConversation } from '../../backup/native/inspect-archive.ts'
import { NATIVE_RUNTIME_VERSION } from '../../backup/native/native-archive.ts'
import { refuse } from '../../backup/native/native-rules.ts'
import { breathe } from '../../system/breathe.ts'
import { nativeDiagnostics } from './diagnostics.ts'

export interface VerificationInput {
  storageDir: string
  agentId: string
  expectedConversations: ExpectedConversation[]
}

/**
 * Rows exist only on the written side, where they serve to describe messages that the runtime
 * didn't return.
 */
export type ObservedConversation = Omit<ExpectedConversation, 'rows'>

export interface NativeObservation {
  runtimeVersion: string
  agentId: string
  conversations: ObservedConversation[]
}

/**
 * The most ids that one list in a message spells out: of 25, the first 20 are shown, followed by
 * "… (25)".
 */
const SHOWN = 20
const DIFFERS = 'native runtime read-back differs from archive'

/**
 * Checks runtime and agent first, then the number of conversations, then each pair in turn.
 * Refuses at the first pair that differs, so later ones go unmentioned.
 */
export async function compareObservation(
  expected: Omit<VerificationInput, 'storageDir'>,
  actual: NativeObservation,
): Promise<void> {
  if (actual.runtimeVersion !== NATIVE_RUNTIME_VERSION) refuse(`unsupported runtime ${actual.runtimeVersion}`)
  if (actual.agentId !== expected.agentId) refuse('native verifier returned wrong agent')
  // Both sides are sorted by id, as copies, so the order in which the runtime lists conversations
  // doesn't count and the caller's arrays stay as they were.
  const written = expected.expectedConversations.toSorted((a, b) => byCodeUnits(a.id, b.id))
  const listed = actual.conversations.toSorted((a, b) => byCodeUnits(a.id, b.id))
  // The loop below pairs the two lists by position, which needs equal lengths.
  if (written.length !== listed.length) {
    const [ours, theirs] = [written.map(chat => chat.id), listed.map(chat => chat.id)]
    const ids = mention('not listed', onlyIn(ours, theirs)) + mention('unexpected', onlyIn(theirs, ours))
    refuse(`${DIFFERS}: ${written.length} conversations written, ${listed.length} listed${ids}`)
  }
  for (const [position, chat] of written.entries()) {
    await breathe()
    const read = listed[position]!
    if (await areAlike(chat, read)) continue
    // Comes before the refusal, which ends the comparison.
    await tellMismatch(chat, read)
    refuse(
      `${DIFFERS} in conversation ${chat.id}: ${differences(chat, read).join(' | ') || 'same IDs, different order'}`,
    )
  }
}

const sameOrder = (a: string[], b: string[]) => a.length === b.length && a.every((id, index) => id === b[index])

/** A long chat has so many that one go would hold up the window. */
async function sameIds(ours: string[], theirs: string[]): Promise<boolean> {
  // Each written id, with whether the runtime has returned it. Order and repeats don't count: for
  // a, b against b, a, a, unread goes from 2 to 1 to 0, and the second a changes nothing. Against
  // a alone it stays at 1, and the answer is false.
  const wasRead = new Map<string, boolean>()
  for (const id of ours) {
    // Awaited only when there is something to wait for, which spares a turn of the queue for each
    // id.
    const pause = breathe()
    if (pause) await pause
    wasRead.set(id, false)
  }
  let unread = wasRead.size
  for (const id of theirs) {
    const pause = breathe()
    if (pause) await pause
    const known = wasRead.get(id)
    // An id that was never written settles it at once.
    if (known === undefined) return false
    if (!known) unread--
    wasRead.set(id, true)
  }
  return unread === 0
}

async function areAlike(written: ObservedConversation, read: ObservedConversation): Promise<boolean> {
  // Sorted, so the order of compactions doesn't count. Encoding the pair as JSON keeps id and text
  // apart: "a" with "bc" can't pass for "ab" with "c".
  const summariesOf = ({ compactions }: ObservedConversation) =>
    compactions.map(({ messageId, summary }) => JSON.stringify([messageId, summary])).sort()
  // The order of the active context counts, that of all messages doesn't. The longest comparison
  // stands last, so it runs only when the others hold.
  return (
    written.id === read.id &&
    sameOrder(written.inContextMessageIds, read.inContextMessageIds) &&
    sameOrder(summariesOf(written), summariesOf(read)) &&
    sameIds(written.messageIds, read.messageIds)
  )
}

/**
 * A handler that throws or rejects is ignored, so the caller still reaches its refusal.
 */
async function tellMismatch(written: ExpectedConversation, read: ObservedConversation): Promise<void> {
  try {
    await nativeDiagnostics().onMismatch?.({
      conversationId: written.id,
      expectedMessageIds: written.messageIds,
      runtimeMessageIds: read.messageIds,
      expectedActive: written.inContextMessageIds,
      runtimeActive: read.inContextMessageIds,
      rows: [...written.rows].map(([id, shape]) => ({ id, ...shape })),
    })
  } catch {
    // The difference itself matters more than its record.
  }
}

/**
 * Each part is either a text or false, and the false ones are dropped at the end.
 */
function differences(written: ExpectedConversation, read: ObservedConversation): string[] {
  const [active, readActive] = [written.inContextMessageIds, read.inContextMessageIds]
  const summarised = ({ compactions }: ObservedConversation) => compactions.map(({ messageId }) => messageId)
  const readSummaries = new Map(read.compactions.map(({ messageId, summary }) => [messageId, summary]))
  const reworded = written.compactions.flatMap(({ messageId, summary }) => {
    // A summary that the runtime lacks falls back to the written text and so doesn't count as
    // reworded. Its message is named among the compaction summaries instead.
    const theirs = readSummaries.get(messageId) ?? summary
    return theirs === summary ? [] : `${messageId} (archive ${summary.length} chars, runtime ${theirs.length})`
  })
  return [
    written.id !== read.id && `conversation order: archive ${written.id}, runtime ${read.id}`,
    otherIds('messages', written.messageIds, read.messageIds),
    missingRows(written, onlyIn(written.messageIds, read.messageIds)),
    !sameOrder(active, readActive) &&
      `active context: archive ${active.length} [${shown(active)}], runtime ${readActive.length} [${shown(readActive)}]`,
    otherIds('compaction summaries (by message)', summarised(written), summarised(read)),
    reworded.length > 0 && `compaction summary text differs for ${shown(reworded)}`,
  ].filter(part => part !== false)
}

/**
 * Gives false when both sides hold the same set of ids, even if one repeats some: a, a against a
 * is no difference here.
 */
function otherIds(label: string, ours: string[], theirs: string[]): string | false {
  const ids = mention('only in archive', onlyIn(ours, theirs)) + mention('only in runtime', onlyIn(theirs, ours))
  return ids !== '' && `${label}: archive ${ours.length}, runtime ${theirs.length}${ids}`
}

/**
 * Describes the first 20 missing messages by the shape of their rows, never by their text, and
 * adds the full number when there are more.
 */
function missingRows({ rows }: ExpectedConversation, ids: string[]): string | false {
  const described = ids.slice(0, SHOWN).map(id => {
    const row = rows.get(id)
    if (!row) return `${id} (no row written)`
    const parent = row.parentOk ? '' : ', parent link broken'
    return `${id} (${row.role}, ${row.contentKind}, ${row.bytes} B, row ${row.index}${parent})`
  })
  return ids.length > 0 && `missing rows: ${described.join('; ')}${ids.length > SHOWN ? ` … (${ids.length})` : ''}`
}

/**
 * The order of the arguments matters: it gives what the first list has and the second lacks,
 * without repeats and in the first list's order.
 */
const onlyIn = (ids: string[], others: string[]) => [...new Set(ids).difference(new Set(others))]

const shown = (ids: string[]) => ids.slice(0, SHOWN).join(', ') + (ids.length > SHOWN ? `, … (${ids.length})` : '')

/**
 * Empty when there are no ids, so callers can join two mentions and test the result against the
 * empty string.
 */
const mention = (label: string, ids: string[]) => (ids.length > 0 ? `; ${label}: ${shown(ids)}` : '')
