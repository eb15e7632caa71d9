// The chats of a companion of Ruror Oviva become chats of this computer by conversion. A preview runs it dry, to say
// beforehand what will come across.
import { homedir } from 'node:os'
import { isMainChatId } from '../../../../bridge/chat/main-chat.ts'
import type { ConversionSummary } from '../../../../bridge/records/recovery.ts'
import { isRecord } from '../../../../ground/is-record.ts'
import { linesOf } from '../../../backup/lines.ts'
import { isFilledText } from '../../../backup/values.ts'
import type { CapturedChat } from '../../conversion/captured-chat.ts'
import { convertCloudSteps } from '../../conversion/convert.ts'
import { CloudConversionBlocked } from '../../conversion/report.ts'
import { passingWork } from '../../passing-work.ts'
import { groupReasons, summarize } from './conversion-summary.ts'
import { takesNativeState } from './plan-companion.ts'
import { KEPT_IN_BACKUP, type PlanDraft } from './plan-draft.ts'
import type { ConversionChoices } from './prepared-restore.ts'

/**
 * Turns the captured chat records of a snapshot into the input of a conversion, then runs that
 * conversion without keeping its output. `planChats` validates the records and either leaves them
 * in the backup or fills `prepared.conversion`; `rehearseConversion` does nothing unless that was
 * filled, so it has to come second. Both report through the shared draft, where failures inside
 * `attempt` become blockers. Message text isn't held in the plan: it is read chunk by chunk when a
 * conversion walks a chat.
 */
type Fields = Record<string, unknown>

/**
 * Exists only for metadata that passed the checks in `chatRecords`; `chunks` keeps the order of
 * the metadata, which is the order in which messages are read.
 */
interface ChatRecord {
  id: string
  fields: Fields
  chunks: string[]
}

const metaPathOf = ({ id }: ChatRecord) => `conversations/${id}/meta.json`

/** `agent` is the companion's captured record. */
export async function planChats(draft: PlanDraft, agent: Fields | undefined): Promise<void> {
  const { snapshot, prepared, plan } = draft
  // Read before the choice below, so invalid chat metadata blocks the plan even where the chats
  // would only stay in the backup.
  const records = await chatRecords(draft)
  // Relies on `planNativeState` having run: a native archive that was taken already brings the
  // chats, and converting them too would bring them twice.
  const isOfThisComputer = prepared.nativeArchive !== undefined || snapshot.agentId.startsWith('agent-local-')
  if (records.length === 0 || isOfThisComputer || !takesNativeState(draft.destination)) {
    for (const record of records) {
      // One line per chat gives the reason; its chunks are only marked as handled, so that they
      // don't each repeat it.
      draft.leave(metaPathOf(record), KEPT_IN_BACKUP)
      for (const chunk of record.chunks) draft.passOver(chunk)
    }
    return
  }
  if (!agent) {
    plan.blockers.push(
      "Converting chats needs the companion's own record (agent.json), which this backup doesn't have.",
    )
    return
  }
  // The snapshot's ID comes after the spread and so replaces any `id` in the record. The name
  // falls back to the snapshot's when the record has no filled one.
  prepared.conversion = {
    agent: { ...agent, id: snapshot.agentId, name: isFilledText(agent.name) ? agent.name : snapshot.agentName },
    chats: records.map(record => capturedChat(draft, record)),
  }
  plan.contextCoverage = 'translated-native'
  for (const record of records) {
    draft.support(metaPathOf(record), 'converted-conversation')
    for (const chunk of record.chunks) draft.support(chunk, 'converted-conversation-data')
  }
}

async function chatRecords(draft: PlanDraft): Promise<ChatRecord[]> {
  const records: ChatRecord[] = []
  for (const { path } of draft.ofKind('conversation-record')) {
    // Each record has its own attempt: a bad one adds a blocker that starts with its path, and the
    // others are still read.
    await draft.attempt(`${path}: `, async () => {
      const fields = await draft.readJson(path)
      if (!isRecord(fields) || typeof fields.id !== 'string' || !Array.isArray(fields.chunks)) {
        throw new Error('Invalid conversation metadata')
      }
      const { id } = fields
      const chunks = fields.chunks.map((chunk: unknown) => {
        const named = isRecord(chunk) && typeof chunk.path === 'string' ? chunk.path : ''
        // The final slash matters: for chat `c1`, `conversations/c12/x` is refused. The piece must
        // also be in the snapshot as a `conversation`, so a record can't claim another chat's data
        // or a file of another kind.
        if (named.startsWith(`conversations/${id}/`) && draft.kindOf(named) === 'conversation') return named
        throw new Error('Invalid conversation chunk reference')
      })
      records.push({ id, fields, chunks })
    })
  }
  return records
}

