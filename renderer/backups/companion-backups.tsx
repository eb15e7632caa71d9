/*
 * Shows one companion's backups and starts what can be done with them: back up, check a kept
 * backup, preview one and restore it as a copy. The hook holds the lists, results and progress,
 * and this component decides what is shown from them. Two keys matter throughout: `busy` is for
 * the whole tab and turns buttons off, `own` is for this panel and picks the place where progress
 * appears. Opening a preview sets `restore.plan`, which brings up the dialogue that confirms or
 * closes it.
 */
import type { BackupInfo, BackupSettingsInfo } from '../../bridge/requests/backups.ts'
import { Button } from '../ui/button.tsx'
import { counted, countedLarge } from '../ui/counted.ts'
import { Disclosure } from '../ui/disclosure.tsx'
import { Card } from '../ui/layout/card.tsx'
import { messageTime } from '../ui/relative-time.ts'
import { Failure } from '../ui/states/failure.tsx'
import { CaptureDiagnostic } from './connection-check/capture-diagnostic.tsx'
import { KeptBackup } from './kept-backup.tsx'
import { explainBackupFailure } from './notes/explanations.ts'
import { InfoTip } from './notes/info-tip.tsx'
import { lacksChats, NoChats, WhereChatsAre, whereChatsAre } from './notes/no-chats.tsx'
import { FoldedNotes } from './notes/notes.tsx'
import { RecoveryPreview } from './restore/recovery-preview.tsx'
import { RecoveryProgressLine } from './restore/recovery-progress-line.tsx'
import { RestoredCopies } from './restore/restored-copies.tsx'
import type { BusyKey } from './use-backup-folder.ts'
import { type PanelLinks, useCompanionBackups } from './use-companion-backups.ts'

/**
 * What it inherits is handed on to the hook as a whole; of that, the component itself reads
 * `agentId` alone.
 */
interface CompanionBackupsProps extends PanelLinks {
  name: string
  settings: BackupSettingsInfo
  busy: BusyKey | null
  /** False for a companion that is known only from its backups. */
  canBackUp: boolean
}

export function CompanionBackups({ name, settings, busy, canBackUp, ...links }: CompanionBackupsProps) {
  // `own` is "backup", or begins with "verify-" or "preview-" followed by a backup's id, so the
  // row of that very backup can show that it is being checked.
  const { snapshots, verified, progress, own, error, backUp, check, restore } = useCompanionBackups(links)
  const isBackingUp = own === 'backup'
  // Backing up needs a free tab, a ready folder and a companion that still exists. Checks and
  // previews of kept backups need just the free tab, so backups of a companion that is gone can
  // still be used.
  const cannotBackUp = busy !== null || !settings.ready || !canBackUp
  // An old failure is hidden while a new attempt runs, or it would read as the outcome of that
  // attempt.
  const lastError = isBackingUp ? undefined : settings.lastError[links.agentId]
  // Takes the first entry for the latest, so the list has to come newest first. It is undefined
  // both before the list has arrived and when the list is empty; the header tells these apart with
  // "…" and "Not backed up yet".
  const newest = snapshots?.[0]
  // The provider gives the "no chats" messages inside, here and in the list, the backup that does
  // have them. A restored copy is matched to the result on show by its receipt, so its handover
  // appears in the preview as well.
  return (
    <WhereChatsAre value={whereChatsAre(snapshots ?? [])}>
      <Card as="section" aria-label={name}>
        <header className="grid grid-cols-[minmax(0,1fr)_auto_auto] items-center gap-x-2 gap-y-1">
          <h3 title={name} className="truncate font-medium">
            {name}
          </h3>
          <Button small disabled={cannotBackUp} busy={isBackingUp} onClick={() => backUp(false)}>
            Back up now
          </Button>
          <Button
            small
            look="plain"
            disabled={cannotBackUp}
            title="Re-read every message of every chat, so edits and deletions are caught. Slow for a long history; it also happens by itself once a week."
            onClick={() => backUp(true)}
          >
            Full backup
          </Button>
          <p aria-live="polite" className="col-span-full text-quiet text-sm leading-normal">
            {snapshots ? lastBackupLine(newest) : '…'}
          </p>
        </header>
        {own?.startsWith('preview-') && restore.progress?.phase === 'preview' && (
          <RecoveryProgressLine progress={restore.progress} />
        )}
        {isBackingUp && progress && (
          <p className="truncate text-quiet text-sm tabular-nums">{`${progress.done}/${progress.total} · ${progress.what}`}</p>
        )}
        {lastError && (
          <p className="wrap-anywhere text-bad text-sm leading-normal">
            {`The last backup failed (${messageTime(lastError.at) ?? ''}): ${lastError.message}`}
            <InfoTip text={explainBackupFailure(lastError)} />
          </p>
        )}
        {snapshots && newest && (
          <div>
            {lacksChats(newest) && <NoChats />}
            <FoldedNotes notes={newest.omissions} about="the last backup" />
            <Disclosure summary={`${counted(snapshots.length, 'backup')} kept`}>
              {() => (
                <ul className="ml-5 divide-y divide-line">
                  {snapshots.map(backup => (
                    <KeptBackup
                      key={backup.id}
                      backup={backup}
                      result={verified[backup.id]}
                      isChecking={own === `verify-${backup.id}`}
                      disabled={busy !== null}
                      onCheck={() => check(backup.id)}
                      onPreview={() => restore.preview(backup.id)}
                    />
                  ))}
                </ul>
              )}
            </Disclosure>
          </div>
        )}
        <RestoredCopies copies={restore.copies} disabled={busy !== null} onHandover={restore.readCopies} />
        {canBackUp && settings.ready && <CaptureDiagnostic agentId={links.agentId} />}
        {restore.plan && (
          <RecoveryPreview
            plan={restore.plan}
            result={restore.result}
            handover={restore.copies.find(({ receiptId }) => receiptId === restore.result?.receiptId)}
            onHandover={restore.readCopies}
            busy={busy !== null || restore.isRestoring}
            progress={restore.isRestoring ? restore.progress : null}
            onConfirm={restore.confirm}
            onClose={restore.close}
          />
        )}
        <Failure reveal>{error}</Failure>
      </Card>
    </WhereChatsAre>
  )
}

function lastBackupLine(backup: BackupInfo | undefined): string {
  if (!backup) return 'Not backed up yet'
  // Counts that a backup doesn't name are 0 and still listed: 2 conversations and 1234 messages
  // alone read "2 conversations, 1,234 messages, 0 local memory files, 0 repository files".
  const { conversations = 0, messages = 0, memoryFiles = 0, repositoryFiles = 0 } = backup.counts
  const holds = [
    counted(conversations, 'conversation'),
    countedLarge(messages, 'message'),
    counted(memoryFiles, 'local memory file'),
    counted(repositoryFiles, 'repository file'),
  ]
  return `Last backup ${messageTime(backup.at) ?? ''} · ${holds.join(', ')}`
}
