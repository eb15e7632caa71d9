/*
 * Drives the history registry over real files in temporary folders and reads back what it saved.
 * `registryOn` builds a registry from some file content and a function that supplies receipts, so
 * a test can damage either side. The last test needs no file: it checks the filter that picks
 * history chats out of conversion mappings.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { type HistoryEvidence, HistoryRegistry, historyVolumesFromMappings } from './history-registry.ts'

const RECEIPTS = [
  { agentId: 'copy', conversationIds: ['old'] },
  { agentId: 'other', conversationIds: [] },
]
const unreadable = () => {
  throw new Error('A receipt is damaged.')
}

/**
 * With null content no file is made, though the registry still gets its path. `saved` reads the
 * file anew at each call.
 */
function registryOn(content: string | null, evidence: () => HistoryEvidence[]) {
  const file = join(temporaryFolder(content === null ? {} : { 'history.json': content }), 'history.json')
  const registry = new HistoryRegistry()
  registry.configureHistoryRegistry(file, evidence)
  return { registry, file, saved: () => JSON.parse(readFileSync(file, 'utf8')) }
}

test('no file is made for nothing, and what the receipts know joins the file at its next save', () => {
  // Only the receipt without conversations is left, so there is nothing to save.
  const empty = registryOn(null, () => RECEIPTS.slice(1))
  expect([empty.registry.isRecordedHistoryVolume('old'), existsSync(empty.file)]).toEqual([false, false])

  const { registry, saved } = registryOn('{"version":1,"agents":{"first":["a"]}}', () => RECEIPTS)
  expect(['a', 'old', 'new'].map(id => registry.isRecordedHistoryVolume(id))).toEqual([true, true, false])
  // `old` was answered from the receipts, yet a readable file isn't rewritten by a question.
  expect(saved().agents).toEqual({ first: ['a'] })
  registry.recordHistoryVolumes('copy', ['new', 'old'])
  registry.recordHistoryVolumes('copy', ['new'])
  // `old` came from the receipts and `new` from the first call; the repeats add nothing.
  expect(saved()).toEqual({ version: 1, agents: { first: ['a'], copy: ['old', 'new'] } })

  // A readable file is enough even when the receipts throw.
  expect(registryOn('{"version":1,"agents":{"b":["a"]}}', unreadable).registry.isRecordedHistoryVolume('a')).toBe(true)
  expect(() => new HistoryRegistry().recordHistoryVolumes('copy', ['a'])).toThrow('History registry is not configured.')
})

test.each([
  ['[]', "it doesn't have the expected shape"],
  ['{"version":1,"agents":{"a":[""]}}', "it doesn't have the expected shape"],
  ['{', "it isn't valid JSON"],
  [null, "the recovery receipts couldn't be read or the repaired record couldn't be saved"],
])('%s is repaired from the receipts, or else nothing is answered until the next start', (content, reason) => {
  const repaired = registryOn(content, () => RECEIPTS)
  expect(repaired.registry.isRecordedHistoryVolume('old')).toBe(true)
  expect(repaired.saved()).toEqual({ version: 1, agents: { copy: ['old'] } })

  let evidence: () => HistoryEvidence[] = unreadable
  const { registry } = registryOn(content, () => evidence())
  expect(() => registry.isRecordedHistoryVolume('any')).toThrow(`can't be read (${reason}), so nothing is sent`)
  // The receipts work again, but the first failure sticks to this registry.
  evidence = () => RECEIPTS
  expect(() => registry.recordHistoryVolumes('copy', ['a'])).toThrow(reason)
})

test('only chats that the conversion named as history count', () => {
  // Just the first has exactly 24 lowercase hex digits.
  const ids = ['a'.repeat(24), 'a'.repeat(23), 'a'.repeat(25), 'A'.repeat(24)]
  const mappings = ids.map(id => ({ kind: 'conversation', originalId: `history-${id}`, destinationId: id }))
  expect(historyVolumesFromMappings([...mappings, { ...mappings[0]!, kind: 'message' }])).toEqual([ids[0]])
})
