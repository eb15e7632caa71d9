/*
 * Runs RecoveryFences on a real file and checks what it answers as well as what it leaves on the
 * disk: text, mode bits and neighbouring files. The path lies one folder deeper than the temporary
 * folder, so the first write has to create `data`. The first test takes one companion through its
 * whole course, and each step there builds on the file left by the one before. Damaged and older
 * contents are put in place with `writeDurable`, which has a test of its own at the end.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { writeDurable } from '../system/durable-file.ts'
import { RecoveryFences } from './recovery-fences.ts'

let folder: string
let path: string
let fences: RecoveryFences

beforeEach(() => {
  folder = temporaryFolder()
  path = join(folder, 'data', 'recovery-fences.json')
  // Without a second argument no companion counts as a foreign copy, so the file alone decides.
  fences = new RecoveryFences(path)
})

const FENCED = /fenced for recovery/
const AUTOMATIC = 'Automatic turns are disabled for this recovery copy.'

test('a recovery copy is locked, may then chat with the person, and is free after its handover', () => {
  fences.assertRecoveryAdmission('wren')
  expect(() => fences.allowManualRecovery('wren')).toThrow('This is not a fenced recovery copy.')

  fences.fenceAgentForRecovery('wren')
  const locked = readFileSync(path, 'utf8')
  // Locking a locked copy returns before it saves. A second save would bring a new `since`.
  fences.fenceAgentForRecovery('wren')
  expect(readFileSync(path, 'utf8')).toBe(locked)
  expect(() => fences.assertRecoveryAdmission('wren')).toThrow(FENCED)
  fences.assertRecoveryAdmission('ana')

  fences.allowManualRecovery('wren')
  fences.assertRecoveryAdmission('wren')
  expect(fences.isManualOnlyRecovery('wren')).toBe(true)
  expect(() => fences.assertRecoveryAutomationAdmission('wren')).toThrow(AUTOMATIC)
  expect(JSON.parse(readFileSync(path, 'utf8')).wren.since).toBe(JSON.parse(locked).wren.since)

  // Now the mode is manual-only, so the call does save: the copy is locked again, with a new
  // `since`.
  fences.fenceAgentForRecovery('wren')
  expect(() => fences.assertRecoveryAdmission('wren')).toThrow(FENCED)
  fences.unfenceAgentForRecovery('wren')
  fences.assertRecoveryAutomationAdmission('wren')
  // Removing the last fence leaves an empty object, not a missing file.
  expect(readFileSync(path, 'utf8')).toBe('{}')
  // The mask drops the file type from the mode: 0o100600 becomes 0o600.
  expect([readdirSync(join(folder, 'data')), statSync(path).mode & 0o777]).toEqual([['recovery-fences.json'], 0o600])
})

// In order: an array, null, text that breaks off, an entry without `since`, and an unknown mode.
// The damage in ana's entry stops wren too, because the file is parsed as a whole.
test.each(['[]', 'null', '{"ana":', '{"ana":{"mode":"locked"}}', '{"ana":{"since":"1","mode":"open"}}'])(
  'with the damaged file %s nobody starts, and it stays as it is',
  content => {
    writeDurable(path, content)
    const refusal = 'Recovery admission state cannot be read; refusing to start a turn.'
    expect(() => fences.assertRecoveryAdmission('wren')).toThrow(refusal)
    // Fencing loads before it saves, so it fails before it could overwrite what is there.
    expect(() => fences.fenceAgentForRecovery('wren')).toThrow(refusal)
    expect(readFileSync(path, 'utf8')).toBe(content)
  },
)

test('an entry without a mode is locked, and an empty id is no companion', () => {
  writeDurable(path, '{"ana":{"since":"2026-01-01T00:00:00.000Z"}}')
  expect(() => fences.assertRecoveryAdmission('ana')).toThrow(FENCED)
  expect(() => fences.fenceAgentForRecovery('')).toThrow('Invalid recovery agent ID')
})

test('a durable write makes its folder, and leaves nothing beside the file when it fails', () => {
  writeDurable(path, 'one')
  writeDurable(path, Buffer.from('two'))
  expect(readFileSync(path, 'utf8')).toBe('two')
  expect([statSync(join(folder, 'data')).mode & 0o777, statSync(path).mode & 0o777]).toEqual([0o700, 0o600])
  writeFileSync(join(folder, 'file'), '')
  // The target is a folder, which a file can't replace.
  expect(() => writeDurable(join(folder, 'data'), 'not a file')).toThrow()
  expect(readdirSync(folder).sort()).toEqual(['data', 'file'])
})
