/*
 * Turns the end of a long request into one sentence, a flag for failure and, for backups and
 * handovers, the settings tab to open. The request picks an entry from a table built anew for the
 * given name, and the end decides which half of that entry is used.
 */
import type { LongRequest, LongWork, WorkEnd } from '../../bridge/records/long-work.ts'
import { NEEDS_NEW_COPY } from '../backups/restore/handover-advice.ts'
import { countedLarge } from '../ui/counted.ts'

interface Words {
  /** The whole sentence. */
  done: (value: unknown) => string
  /** What didn't happen; the reason follows. */
  failed: string
  /** The tab of the settings where more stands. */
  settings?: string
}

/**
 * The casts check nothing: an import must answer with `conversations` and a skill with `name`. The
 * other entries ignore the value.
 */
const wordsFor = (name: string): Record<LongRequest, Words> => ({
  runHistoryImport: {
    done: value =>
      `${countedLarge((value as { conversations: number }).conversations, 'conversation')} imported for ${name}.`,
    failed: `The import for ${name} didn't finish.`,
  },
  createAgent: { done: () => `${name} was created.`, failed: `${name} wasn't created.` },
  installSkill: {
    done: value => `The skill "${(value as { name: string }).name}" was added.`,
    failed: "The skill wasn't added.",
  },
  restoreBackupCopy: {
    done: () => 'The backup was restored as a copy, which is not in use yet.',
    failed: "The restore didn't finish.",
    settings: 'backups',
  },
  confirmRecoveryHandover: {
    done: () => 'The handover has ended. Its journal says what was done.',
    failed: "The handover didn't finish.",
    settings: 'backups',
  },
  resumeRecoveryHandover: {
    done: () => 'The handover has ended. Its journal says what was done.',
    failed: "The handover didn't finish.",
    settings: 'backups',
  },
  rollbackRecoveryHandover: {
    done: () => 'The rollback has ended. Its journal says what was done.',
    failed: "The rollback didn't finish.",
    settings: 'backups',
  },
})

/** How work ended, for a person who is elsewhere by now. */
export function endOfWork({ request }: LongWork, end: WorkEnd, name = 'Your agent') {
  const { done, failed, settings } = wordsFor(name)[request]
  // A restore answers with its failure.
  const { ok = true, error } = end.ok ? ((end.value ?? {}) as { ok?: boolean; error?: string }) : end
  // An answer without `ok`, or no answer, counts as success; `{ ok: false, error: 'Disk full.' }`
  // goes on to the failure below.
  if (ok) return { text: done(end.ok ? end.value : undefined), failed: false, settings }
  const isOutdated = !end.ok && end.reason === 'source-changed'
  // A missing error is dropped, so that `failed` stands alone without a trailing space.
  return { text: [failed, isOutdated ? NEEDS_NEW_COPY : error].filter(Boolean).join(' '), failed: true, settings }
}
