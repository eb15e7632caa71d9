import { useContext } from 'react'
import type { BackupNote } from '../../../bridge/records/backup-notes.ts'
import { counted } from '../../ui/counted.ts'
import { Disclosure } from '../../ui/disclosure.tsx'
import { explainBackupNote, isNoChatsNote } from './explanations.ts'
import { groupBackupNotes, groupUnrestoredParts } from './grouping.ts'
import { InfoTip } from './info-tip.tsx'
import { WhereChatsAre } from './no-chats.tsx'

export const NOTE_LIST = 'wrap-anywhere flex list-disc flex-col gap-1 pl-5 text-sm leading-normal'

function Note({ line, source }: { line: string; source: BackupNote }) {
  const whereChatsAre = useContext(WhereChatsAre)
  const explanation = [explainBackupNote(source), isNoChatsNote(source) && whereChatsAre].filter(Boolean).join(' ')
  return (
    <li>
      {line}
      {explanation && <InfoTip text={explanation} />}
    </li>
  )
}

/** Items for a list. */
export const Notes = ({ notes }: { notes: readonly BackupNote[] }) =>
  // biome-ignore lint/suspicious/noArrayIndexKey: two notes may be equal, and they never change places
  groupBackupNotes(notes).map(({ text, source }, index) => <Note key={index} line={text} source={source} />)

interface FoldedNotesProps {
  notes: readonly BackupNote[]
  /** What they are notes about. */
  about?: string
  /** In place of the title that counts them. */
  label?: string
}

export function FoldedNotes({ notes, about = 'this backup', label }: FoldedNotesProps) {
  const count = groupBackupNotes(notes).length
  if (count === 0) return null
  return (
    <Disclosure summary={label ?? `${counted(count, 'note')} about ${about}`}>
      {() => (
        <ul className={`${NOTE_LIST} mt-1 mb-2 ml-4 text-warn`}>
          <Notes notes={notes} />
        </ul>
      )}
    </Disclosure>
  )
}

/** Items for a list of what a restore leaves out. */
export const Unrestored = ({ parts }: { parts: readonly { path: string; reason: string }[] }) =>
  groupUnrestoredParts(parts).map(({ text }) => <li key={text}>{text}</li>)
