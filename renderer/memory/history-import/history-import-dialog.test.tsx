/*
 * Drives the import dialog through the opened memory screen, with bridge replies standing in for
 * the file chooser and the import itself. Each test starts from one made-up preview, changed where
 * needed, and reads the dialog's text, its buttons and the recorded calls. Covered are a full
 * import, an upload that fails and is tried again, exports with nothing to import, and a pause of
 * the sync.
 */
import { fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { HistoryImportPreview, HistoryImportResult } from '../../../bridge/requests/history-import.ts'
import type { Replies } from '../../store/fixture/bridge.ts'
import { after, button, failure, press, type } from '../../ui/fixture/screen.tsx'
import { openFiles } from '../fixture/memory-screen.tsx'

/**
 * All but one conversation and one message are archived, so leaving the archive out gives 1200 -
 * 1199 = 1 and 2431 - 2430 = 1 and reaches the singular wording. `hidden` is 0 so that its absence
 * from the list of omissions can be seen.
 */
const PREVIEW: HistoryImportPreview = {
  ...{
    token: 't',
    source: 'chatgpt',
    sourceLabel: 'ChatGPT',
    fileName: 'export.zip',
    supported: true,
    destination: 'local',
  },
  ...{ conversations: 1200, messages: 2431, files: 1300, alreadyImported: 2, archived: 1199, archivedMessages: 2430 },
  ...{ firstDate: '2023-01-01', lastDate: '2024-05-03', attributionNote: 'Who.', branchNote: 'Branches.' },
  omitted: { systemOrTool: 3, hidden: 0, empty: 1, images: 1, otherBranches: 4 },
  sample: [{ title: 'Bees', date: null, messages: 2 }],
}
const RESULT: HistoryImportResult = { written: 0, unchanged: 9, conversations: 1200, files: 1300 }

const shown = () => screen.getByRole('dialog').textContent
const ENTRY = 'Import past conversations…'

/**
 * Opens the dialog and goes as far as the preview. `change` overrides fields of the preview, and
 * `replies` may replace the chooser's reply as well, since it is spread last.
 */
async function previewOf(change: Partial<HistoryImportPreview> = {}, replies: Replies = {}) {
  const opened = await openFiles([], { chooseHistoryImport: () => ({ ...PREVIEW, ...change }), ...replies })
  await press(ENTRY)
  await press('Choose export file')
  return opened
}

test('an export is looked at and imported, and the next time begins with the same choices', async () => {
  const { calls } = await previewOf({}, { runHistoryImport: () => RESULT })
  for (const text of [
    'ChatGPT export · export.zip1,200 conversations, 2,431 messages, from 2023-01-01 to 2024-05-03.',
    "2 conversations are already in memory; importing again won't duplicate them.",
    "Left out, as they weren't part of what you saw: 3 system or tool messages, 1 empty message.1 image noted as [image]",
    "4 messages sit on versions you edited or regenerated away and aren't brought across. Branches.Who.",
    'undatedBees2 messages',
  ]) {
    expect(shown()).toContain(text)
  }
  // The label carries the archive's own count, which stays the same while the totals above it
  // shrink.
  await after(() => fireEvent.click(screen.getByText('Include archived chats (1,199)')))
  expect(shown()).toContain('1 conversation, 1 message, from')
  type('Your name in these chats', ' Ada ')
  await press('Import 1 conversation')
  // The name goes out trimmed, although the field keeps its spaces, as the check after reopening
  // shows.
  expect(calls('runHistoryImport')).toEqual([['t', { personName: 'Ada', includeArchived: false }]])
  // The sentence takes its number from the result and not from the preview's counts, hence 1,200
  // after a button that said 1. With `written` at 0 it adds that nothing was new.
  expect(shown()).toContain(
    "Done: 1,200 conversations are in anna's memory under history/ (nothing new: they were all there already). anna will find them when they're relevant.",
  )

  await after(() => fireEvent.click(screen.getByText('Close')))
  await press(ENTRY)
  await press('Choose export file')
  // Closing drops the preview and the result, so the file is chosen again, but the name and the
  // unticked archive are kept.
  expect(screen.getByLabelText<HTMLInputElement>('Your name in these chats').value).toBe(' Ada ')
  button('Import 1 conversation')
})

test("an upload shows how far it is, can't be dismissed, and may be tried again", async () => {
  let upload = Promise.withResolvers<HistoryImportResult>()
  const { emit, calls } = await previewOf({ destination: 'cloud' }, { runHistoryImport: () => upload.promise })
  expect(shown()).toContain('anna lives on Ruror Oviva, so this goes into a read-only history folder')
  await press('Import 1,200 conversations')
  // More done than the total, to show that the count is capped: 2000 of 1303 reads as 1,303 of
  // 1,303.
  await after(() => emit({ type: 'history.progress', done: 2000, total: 1303 }))
  await after(() => fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' }))
  // Finding these buttons also proves that Escape did not close the dialog.
  expect(['Uploading 1,303 of 1,303…', 'Cancel', 'Choose another file'].map(name => button(name).disabled)).toEqual([
    true,
    true,
    true,
  ])
  await after(() => upload.reject(new Error('It stopped.')))
  expect(failure()).toBe('It stopped.')

  // The reply reads `upload` when it is called, so the new promise has to be in place before the
  // button is pressed again.
  upload = Promise.withResolvers()
  await press('Import 1,200 conversations')
  // The second try starts without the old failure and without the first try's progress.
  expect([failure(), button('Importing…').disabled]).toEqual([undefined, true])
  await after(() => upload.resolve({ ...RESULT, written: 1 }))
  expect(shown()).toContain("are in anna's history folder on Ruror Oviva. anna will")
  // With no name typed, the request has no `personName` at all.
  expect(calls('runHistoryImport')[1]).toEqual(['t', { includeArchived: true }])
})

// Either reason alone disables the import button, but only the unsupported one brings up the
// notice. The pattern fits both "Import 1,200 conversations" and "Import 0 conversations".
test.each([{ supported: false, destination: null }, { conversations: 0 }])('nothing to import: %j', async change => {
  const { replies } = await previewOf(change)
  expect(button(/^Import [\d,]+ conv/).disabled).toBe(true)
  expect(shown().includes("This agent can't take an import from here")).toBe('supported' in change)
  await press('Choose another file')
  replies.chooseHistoryImport = () => Promise.reject(new Error("That file isn't valid JSON."))
  await press('Choose export file')
  expect(failure()).toBe("That file isn't valid JSON.")
  // A null reply means no file was chosen. It clears the earlier failure and leaves the dialog
  // ready for another try.
  replies.chooseHistoryImport = () => null
  await press('Choose export file')
  expect([failure(), button('Choose export file').disabled]).toEqual([undefined, false])
})

// The second half matters most: lifting the pause must not bring back a dialog that was open when
// it began.
test('a pause of the sync closes the dialog for good', async () => {
  const { becomes } = await previewOf()
  await becomes([], { syncPaused: true })
  expect([screen.queryByRole('dialog'), button(ENTRY).disabled]).toEqual([null, true])
  await becomes([])
  expect(screen.queryByRole('dialog')).toBeNull()
})
