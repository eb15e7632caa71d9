import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import {
  AGENT,
  capture,
  MAIN,
  newStore,
  type Pieces,
  picture,
  plantSnapshot,
  playedSources,
} from '../../../backup/fixture/store.ts'
import { playedDestination } from '../../fixture/destination.ts'
import type { RestoreDestination } from '../destination.ts'
import { previewRestoreAsync } from '../offers.ts'
import { groupReasons } from './conversion-summary.ts'
import type { ConversionChoices } from './prepared-restore.ts'

async function planOf(pieces: Pieces, change: Partial<RestoreDestination> = {}) {
  const store = newStore()
  const { id } = await plantSnapshot(store, pieces)
  return previewRestoreAsync(store, AGENT, id, playedDestination(change).destination)
}

const memory = (...paths: string[]): Pieces => paths.map(path => [`memory/${path}`, 'memory', path])
const agent = (record: object): Pieces => [['agent.json', 'agent', JSON.stringify(record)]]
const shared = (id: string, change: object = {}) => ({
  ...{ id, name: id, isPrimary: false, permissions: 'read', root: `repositories/${id}`, files: [] },
  ...change,
})
const repositories = (...records: object[]): Pieces => [['repositories.json', 'records', JSON.stringify(records)]]

test.for<[string, Pieces]>([
  ['Conflicting memory destination: notes.md', memory('Notes.md', 'notes.md')],
  ['Conflicting memory destination: a/b', memory('a', 'a/b')],
  ['Conflicting memory destination: A', memory('a/b/c', 'A')],
  ['Unsafe backup path: memory/nul.txt', memory('nul.txt')],
  [
    'Model handle is unsafe; provider URLs and credentials are not restored.',
    agent({ model: 'https://me:key@host/m' }),
  ],
  ['Native state: Invalid native state manifest', [['native-state/manifest.json', 'native-state', '{}']]],
  ['Agent file: Invalid main agent-file kind', [['agent-files/main.af', 'other', '{}']]],
  ['Repository has no safe file prefix', repositories(shared('a', { root: 'repositories/../memory' }))],
  ['Overlapping repository prefixes', repositories(shared('a'), shared('b', { root: 'repositories/A/inner' }))],
  ['Repository relationship must be explicit', repositories(shared('a', { isPrimary: undefined }))],
  ['Shared repository references unavailable file', repositories(shared('a', { files: ['repositories.json'] }))],
  ['Shared repository history unavailable', repositories(shared('a', { bundlePath: 'repositories.json' }))],
  ['Multiple primary repositories cannot be restored safely', repositories({ isPrimary: true }, { isPrimary: true })],
])('%s', async ([blocker, pieces]) => {
  expect((await planOf(pieces)).blockers).toEqual([blocker])
})

test('every piece is either supported or left behind with its reason', async () => {
  const files = ['repositories/a/note.md', 'repositories/a/scripts/run.sh']
  const pieces: Pieces = [
    ...memory('a.md', '.git/hooks/post-commit'),
    ['memory.git.bundle', 'memory-history', 'bundle'],
    ...files.map((path): Pieces[number] => [path, 'repository', path]),
    ...repositories(shared('a', { files })),
    ['schedules.json', 'schedules', '[]'],
  ]
  const plan = await planOf(pieces, { capabilities: {} })
  expect(plan).toMatchObject({ blockers: [], contextCoverage: 'archive-only', gitAncestry: 'inert' })
  expect(plan.supportedParts.map(({ path }) => path)).toEqual([
    'memory/a.md',
    'memory.git.bundle',
    files[0],
    'repositories.json',
  ])
  expect(plan.unrestoredParts.map(({ path }) => path)).toEqual([
    ...['memory/.git/hooks/post-commit', files[1], 'schedules.json'],
    ...['git-ancestry', 'active-context'],
  ])
})

test('a restore needs room for three times what it writes, and some more', async () => {
  const pieces: Pieces = [['memory/large.md', 'memory', Buffer.alloc(2 ** 20)]]
  const withFree = async (mib: number) => (await planOf(pieces, { freeBytes: async () => mib * 2 ** 20 })).blockers
  expect(await withFree(259)).toEqual([])
  expect(await withFree(258)).toEqual([expect.stringContaining('it needs about 259 MB and 258 MB is free.')])
})

test('a compromise of a conversion blocks until it is accepted, and is then named', async () => {
  const store = newStore()
  const sources = playedSources([{ ...picture('PNG', 'm1'), date: '2026-01-01T00:00:00.000Z' }], {
    agent: { id: AGENT, name: 'Wren', model: 'a/b' },
    listConversations: async () => [
      { id: MAIN, title: 'Main chat', archived: false, main: true, context: { in_context_message_ids: ['m1'] } },
    ],
  })
  const { id } = await capture(store, sources)
  const { destination } = playedDestination({ capabilities: { nativeState: true } })
  const planWith = (choices: ConversionChoices) =>
    previewRestoreAsync(store, AGENT, id, destination, undefined, choices)
  expect((await planWith({})).blockers[0]).toMatch(/^Main chat: /)
  expect(await planWith({ fallbacks: true })).toMatchObject({
    ...{ blockers: [], contextCoverage: 'translated-native' },
    omissions: expect.arrayContaining([
      { text: 'Restored without pictures: 1 picture(s) shown as placeholders, 1 of them in active windows.' },
    ]),
  })
})

test('a folder that can’t be written to blocks the restore beforehand, in a sentence', async () => {
  const store = newStore()
  const { id } = await plantSnapshot(store, [])
  mkdirSync(join(store.root, 'write-check.tmp/in-the-way'), { recursive: true })
  const { blockers } = await previewRestoreAsync(store, AGENT, id, playedDestination().destination)
  expect(blockers).toEqual([expect.stringMatching(/^The backup folder can't be written to\./)])
})

test('like reasons become one line, and there are never more than nine', () => {
  const lost = [1, 2, 3].map(id => `Tea: part of message m${id} couldn't be converted (kind ${id})`)
  expect(groupReasons([...lost, 'Call open (a)', 'Call open (b)', 'Alone (c)'])).toEqual([
    "Tea: part of 3 messages couldn't be converted",
    'Call open (2 times)',
    'Alone (c)',
  ])
  expect(groupReasons([...'abcdefghijkl']).slice(7)).toEqual(['h', '… and 4 more like these.'])
})
