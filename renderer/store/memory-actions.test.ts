/*
 * Drives the store's memory actions against a scripted bridge, whose replies are swapped in the
 * middle of a test. Results are read from the store's state, the recorded calls and the errors
 * thrown. Where order matters, a reply is held back by a promise that the test resolves itself, or
 * a wait is ended by advancing the clock.
 */
import { expect, test } from 'vitest'
import type { MemoryFile, MemoryOverview, MemoryStatus } from '../../bridge/requests/memory.ts'
import { settled, startedStore } from './fixture/store.ts'

const file = (path: string): MemoryFile => ({ path, system: false, content: '', size: 0, kind: 'text', references: [] })
const overview = (paths: string[], change: Partial<MemoryOverview> = {}): MemoryOverview => ({
  enabled: true,
  files: paths.map(file),
  ...change,
})

/**
 * Performs one read before the test begins, so counts of `listMemory` calls start at one.
 */
async function memoryOf(first: MemoryOverview) {
  const scripted = await startedStore({ listMemory: () => first })
  await scripted.get().loadMemory()
  return scripted
}

test('the newest read wins, and a failed one tells', async () => {
  const { get, replies } = await memoryOf(overview(['a.md']))
  const slow = Promise.withResolvers<MemoryOverview>()
  replies.listMemory = () => slow.promise
  const late = get().loadMemory()
  expect(get().memory).toMatchObject({ loading: true, files: [{ path: 'a.md' }] })
  replies.listMemory = () => overview(['b.md'])
  await get().loadMemory()
  // The older read answers last. It is awaited too, so that its late reply has been handled before
  // the state is looked at.
  slow.resolve(overview(['old.md']))
  await late
  expect(get().memory).toMatchObject({ loading: false, files: [{ path: 'b.md' }] })

  // This memory isn't paused, so a failed read empties the list instead of keeping b.md.
  replies.listMemory = () => Promise.reject(new Error('Busy.'))
  await get().loadMemory()
  expect(get().memory).toMatchObject({ files: [], error: 'Memory is unavailable right now. Try refreshing.' })
})

test('a paused copy stays readable while its state is looked into', async () => {
  const { get, replies, calls } = await memoryOf(overview(['a.md'], { syncPaused: true }))
  replies.listMemory = () => Promise.reject(new Error('Busy.'))
  await get().loadMemory()
  expect(get().memory).toMatchObject({
    files: [{ path: 'a.md' }],
    error: null,
    localStatus: expect.stringMatching(/^Safe local status/),
  })
  await expect(get().saveMemoryFile('b.md', 'x')).rejects.toThrow('Memory is read-only while sync is paused.')

  const slow = Promise.withResolvers<MemoryStatus>()
  replies.checkMemoryStatus = () => slow.promise
  // The second call finds the first one's check still running and waits for the same promise,
  // hence a single bridge call.
  const checks = [get().recheckMemory(), get().recheckMemory()]
  expect(get().memory).toMatchObject({ checking: true, localStatus: 'Checking local Git state…' })
  slow.resolve({ status: 'busy' })
  await Promise.all(checks)
  expect(calls('checkMemoryStatus')).toHaveLength(1)
  expect(get().memory).toMatchObject({ checking: false, localStatus: expect.stringMatching(/^Memory is in use/) })

  replies.checkMemoryStatus = () => ({ status: 'clean', overview: overview(['c.md']) })
  await get().recheckMemory()
  expect(get().memory).toMatchObject({ files: [{ path: 'c.md' }] })
  // A clean result replaces the whole memory, so the pause disappears along with the old files.
  expect(get().memory?.syncPaused).toBeUndefined()
})

test('an edit is written only over what the editor had read', async () => {
  const { get, replies, calls } = await memoryOf(overview(['a.md']))
  replies.writeMemoryFile = () => {}
  const target = { agentId: 'anna', file: file('a.md'), original: 'old' }
  await get().saveMemoryFile('a.md', 'new', target)
  await get().saveMemoryFile('b.md', 'first')
  // The last value is the text the editor had read. Without a target there is none, and null is
  // sent.
  expect(calls('writeMemoryFile')).toEqual([
    ['anna', 'a.md', 'new', 'old'],
    ['anna', 'b.md', 'first', null],
  ])
  await expect(get().saveMemoryFile('a.md', 'new', { ...target, agentId: 'bert' })).rejects.toThrow(
    'The memory destination changed. Your edit has not been saved.',
  )
  // The store still lists a.md here, so the first check passes. It is the fresh read before
  // writing that finds the file gone.
  replies.listMemory = () => overview([])
  await expect(get().saveMemoryFile('a.md', 'new', target)).rejects.toThrow('This memory file no longer exists.')
})

test('news that come while a read runs give one more, and an unchanged memory keeps its list', async () => {
  const { get, replies, calls } = await memoryOf(overview(['a.md']))
  const { files } = get().memory!
  const slow = Promise.withResolvers<MemoryOverview>()
  replies.listMemory = () => slow.promise
  // The first of the 50 starts the second read, and the other 49 only ask for another. When it
  // ends, a single third read follows.
  for (let news = 0; news < 50; news++) get().reloadMemory()
  expect(calls('listMemory')).toHaveLength(2)
  slow.resolve(overview(['a.md']))
  await settled()
  expect(calls('listMemory')).toHaveLength(3)
  // Compares identity, not content: the reread list is equal, so the old array has to stay.
  expect(get().memory?.files).toBe(files)
})

test('a save that was cut off says whether the file was written, once that can be read', async () => {
  const { get, replies, clock } = await memoryOf(overview(['a.md']))
  const lost = () => Promise.reject(new Error('Lost the connection to Letta.'))
  async function save() {
    replies.readMemoryFile = lost
    const end = get()
      .saveMemoryFile('b.md', 'mine')
      .then(
        () => 'saved',
        failure => failure.message,
      )
    // Lets the write fail and the first look fail too, so that the save is now waiting for the
    // clock.
    await settled()
    return end
  }
  replies.writeMemoryFile = lost
  for (const [found, told] of [
    ['mine', 'saved'],
    ['theirs', 'Lost the connection to Letta. Your edit has not been saved.'],
  ] as const) {
    // Not awaited yet, because the save can end only after the clock has moved.
    const end = save()
    await settled()
    replies.readMemoryFile = () => found
    // One wait between looks is 500 ms, so this starts exactly the next look, which finds the
    // reply set above.
    clock.advance(500)
    expect(await end).toBe(told)
  }
})