/** Its messages are read from the backup again at every walk. */
function capturedChat(draft: PlanDraft, { id, fields, chunks }: ChatRecord): CapturedChat {
  // Optional fields of the wrong type are left out and don't fail the chat.
  const { main, title, archived, createdAt, updatedAt, context } = fields
  return {
    id,
    main: main === true || isMainChatId(id),
    ...(typeof title === 'string' && { title }),
    ...(typeof archived === 'boolean' && { archived }),
    ...(typeof createdAt === 'string' && { createdAt }),
    ...(typeof updatedAt === 'string' && { updatedAt }),
    context: isRecord(context) ? context : null,
    messages: {
      // Each `for await` starts a new generator at the first chunk, so the same chat can be walked
      // more than once, with one chunk loaded at a time.
      async *[Symbol.asyncIterator]() {
        for (const chunk of chunks) {
          // Checked before each chunk, so a cancelled walk stops before the next read.
          passingWork.signal.throwIfAborted()
          // Blank lines, such as one after a final newline, would make `JSON.parse` throw.
          for (const line of linesOf(await draft.read(chunk))) if (line.trim() !== '') yield JSON.parse(line)
        }
      },
    },
  }
}

export async function rehearseConversion(draft: PlanDraft, choices: ConversionChoices): Promise<void> {
  const { plan, prepared, destination } = draft
  if (!prepared.conversion) return
  // `choices` is spread first, so it can't replace the agent, the chats or the preview's fixed ID.
  const options = {
    ...choices,
    agent: prepared.conversion.agent,
    conversations: prepared.conversion.chats,
    localAgentId: 'agent-local-preview',
    sessionCwd: destination.sessionCwd ?? homedir(),
  }
  await draft.attempt('Converting chats: ', async () => {
    try {
      // The sink's two methods do nothing, so only the report remains of this run.
      plan.conversion = summarize(await convertCloudSteps(options, { file() {}, message() {} }), [])
    } catch (error) {
      // A blocked conversion still carries a report, so the person sees the summary along with the
      // reasons. Any other error goes on to `attempt` and leaves `plan.conversion` unset.
      if (!(error instanceof CloudConversionBlocked)) throw error
      plan.conversion = summarize(error.report, groupReasons(error.reasons))
    }
    plan.omissions.push(...compromisesOf(plan.conversion).map(text => ({ text })))
    // Without a block this adds nothing; otherwise it adds at most nine lines, as `groupReasons`
    // cuts at eight plus a remainder.
    plan.blockers.push(...plan.conversion.blocked)
  })
}

/**
 * Each condition gives either its sentence or `false`, and the filter drops the latter. Unanswered
 * calls are named only under the `annotate` policy.
 */
function compromisesOf(summary: ConversionSummary): string[] {
  const { pictures, closedWindowCalls, excludedChats, unansweredCalls } = summary
  const excluded = excludedChats.map(({ chatId }) => chatId).join(', ')
  return [
    pictures.placeholders > 0 &&
      `Restored without pictures: ${pictures.placeholders} picture(s) shown as placeholders, ${pictures.inWindow} of them in active windows.`,
    closedWindowCalls > 0 &&
      `Pending calls abandoned by choice: ${closedWindowCalls} tool call(s) in active windows carry a synthetic closure (outcome unknown; must not be run again).`,
    excludedChats.length > 0 &&
      `Chats kept as read-only incomplete history by choice: ${excluded} (their active window named messages the backup doesn't contain).`,
    summary.unansweredCallsPolicy === 'annotate' &&
      unansweredCalls > 0 &&
      `Restored with gaps marked: ${unansweredCalls} tool call(s) in older messages carry a synthetic recovery annotation (no result recorded; outcome unknown).`,
  ].filter(sentence => sentence !== false)
}
