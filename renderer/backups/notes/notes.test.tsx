/*
 * Checks the wording of backup notes and failures, the grouping of equal notes and parts, the
 * short form of sizes, and where a tip is placed. Most cases call the functions directly with
 * small inputs; only the list of unrestored parts is rendered.
 */
import { render } from '@testing-library/react'
import { expect, test } from 'vitest'
import { bytes } from '../byte-size.ts'
import { explainBackupFailure, explainBackupNote } from './explanations.ts'
import { groupBackupNotes, groupPartsByKind } from './grouping.ts'
import { Unrestored } from './notes.tsx'
import { tipPlace } from './tip-place.ts'

// The third row has a line break before "[unsupported]", so it must fall to the general export
// text. The last uses a name every object inherits, which must not count as a code.
test.each([
  ['2 pictures left out (pictures are switched off for backups).', 'Images from chats'],
  ['agent-files/main.af: Raw Cloud context export unavailable [unsupported]: …', "doesn't offer it, for anyone"],
  ['agent-files/main.af: first line\n[unsupported]', "It couldn't be fetched this time."],
  ['Part of repository "a "b"" couldn\'t be read: code=request_failed', "Some of this companion's memory"],
  ['skills: [code=request_timeout]', 'Letta took too long to answer. The rest of the backup is fine.'],
  ['skills: [code=constructor]', "Part of this companion couldn't be included"],
])('of an older backup: %s', (text, words) => {
  // The added space shows that the anchored patterns see trimmed text.
  expect(explainBackupNote({ text: ` ${text}` })).toContain(words)
})

test('a note that has a code is known by it, whatever it says', () => {
  const text = 'Part of repository "a" couldn\'t be read: code=request_failed'
  expect(explainBackupNote({ text, code: 'incremental' })).toMatch(/^To save time/)
  expect(explainBackupNote({ text: 'It broke.', code: 'part-left-out' })).toMatch(/^Part of this companion/)
  expect(explainBackupFailure({ message: 'No.', code: 'cursor_stalled' })).toMatch(/stopped moving .*"Full backup"/)
})

test('a failure is explained with what to do next', () => {
  expect(explainBackupNote({ text: ' ' })).toBeNull()
  expect(explainBackupFailure({ message: 'The memory file "a" has a name a backup can\'t hold.' })).toContain(
    'Rename that file',
  )
  expect(explainBackupFailure({ message: 'code=request_failed' })).toMatch(/^Letta answered .* let us know\.$/)
  expect(explainBackupFailure({ message: '' })).toMatch(/^Something went wrong partway through\./)
})

test('notes about many items are one, where the first stood', () => {
  // Equal words in another folder stay apart, and notes without a folder are never merged, even
  // when equal.
  const notes = ['attachments/a: Gone.', 'Plain.', 'attachments/b: Gone.', 'Plain.', 'memory/b: Gone.']
  expect(groupBackupNotes(notes.map(text => ({ text }))).map(({ text }) => text)).toEqual([
    '2 files: Gone.',
    'Plain.',
    'Plain.',
    'memory/b: Gone.',
  ])
  // Makes p0 and p2 of kind "a" and p1 of kind "b".
  const parts = [...'aba'].map((word, index) => ({ path: `p${index}`, kind: word, reason: word }))
  expect(groupPartsByKind(parts).map(({ text }) => text)).toEqual(['2 pieces · a', 'p1 · b'])
  // The text of the two list items runs together here.
  expect(render(<Unrestored parts={parts} />).container.textContent).toBe('2 pieces: ap1: b')
})

test('sizes are short, and a tip stays inside the window', () => {
  expect([1023, 1024, 1536, 2 ** 20, 2 ** 30].map(bytes).join()).toBe('1023 B,1 KB,2 KB,1.0 MB,1.00 GB')
  const at = (left: number, top: number, innerWidth = 1000) =>
    tipPlace({ left, top, width: 20, bottom: top + 20 }, { innerWidth, innerHeight: 800 })
  // Centred under the button: its middle is 500, less half of 320 gives 340.
  expect(at(490, 100)).toEqual({ width: 320, left: 340, top: 128 })
  // Near the lower right corner the tip goes above, and its left edge stops at 1000 - 320 - 12 =
  // 668.
  expect(at(970, 700)).toEqual({ width: 320, left: 668, bottom: 108 })
  // A 300 pixel window leaves 300 - 2 × 12 = 276 for the width.
  expect(at(0, 0, 300)).toMatchObject({ width: 276, left: 12 })
})
