/*
 * Saves real archives and plain files to a temporary folder and reads them back with readExport.
 * The damaged ones are made from a good zip by changing bytes at known places, so each reaches one
 * particular check.
 */
import { hash } from 'node:crypto'
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../../platform/temporary-folder.fixture.ts'
import { zipOf } from '../fixture/exports.ts'
import { readExport } from './read-export.ts'

function saved(name: string, content: string | Buffer): string {
  const file = join(temporaryFolder(), name)
  writeFileSync(file, content)
  return file
}

test('the first conversations file of an archive counts, and any other file is one itself', async () => {
  const names = {
    'shared_conversations.json': '1',
    'xx/odd': '2',
    'In/Conversations.JSON': '["ü"]',
    'conversations.json': '4',
  }
  // The name is changed in the finished bytes to one of equal length, so that the offsets in the
  // archive still hold. Latin1 turns each byte into one character and back without loss.
  const zip = Buffer.from((await zipOf(names)).toString('latin1').replaceAll('xx/odd', '../odd'), 'latin1')
  // The digest is that of the JSON bytes, so the zip and the plain file give the same.
  const read = { data: ['ü'], sha256: hash('sha256', '["ü"]') }
  expect(await readExport(saved('export.ZIP', zip))).toEqual(read)
  expect(await readExport(saved('export.txt', '["ü"]'))).toEqual(read)
})

// The parts stand in the archive as 10 and then 2. Both the data and the digest follow the
// numbers.
test('a long history comes in several files, which count as one', async () => {
  const parts = { 'a/conversations-010.json': '[3]', 'a/conversations-002.json': '[1,2]', 'chat.html': '' }
  expect(await readExport(saved('export.zip', await zipOf(parts)))).toEqual({
    data: [1, 2, 3],
    sha256: hash('sha256', '[1,2][3]'),
  })
})

/**
 * About 2,500 bytes, so that a declared size of 10 is too small and one of 2 ** 20 too large.
 */
const TEXT = JSON.stringify(['word '.repeat(500)])
/** Where the archive lists its entry: the declared size stands 24 bytes further on. */
const listing = (zip: Buffer) => zip.indexOf('PK\x01\x02')
const declare = (size: number) => (zip: Buffer) => zip.writeUInt32LE(size, listing(zip) + 24)
const UNREADABLE = "Couldn't read the conversations file in that zip."

// The end record of a zip without a comment is 22 bytes long, and a name in the list begins 46
// bytes into its entry. The changed word is stored uncompressed so that it can be found; length
// and JSON stay valid, and only the checksum gives it away.
test.each<[string, (zip: Buffer) => unknown, string, boolean?]>([
  ['without its end', zip => zip.fill(0, zip.length - 22), "Couldn't open that zip file."],
  ['with a broken list', zip => zip.write('XX', listing(zip)), "That zip file is damaged and can't be read."],
  ['with other files', zip => zip.write('k', listing(zip) + 46), 'That zip has no conversations.json.'],
  ['that declares too much', declare(2 ** 30 + 1), 'The conversations file in that export is too large (over 1 GB).'],
  ['that holds more than it declares', declare(10), UNREADABLE],
  ['that holds less than it declares', declare(2 ** 20), UNREADABLE],
  ['with broken data', zip => zip.fill(255, 50, 70), UNREADABLE],
  ['with a changed word', zip => zip.write('ward', zip.indexOf('word')), UNREADABLE, false],
])('an archive %s', async (_, damage, message, compress = true) => {
  const zip = await zipOf({ 'conversations.json': TEXT }, compress)
  damage(zip)
  await expect(readExport(saved('export.zip', zip))).rejects.toThrow(message)
})

test.each([
  [5, "That file isn't valid JSON."],
  [2 ** 29, 'That export is too large for Tallowmere to read (its conversations file is over about 500 MB).'],
  [2 ** 30 + 1, 'That file is too large (over 1 GB).'],
])('a file of %d bytes', { timeout: 120_000 }, async (size, message) => {
  const file = saved('conversations.json', TEXT)
  // This cuts the file at 5 bytes, in the middle of the JSON, and fills it up with zero bytes for
  // the larger sizes. 2 ** 29 bytes pass the limit on the file but are too many for one string.
  truncateSync(file, size)
  await expect(readExport(file)).rejects.toThrow(message)
})
