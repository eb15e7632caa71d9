// Converts the chats of a restore into files on the disk, and leaves the copy a record of what that changed.
import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { NativeArchive } from '../../backup/native/native-archive.ts'
import { withoutFields } from '../../backup/values.ts'
import { writeDurable } from '../../system/durable-file.ts'
import { temporaryFolders } from '../../system/temporary-folders.ts'
import type { CapturedChat } from '../conversion/captured-chat.ts'
import type { CloudConversionReport } from '../conversion/report.ts'
import { convertCloudToStagingAsync } from '../conversion/staging.ts'
import { summarize } from './plan/conversion-summary.ts'
import type { Progress } from './progress.ts'
import type { RestoreRun } from './restore-run.ts'

/** Nothing for a restore without a conversion. */
export async function carryChatsOver(run: RestoreRun, id: string): Promise<NativeArchive | undefined> {
  const { destination, prepared, progress } = run
  if (!prepared.conversion) return undefined
  // A destination without such a folder gets no stored report, and its staging and placements go
  // to a temporary folder instead.
  const records = await destination.recoveryDataDirectory?.(id)
  // Set on the run before the folder is made, so that executeRestore can remove it even when the
  // conversion fails halfway.
  run.stagingFolder = records
    ? temporaryFolders.note(join(records, `staging-${randomUUID()}`))
    : temporaryFolders.make('tallowmere-conversion-')
  // Mode 0o700 leaves the staged chats to their owner alone, and recursive lets the call pass when
  // the folder is there already.
  await mkdir(run.stagingFolder, { recursive: true, mode: 0o700 })

  // With records, the placements file lies beside the staging folder and not in it, so it outlives
  // the removal of the staging.
  const staged = await convertCloudToStagingAsync({
    ...run.choices,
    agent: prepared.conversion.agent,
    localAgentId: `agent-local-converted-${randomUUID()}`,
    conversations: counted(prepared.conversion.chats, progress),
    sessionCwd: destination.sessionCwd ?? homedir(),
    stagingDir: join(run.stagingFolder, 'native'),
    placementsFile: join(records ?? run.stagingFolder, 'cloud-placements.jsonl'),
  })
  progress('save')
  if (records) {
    // Written before the archive is handed to the destination, so a copy whose import fails still
    // has its report.
    const report = storedReport(staged, prepared.plan.snapshotId)
    writeDurable(join(records, 'conversion-report.json'), JSON.stringify(report, null, 2))
  }
  return staged.archive
}

/**
 * A generator, so progress is told when the converter asks for a chat and not ahead of it: of 3
 * chats, the first pull reports 1 of 3.
 */
function* counted(chats: CapturedChat[], progress: Progress): Generator<CapturedChat> {
  for (const [index, chat] of chats.entries()) {
    progress('carry', index + 1, chats.length, chat.main ? 'Main' : chat.title || 'Untitled chat')
    yield chat
  }
}

/** With the ids of what is missing, where the preview has only their number. */
function storedReport(report: CloudConversionReport, snapshotId: string) {
  const { incompleteWindows, excludedChats, closedWindowCalls, translatedRefusals, translatedRefusalsTotal } =
    report.loss
  // The two lists stand after the spread, so they replace whatever the summary holds under the
  // same names.
  return {
    version: 1,
    converter: 'cloud-native',
    snapshotId,
    summary: {
      ...withoutFields(summarize(report, []), ['pendingWindowCalls']),
      incompleteWindows: incompleteWindows.map(({ conversationId: chatId, missing }) => ({ chatId, missing })),
      excludedChats: excludedChats.map(({ conversationId: chatId, missing, messages }) => ({
        chatId,
        missing,
        messages,
      })),
    },
    closedWindowCalls,
    refusals: { total: translatedRefusalsTotal, items: translatedRefusals },
  }
}
