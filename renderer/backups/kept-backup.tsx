/*
 * Draws one backup as a list item, with its time, size, notes and two actions, and the outcome of
 * its last check underneath. It holds no state: the parent passes in the result and the flags and
 * is told of clicks through callbacks. CheckResult turns the result into a headline, a list of
 * faults and a list of warnings.
 */
import type { BackupCheck, BackupInfo } from '../../bridge/requests/backups.ts'
import { Button } from '../ui/button.tsx'
import { counted } from '../ui/counted.ts'
import { announceWords } from '../ui/keyboard/announce.ts'
import { messageTime } from '../ui/relative-time.ts'
import { bytes } from './byte-size.ts'
import { isFailedCheckNote } from './notes/explanations.ts'
import { lacksChats, NoChats } from './notes/no-chats.tsx'
import { FoldedNotes, NOTE_LIST, Notes } from './notes/notes.tsx'

interface KeptBackupProps {
  backup: BackupInfo
  /** Of its last check. */
  result: BackupCheck | undefined
  /**
   * Changes only the button's wording; it is `disabled` that blocks both buttons.
   */
  isChecking: boolean
  disabled: boolean
  onCheck(): void
  onPreview(): void
}

/**
 * The "didn't pass its check" mark comes from the notes stored with the backup, not from `result`,
 * so the two can differ. A backup without a message count shows 0.
 */
export const KeptBackup = ({ backup, result, isChecking, disabled, onCheck, onPreview }: KeptBackupProps) => (
  <li className="py-2 text-sm">
    <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
      <time dateTime={backup.at} className="font-medium">
        {messageTime(backup.at)}
      </time>
      <span className="text-quiet">{`${(backup.counts.messages ?? 0).toLocaleString()} messages · ${bytes(backup.bytes)}`}</span>
      {backup.omissions.some(isFailedCheckNote) && <span className="text-bad">didn't pass its check</span>}
      <div className="ml-auto flex gap-2">
        <Button small look="plain" disabled={disabled} onClick={onCheck}>
          {isChecking ? 'Checking…' : 'Check'}
        </Button>
        <Button small disabled={disabled} onClick={onPreview}>
          Preview recovery
        </Button>
      </div>
    </div>
    {lacksChats(backup) && <NoChats />}
    <FoldedNotes notes={backup.omissions} />
    {result && <CheckResult {...result} />}
  </li>
)

/**
 * The colour and headline follow `ok` alone, while the faults are listed whenever there are any.
 */
function CheckResult({ ok, checked, missing, corrupt, semanticErrors, warnings }: BackupCheck) {
  // The prefixes also keep the list keys apart when one path is both missing and damaged. Semantic
  // errors go in as they are.
  const faults = [
    ...missing.map(path => `Missing: ${path}`),
    ...corrupt.map(path => `Damaged: ${path}`),
    ...semanticErrors,
  ]
  return (
    <div className="mt-1 flex flex-col gap-1.5 rounded-box bg-panel p-3">
      <p role="status" ref={announceWords} className={`font-medium ${ok ? 'text-good' : 'text-bad'}`}>
        {ok
          ? `Integrity checked · ${checked} pieces`
          : `${missing.length} missing, ${corrupt.length} damaged, ${counted(semanticErrors.length, 'semantic error')}`}
      </p>
      <p className="text-quiet">Integrity checking does not guarantee complete recovery.</p>
      {faults.length > 0 && (
        <ul className={`${NOTE_LIST} text-bad`}>
          {faults.map(fault => (
            <li key={fault}>{fault}</li>
          ))}
        </ul>
      )}
      <ul className={`${NOTE_LIST} text-warn`}>
        <Notes notes={warnings} />
      </ul>
    </div>
  )
}
