// What the short, technical notes of a backup mean, in plain words. A note is known by its code, in a backup of an older
// version by its words.
import type { BackupNote, BackupNoteCode, SourceCode } from '../../../bridge/records/backup-notes.ts'
import type { BackupFailure } from '../../../bridge/requests/backups.ts'

/**
 * Closes the explanations of parts that may well succeed next time, and every note that
 * explainBackupNote finds no fixed explanation for. It speaks of a backup that exists, so it
 * doesn't suit a failed attempt.
 */
const TRY_AGAIN = 'The rest of the backup is fine. The next backup tries again.'

/**
 * Shared by two codes, for pictures left out and received pictures left out, so that both give the
 * same advice.
 */
const PICTURES_OFF = `Images from chats weren't saved, because "Include pictures" is off below. Turn it on if you want them kept; backups get bigger.`

/**
 * The Record type makes the compiler ask for words whenever a code is added to BackupNoteCode.
 * 'part-left-out' is excluded because it has no fixed explanation: explainBackupNote looks in the
 * note's text for a read error and otherwise uses a general sentence. The keys also limit which
 * codes OLDER_WORDS may name, so renaming one here means renaming it there.
 */
const EXPLANATIONS: Record<Exclude<BackupNoteCode, 'part-left-out'>, string> = {
  'failed-check':
    "Right after this backup was written, Tallowmere read it back and something didn't match: a piece was missing or damaged, often because the folder was still syncing or the disk was full. It's kept because most of it is usually fine, but don't rely on it alone. The last backup that did pass, if there is one, is kept as well.",
  'no-chats':
    "A restore takes chats from the files in which Letta keeps them, and this backup doesn't have those: the companion was writing in them all the time, or it runs on another computer. What was said is in the backup, but a restored copy begins without any chat.",
  'no-memory':
    "Chats and settings were saved, but none of this companion's memory files. Tallowmere reads memory from the companion's folder on this computer, or downloads it from Ruror Oviva. This companion had nothing to read in either place, which is usual when it runs on your own server. To keep its memory safe, back the memory up on that server as well.",
  'no-memory-here': `This companion's memory isn't kept in a folder on this computer. If it lives in Ruror Oviva, the backup downloads it from there instead, with its history: those are the "repository files" in the summary above. If that says 0, this backup has no memory files, and another note here says so.`,
  'pictures-left-out': PICTURES_OFF,
  'received-pictures-left-out': PICTURES_OFF,
  'configuration-coverage':
    "The backup saves what's needed to rebuild this companion: its model, instructions, tools and other settings. A few things can't be copied, such as passwords and API keys, so you may need to enter those again after a restore. This note is on every backup.",
  'changed-meanwhile':
    'Your companion was busy, usually replying, while the backup ran. The backup keeps everything as it was when it started; anything newer goes into the next backup.',
  'not-atomic':
    "Letta can't pause a companion while it's being backed up. If something changed during the backup, some parts may be a moment newer than others. The next backup catches up; this is normally nothing to worry about.",
  incremental:
    'To save time, this backup reused chats from the last backup and fetched only new messages. If you edited or deleted older messages, press "Full backup" to pick that up. A full backup also runs by itself once a week.',
  'passages-unread':
    "Archival memory is the long-term notes your companion files away with its archival tools. It couldn't be read in full this time, so it was left out rather than saved half-done.",
  'export-unsupported': `A "context export" is an optional single file Letta can make of a companion's whole setup. Ruror Oviva doesn't offer it, for anyone. Nothing is missing because of this: chats, memory and settings are backed up separately.`,
  'export-not-found': `A "context export" is an optional single file Letta can make of a companion's whole setup. Letta had none for this companion. Chats, memory and settings are still backed up separately; this file is only an extra.`,
  'export-failed': `A "context export" is an optional single file Letta can make of a companion's whole setup. It couldn't be fetched this time. Chats, memory and settings are backed up separately. ${TRY_AGAIN}`,
  'repositories-unread': `This companion's memory couldn't be downloaded from Ruror Oviva this time, so this backup has no memory files. Try "Back up now" again; if it keeps happening, let us know.`,
  'repository-incomplete': `Some of this companion's memory couldn't be downloaded from Ruror Oviva this time, so it was left out rather than saved half-done. Try "Back up now" again; if it keeps happening, let us know.`,
  'repository-without-history':
    'The memory files themselves were saved, but not their history of earlier versions. A restore brings back the files as they are now.',
  'repository-without-metadata':
    "Letta didn't say everything about this memory store (for example which version it's at). Its files were saved; a restore may need you to confirm where they belong.",
  'repositories-not-listed':
    "This connection doesn't list memory stores in Ruror Oviva, so none were downloaded. That's normal when the companion runs on this computer or your own server.",
  'schedules-unread': `This companion's scheduled tasks couldn't be listed this time, so they aren't in this backup. ${TRY_AGAIN}`,
  'attachments-unread': `Some files attached to messages couldn't be downloaded. The messages themselves are saved; only those attachments are missing. ${TRY_AGAIN}`,
  'no-active-context':
    "The whole chat is saved, but not Letta's exact list of what the companion currently has in mind for it. After a restore it picks up from its recent messages instead.",
  'links-not-followed':
    "These items in the memory folder point somewhere else on this computer, so the backup didn't follow them, for safety. Everything else in the folder was saved.",
  'memory-history-unread': `The memory files were saved, but their history of earlier versions couldn't be read this time. ${TRY_AGAIN}`,
  'memory-without-history':
    "The memory files were saved, but there's no history of earlier versions to save with them.",
  'memory-read-in-two':
    'The memory files and their history are read one after the other. If the companion changed its memory in between, the two can differ slightly. This note is on every backup of a companion whose memory is on this computer.',
  'nothing-returned': `Letta answered but sent nothing for this part, so it isn't in the backup. ${TRY_AGAIN}`,
  'chat-built-on-earlier':
    'This chat was saved by adding new messages to an earlier backup. Messages edited or deleted before then appear as they were. A full backup refreshes everything.',
  'chat-of-unknown-age':
    "This chat was saved by an older version of Tallowmere, which didn't record how complete the history was. It's still restorable; a new backup records it properly.",
  'header-not-sealed':
    "This backup was made by an older version of Tallowmere, which didn't seal its summary. Its contents are still checked; only the totals shown can't be vouched for.",
  'no-chat-records':
    "This backup doesn't say how complete its chats are, so a restore can't promise every message is there.",
  'integrity-only':
    "The check confirms every saved piece is intact and unchanged. It can't prove the backup holds everything that was ever in Letta, or that a restored companion will pick up exactly where it left off.",
}

/** The words of a note in a backup of an older version, which has no code; the first that fits counts. */
const OLDER_WORDS: [RegExp, keyof typeof EXPLANATIONS][] = [
  [/^This backup didn't pass its own check/, 'failed-check'],
  [/^native-state\/manifest\.json:/, 'no-chats'],
  [/^This backup holds no memory files/, 'no-memory'],
  [/^Memory files aren't on this computer/, 'no-memory-here'],
  [/pictures? left out \(pictures are switched off/, 'pictures-left-out'],
  [/^Configuration coverage:/, 'configuration-coverage'],
  [/^Capture observations: .*changed while the backup ran/, 'changed-meanwhile'],
  [/^Capture is non-atomic/, 'not-atomic'],
  [/^Incremental backup:/, 'incremental'],
  [/^archival\/passages\.json:/, 'passages-unread'],
  [/^agent-files\/.*\[unsupported\]/, 'export-unsupported'],
  [/^agent-files\/.*\[not-found\]/, 'export-not-found'],
  [/^agent-files\//, 'export-failed'],
  [/^Attached history \(repositories on Ruror Oviva\) couldn't be read/, 'repositories-unread'],
  [/^Part of repository ".*" couldn't be read/, 'repository-incomplete'],
  [/^Repository ".*" Git history is unavailable/, 'repository-without-history'],
  [/^Repository ".*" identity\/primary\/permissions\/revision metadata is incomplete/, 'repository-without-metadata'],
  [/^Attached repository inventory was not supplied/, 'repositories-not-listed'],
  [/^Schedules couldn't be read/, 'schedules-unread'],
  [/attachments could not be captured/, 'attachments-unread'],
  [/^Active context for .* was not supplied/, 'no-active-context'],
  [/^Not followed in the memory folder/, 'links-not-followed'],
  [/^Memory history \(git\) couldn't be read/, 'memory-history-unread'],
  [/^Local memory Git history is unavailable/, 'memory-without-history'],
  [/^Local memory working tree and Git bundle were read separately/, 'memory-read-in-two'],
  [/no artifact data was returned/, 'nothing-returned'],
  [/incremental capture built on an earlier backup/, 'chat-built-on-earlier'],
  [/legacy capture has no full-history freshness provenance/, 'chat-of-unknown-age'],
  [/^Legacy snapshot header is not authenticated/, 'header-not-sealed'],
  [/^No conversation metadata is available/, 'no-chat-records'],
  [/^Integrity checks do not prove/, 'integrity-only'],
]

/**
 * Used for notes and for failures alike, so each sentence says only what went wrong. What it means
 * for the backup is added by the caller: a note goes on to say that the rest is fine, a failure
 * that no backup was made.
 */
const FAILED_READS: Record<SourceCode, string> = {
  request_failed: 'Letta answered this request with an error.',
  request_timeout: 'Letta took too long to answer.',
  connection_failed: 'The connection to Letta dropped partway through.',
  invalid_response: "Letta sent back something the backup couldn't make sense of.",
  cursor_missing: "Letta's list came back without the markers the backup uses to page through it.",
  cursor_repeated:
    "Letta's list started repeating itself, so the backup stopped rather than save something incomplete.",
  cursor_stalled: "Letta's list stopped moving forward, so the backup stopped rather than save something incomplete.",
  page_limit: "This was longer than the backup's safety limit.",
  capture_limit: "This was bigger than the backup's safety limit.",
  group_split:
    "One message had more parts than fit in a single page from Letta, so the backup couldn't read it whole and stopped rather than save part of it.",
}

/**
 * Looks at own keys only. A code taken from text can be any lowercase word, and with `in` a text
 * holding "code=constructor" would find the property every object inherits. An undefined key falls
 * back to the default, which is in neither table, so callers can pass a missing code straight in.
 * A true result also narrows the type, which makes the lookup after it type-check.
 */
const isKeyOf = <Key extends string>(table: Record<Key, unknown>, key = ''): key is Key => Object.hasOwn(table, key)

/** A failed read also writes its code into its sentence, which is all that older versions kept of it. */
const codeIn = (text: string) => /code=([a-z_]+)/.exec(text)?.[1]

/**
 * Gives the code that decides everything else about a note. The result is typed as a plain string,
 * so it has to pass isKeyOf before it can index a table.
 */
function codeOf({ text, code }: BackupNote): string | undefined {
  // A stored code wins whatever the text says: a note with code 'incremental' is explained as
  // incremental even if its words speak of a repository that couldn't be read.
  if (code) return code
  // The first match counts, so in OLDER_WORDS the "[unsupported]" and "[not-found]" patterns must
  // stay ahead of the bare "agent-files/" one, which would otherwise take their notes. Trimming
  // matters because most patterns are anchored at the start. A dot doesn't match a line break, so
  // "agent-files/main.af: first line", followed by "[unsupported]" on a second line, ends up as
  // 'export-failed'.
  return OLDER_WORDS.find(([words]) => words.test(text.trim()))?.[1]
}

/**
 * Both tests go through codeOf, so they hold for backups of older versions too, where only the
 * wording tells.
 */
export const isFailedCheckNote = (note: BackupNote) => codeOf(note) === 'failed-check'
export const isNoChatsNote = (note: BackupNote) => codeOf(note) === 'no-chats'

/** Every note that says anything has one. */
export function explainBackupNote(note: BackupNote): string | null {
  // Null is kept for blank notes; a note with any words gets at least the general sentence below.
  if (note.text.trim() === '') return null
  const code = codeOf(note)
  // A fixed explanation comes before any read error in the text. "Part of repository … couldn't be
  // read: code=request_failed" is therefore explained as an incomplete repository, not as a
  // request that failed.
  if (isKeyOf(EXPLANATIONS, code)) return EXPLANATIONS[code]
  // Reached by 'part-left-out' and by older notes that fit no pattern. "skills:
  // [code=request_timeout]" yields request_timeout and so "Letta took too long to answer.",
  // followed by the sentence about trying again. A code that isn't in the table, or none at all,
  // leads to the general sentence.
  const read = codeIn(note.text)
  const happened = isKeyOf(FAILED_READS, read)
    ? FAILED_READS[read]
    : "Part of this companion couldn't be included in this backup."
  return `${happened} ${TRY_AGAIN}`
}

/**
 * Either phrase may stand anywhere in the message. They have to match the wording of stored
 * failures exactly, since a failure without a code has nothing else to be known by.
 */
const UNUSABLE_NAME = /has a name a backup can't hold|has the same name as another one apart from capitals/
/**
 * The name test runs first, and only then is a "code=…" looked for. The result may be undefined,
 * or a word that is no known code; explainBackupFailure copes with both.
 */
const codeOfOlderFailure = (message: string) => (UNUSABLE_NAME.test(message) ? 'unusable-name' : codeIn(message))

/**
 * Always returns a sentence, even for an empty message. The time of the failure is left out of the
 * parameter type because the words don't depend on it, so a caller can explain a failure that has
 * no time yet.
 */
export function explainBackupFailure(failure: Omit<BackupFailure, 'at'>): string {
  // The message is searched only when the code is null or undefined, so "No." with code
  // 'cursor_stalled' is explained by the code.
  const code = failure.code ?? codeOfOlderFailure(failure.message)
  // Handled before the table, as trying again can't help until the file is renamed. The text tells
  // the reader to look in the message for the file's name, so the message has to be on show as
  // well.
  if (code === 'unusable-name') {
    return `One file in this companion's memory has a name that can't be stored safely in a backup, so the backup stopped rather than leave the file out or rename it for you. Rename that file (the message says which one), then press "Back up now". Backups of this companion will keep failing until then; your earlier backups are untouched.`
  }
  const happened = isKeyOf(FAILED_READS, code) ? FAILED_READS[code] : 'Something went wrong partway through.'
  // The three cursor codes share a prefix and mean that paging through a list went wrong, so the
  // advice is a full backup, which starts over. The prefix alone decides: a new code beginning
  // with "cursor_" would get this advice even before it has words in FAILED_READS. Any other code,
  // or none, gets the general advice.
  const next = code?.startsWith('cursor_')
    ? 'Try "Back up now" again; if it keeps failing, press "Full backup", which reads every chat again from the start.'
    : 'Try "Back up now" again; if it keeps failing, let us know.'
  // Puts what happened first, then what is still there, then what to do. For "code=request_failed"
  // it starts with "Letta answered this request with an error." and ends with "let us know."
  return `${happened} This attempt didn't become a backup, and your earlier backups are untouched. ${next}`
}
