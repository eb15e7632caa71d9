/*
 * Runs whole captures from played sources into a new store and judges them by what the snapshot
 * then holds: its paths, chunks, counts and notes, and whether its check passes. Several tests
 * capture repeatedly into one store, because a later backup builds on the earlier ones, so the
 * order of those calls matters. Failures are played by replacing single methods of a source, and
 * damage by changing stored files between two captures. The listing of chats is also tested
 * directly, without a store.
 */
import { symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { MessageRecord } from '#letta-client'
import { portableName } from '../../../ground/files/portable-name.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { AGENT, capture, flipByte, MAIN, messages, newStore, picture, playedSources } from '../fixture/store.ts'
import { everyConversation } from '../sources/every-conversation.ts'
import type { CaptureSources } from './capture-sources.ts'

const META = `conversations/${MAIN}/meta.json`
/**
 * Sent with a page to say that rows next to each other may share an id, as parts of one message.
 * Without it, a second row with the same id is an error.
 */
const identity = 'source-id-components-v1'
const countsOf = (meta: { chunks: { count: number }[] }) => meta.chunks.map(({ count }) => count)
const row = (id: string): MessageRecord => ({ id, message_type: 'assistant_message' })
/**
 * The error text holds an address with a key in it, so that a test expecting exact notes would
 * show if any of it got through. The rejection is made at the call, not when the source is set up.
 */
const failing = (status?: number) => () =>
  Promise.reject(Object.assign(new Error('https://host/?key=sk-1'), { status }))

/** As Ruror Oviva pages: the parts of a message share its id, and only an empty page is the last. */
function inParts(rows: MessageRecord[]): CaptureSources {
  const { listMessages } = playedSources(rows)
  return playedSources(rows, {
    async listMessages(...asked) {
      const { messages } = await listMessages(...asked)
      // A page with rows always claims that more follow, so the reader must ask once more and meet
      // the empty page.
      return { messages, hasMore: messages.length > 0, identity }
    },
  })
}

test('a chat is cut into chunks, carried over, and read anew when its last message is gone', async () => {
  const store = newStore()
  const onProgress = vi.fn()
  const first = await capture(store, playedSources(messages(1234)), { onProgress })
  // 1234 messages fill two chunks of 500 and leave 234 for the third.
  expect(countsOf(await first.json(META))).toEqual([500, 500, 234])
  // The start and the 13 pages of up to 100 messages take the calls 0 to 13. The filter keeps the
  // first two and what comes after the last page.
  expect(onProgress.mock.calls.filter((_, index) => index < 2 || index > 13)).toEqual([
    [0, 3, 'Main chat'],
    [0, 3, 'Main chat · 100 messages'],
    [1, 3, 'schedules'],
    [3, 3, 'done'],
  ])

  const sources = playedSources(messages(1244))
  const pages = vi.spyOn(sources, 'listMessages')
  const second = await capture(store, sources, { mode: 'incremental', baselineId: first.id })
  // Ids count from `m0`, so the first backup ended at `m1233`. One request after that id is all
  // that may be asked; the 1234 older messages are not listed again.
  expect(pages.mock.calls).toEqual([[MAIN, { limit: 100, order: 'asc', after: 'm1233' }]])
  const meta = await second.json(META)
  // Joining the keys checks their order as well as their presence.
  expect(Object.keys(meta).join()).toBe('id,title,archived,main,context,count,lastMessageId,chunks,capture')
  // The ten new messages get a chunk of their own. The one with 234 is carried over as it is, not
  // filled up.
  expect([countsOf(meta), meta.capture]).toEqual([
    [500, 500, 234, 10],
    { mode: 'incremental', order: 'asc', baseline: first.id },
  ])
  expect(second.counts).toMatchObject({ conversations: 1, messages: 1244, newMessages: 10 })
  expect(second.omissions).toContainEqual(expect.stringMatching(/^Incremental backup: 1 chat\(s\)/))

  // The newest snapshot ends at `m1243`, which this source no longer has, so there is no place to
  // go on from and the chat is read in full. Of the 601 messages only `new` was unknown, hence one
  // new message.
  const third = await capture(store, playedSources([...messages(600), row('new')]), { mode: 'incremental' })
  expect(await third.json(META)).toMatchObject({ count: 601, lastMessageId: 'new', capture: { mode: 'full-history' } })
  expect([third.counts.newMessages, third.omissions.join()]).toEqual([1, expect.not.stringContaining('Incremental')])
  // The first 500 messages are the same as in the first backup, so reading anew must lead to the
  // very same entry.
  expect(third.entry(`conversations/${MAIN}/0001.jsonl`)).toEqual(first.entry(`conversations/${MAIN}/0001.jsonl`))
  for (const snapshot of [first, second, third]) expect((await snapshot.check()).ok).toBe(true)

  // The chat itself is unchanged for the fourth capture. Only the damaged chunk keeps it from
  // being carried over, and reading in full must give a snapshot that passes its check again.
  flipByte(store.objectPath(third.entry(`conversations/${MAIN}/0002.jsonl`).hash))
  const fourth = await capture(store, playedSources([...messages(600), row('new')]), { mode: 'incremental' })
  expect([(await fourth.json(META)).capture.mode, (await fourth.check()).ok]).toEqual(['full-history', true])
})

/**
 * Such a row tells that older messages may be gone from the listing without having been deleted.
 */
const summary = (id: string) => ({ id, message_type: 'summary_message', summary: 'They talked.' }) as MessageRecord
const ids = (rows: MessageRecord[]) => rows.map(({ id }) => id)

/**
 * Follows the order of the chunks in the record, so a chunk in the wrong place shows as well. The
 * pattern needs `id` to be the first key of a line and to consist of word characters.
 */
async function idsOf(snapshot: Awaited<ReturnType<typeof capture>>) {
  const { chunks } = await snapshot.json(META)
  const texts = await Promise.all(chunks.map(({ path }: { path: string }) => snapshot.read(path)))
  return texts.flatMap(text => [...text.toString().matchAll(/^\{"id":"(\w+)"/gm)].map(([, id]) => id))
}

test('a full backup goes on with the words before a summary, which the backend no longer lists', async () => {
  const store = newStore()
  const all = [picture('one'), ...messages(1100)]
  const first = await capture(store, playedSources(all))

  // The task at hand stays word for word, so there is a gap behind it as well.
  const listed = [...all.slice(700, 701), ...all.slice(1000), summary('s1'), row('a')]
  const second = await capture(store, playedSources(listed))
  expect(await idsOf(second)).toEqual([...ids(all), 's1', 'a'])
  // The 1101 old rows, picture included, and the two new ones make 1103, although the backend
  // listed only 104.
  expect(second.counts).toMatchObject({ messages: 1103, newMessages: 2 })
  for (const chunk of ['0001', '0002']) {
    const path = `conversations/${MAIN}/${chunk}.jsonl`
    expect(second.entry(path)).toEqual(first.entry(path))
  }

  // None of the older rows is listed this time, not even the first summary. All 1103 must stay in
  // front of the three new ones.
  const third = await capture(store, playedSources([row('b'), summary('s2'), row('c')]))
  expect(await idsOf(third)).toEqual([...ids(all), 's1', 'a', 'b', 's2', 'c'])
  // Here the very first row is listed along with a new summary. It must not appear twice, and the
  // gap behind it must be filled from the last backup.
  const fourth = await capture(store, playedSources([all[0]!, summary('s3')]), { mode: 'incremental' })
  expect(await idsOf(fourth)).toEqual([...ids(all), 's1', 'a', 'b', 's2', 'c', 's3'])
  for (const snapshot of [second, third, fourth]) expect((await snapshot.check()).ok).toBe(true)
})

// The numbers are the range of rows that may be lost, out of 602. Where it starts at 602, nothing
// may be missing. Without its list the second snapshot can't be used, and the first lacks just row
// 601.
test.each<[string, RegExp | null, from: number, until?: number]>([
  ['the record of a chat', /meta.json$/, 602],
  ['its last words', /0003.jsonl$/, 601],
  ['words that every backup shares', /0001.jsonl$/, 0, 500],
  ['a picture', /^attachments.[0-9a-f]+$/, 602],
  ['the list of all that it holds', null, 601],
])('after damage to %s, a backup still finds what was said before a summary', async (_, damaged, from, until) => {
  const store = newStore()
  const all = [picture('one'), ...messages(600)]
  const first = await capture(store, playedSources(all))
  const more = [...all, ...messages(1, 600)]
  const { id, entries } = await capture(store, playedSources(more), { mode: 'incremental' })
  // The second snapshot's entries are searched first, so its own record or last chunk is hit.
  // Chunk `0001` is one object that both snapshots point to, so damage there leaves no intact copy
  // in the other.
  if (damaged) flipByte(store.objectPath([...entries, ...first.entries].find(({ path }) => damaged.test(path))!.hash))
  else truncateSync(join(store.snapshotsDir(AGENT), `${id}.json`), 2000)
  const next = await capture(store, playedSources([summary('s1'), row('a')]), { baselineId: id })
  // Cuts the lost range out of what was said. For chunk `0001` that is rows 0 to 499, and the 102
  // behind them must survive.
  expect(await idsOf(next)).toEqual([...ids(more.toSpliced(from, (until ?? 602) - from)), 's1', 'a'])
  expect(await next.check()).toMatchObject({ ok: true })
})

// The source keeps `m2` to `m4`, `m6` and `m7`. With no summary among them, the missing ones count
// as deleted and must not come back from the first backup.
test('what was deleted in a chat without a summary stays deleted', async () => {
  const store = newStore()
  await capture(store, playedSources(messages(9)))
  const left = [...messages(3, 2), ...messages(2, 6)]
  expect(await idsOf(await capture(store, playedSources(left)))).toEqual(ids(left))
})

test('no part of a message is lost where a page ends inside it, nor a message behind a short page', async () => {
  const store = newStore()
  // The five parts of `long` are rows 97 to 101, so a page of 100 ends after the third part. Going
  // on after the id alone would lose the other two.
  const rows = [...messages(97), ...Array.from({ length: 5 }, () => row('long')), ...messages(3, 97)]
  const whole = await capture(store, inParts(rows))
  expect(
    (await whole.read(`conversations/${MAIN}/0001.jsonl`))
      .toString()
      .trim()
      .split('\n')
      .map(line => JSON.parse(line)),
  ).toEqual(rows)
  expect([(await whole.json(META)).capture.messageIdentity, (await whole.check()).ok]).toEqual([identity, true])

  const { listMessages } = inParts(rows)
  const short = await capture(store, {
    ...inParts(rows),
    // Now the first page ends just before `long`, with 97 rows where 100 were asked for. Being
    // short must not count as being the last page.
    listMessages: (id, query) => listMessages(id, { ...query, limit: 97 }),
  })
  expect(short.counts.messages).toBe(105)
  const empty = await capture(store, inParts([]))
  expect(await empty.json(META)).toMatchObject({ count: 0, lastMessageId: null, chunks: [] })
})

test('a backend that pages wrongly stops the backup, and nothing is committed', async () => {
  const store = newStore()
  // Gives each page of the last case an id not seen before; otherwise the repeated id would stop
  // the reading long before the page limit.
  let endless = 0
  // Each case pairs a code with a backend that breaks one rule: an identity that changes between
  // pages, a cursor that is ignored, a shared id that returns after another one, or an empty page
  // that promises more. A message of 101 parts can't fit into a page of 100.
  const cases: [string, CaptureSources['listMessages']][] = [
    ['invalid_response', async () => ({}) as never],
    ['invalid_response', async (_, { after }) => (after ? { messages: [], identity } : { messages: messages(100) })],
    ['cursor_missing', async () => ({ messages: [{ message_type: 'user_message' }] })],
    ['cursor_repeated', async () => ({ messages: messages(100) })],
    ['cursor_repeated', async () => ({ messages: [row('a'), row('a')] })],
    ['cursor_repeated', async () => ({ messages: [row('a'), row('b'), row('a')], identity })],
    ['cursor_stalled', async () => ({ messages: [], hasMore: true })],
    ['group_split', inParts(Array.from({ length: 101 }, () => row('a'))).listMessages],
    [
      'page=2001, count=2000, returned=1, limit=100, code=page_limit',
      async () => ({ messages: messages(1, endless++), hasMore: true }),
    ],
  ]
  for (const [code, listMessages] of cases) {
    await expect(capture(store, playedSources([], { listMessages }))).rejects.toThrow(code)
  }
  // The id of a chat becomes a folder name in the snapshot, so a slash in it has to be refused.
  const listConversations = async () => [{ id: 'a/b', title: '', archived: false }]
  await expect(capture(store, playedSources([], { listConversations }))).rejects.toThrow('Unsafe conversation identity')
  // Gives a different value at each call, as a source does that is written to during the capture.
  let revision = 0
  await expect(capture(store, playedSources([], { checkpoint: async () => revision++ }))).rejects.toThrow(
    'Source changed',
  )
  // All the failures above went into this one store, so a single look at the end covers them.
  expect(await store.listSnapshots(AGENT)).toEqual([])
})

// Overload, rate limits and failures without a status may pass, so they get three more tries. A
// 404 would stay the same and is asked once.
test.each([
  [503, 4],
  [429, 4],
  [undefined, 4],
  [404, 1],
])('a page that fails with status %s is asked %i times', async (status, times) => {
  const listMessages = vi.fn(failing(status))
  await expect(capture(newStore(), playedSources([], { listMessages }))).rejects.toThrow(
    /chat=main, page=1.*omitted\.$/,
  )
  expect(listMessages).toHaveBeenCalledTimes(times)
})

test('a listing of chats is followed to its end, or fails', async () => {
  const chats = (count: number, from = 0) => messages(count, from) as { id: string }[]
  // Hands out one prepared page for each call. The 2 is the number of pages allowed, which a third
  // full listing page below exceeds.
  const listed = (...pages: unknown[]) => everyConversation(async () => pages.shift() as { id: string }[], 2)
  expect(await listed(chats(100), [])).toHaveLength(100)
  // The second page begins with `m99`, the last chat of the first. That one overlap is dropped,
  // leaving 101.
  expect(await listed(chats(100), chats(2, 99))).toHaveLength(101)
  await expect(listed(chats(100), chats(5))).rejects.toThrow('page=2, count=100, limit=100, code=cursor_repeated')
  // The page is full and all but one of its chats are new, but it ends at `m99` again, so the next
  // request would ask for the same page.
  await expect(listed(chats(100), [...chats(99, 100), { id: 'm99' }])).rejects.toThrow('cursor_stalled')
  await expect(listed(chats(100), chats(100, 100), chats(1, 200))).rejects.toThrow('page_limit')
  await expect(listed([{}])).rejects.toThrow('cursor_missing')
  await expect(listed({})).rejects.toThrow('invalid_response')
})

test('what can’t be read is a note in the backup’s own words, and the rest is kept', async () => {
  // Thirteen nested folders go one past the depth that is read. The two `.git` folders must show
  // up neither among the paths nor in a note.
  const memoryDir = temporaryFolder({
    'a.md': 'A',
    'sub/.git/x': '',
    '.git/HEAD': '',
    [`${'d/'.repeat(13)}deep.md`]: '',
  })
  symlinkSync('/etc', join(memoryDir, 'link'))
  const changed = () => Promise.reject(new Error('It changed.'))
  const part = { path: 'native-state/files/a', kind: 'native-state-file', read: async () => Buffer.from('a') }
  const store = newStore()
  const said = [picture('one'), { ...row('b'), content: [{ type: 'file', file_id: 'f-1' }] }]
  const snapshot = await capture(
    store,
    playedSources(said, {
      memoryDir,
      gitBundle: failing(),
      schedules: failing(500),
      repositories: async () => [
        { name: 'Old', gitBundle: null, files: [{ path: 'x.md', content: 'X' }], error: 'Why.' },
      ],
      extras: async () => ({ skills: { items: [{}], error: 'Why.', limitation: 'Few.' } }),
      // The first part can be read and the second fails. The paths expected below hold neither the
      // part nor its manifest: an artifact is kept whole or not at all.
      artifacts: async () => [
        {
          path: 'native-state/manifest.json',
          kind: 'native-state',
          bytes: Buffer.from('{}'),
          parts: [part, { ...part, read: changed }],
        },
        { path: 'empty', kind: 'x' },
      ],
    }),
    { includePictures: false },
  )
  const failed = (how: string) => `Backup source operation failed [operation=${how}]. Request details omitted.`
  // The whole list is compared, so an extra note, a missing one or a changed order fails. Errors
  // from a source appear by operation, code and status, without their own text.
  expect(snapshot.omissions).toEqual([
    `Not followed in the memory folder: ${'d/'.repeat(12)}d (too deep), link (a link).`,
    `Memory history (git) couldn't be read: ${failed('git.capture, code=request_failed')}`,
    'Local memory Git history is unavailable; only current files were captured.',
    'Local memory working tree and Git bundle were read separately; their consistency is not proven.',
    '1 picture left out (pictures are switched off for backups).',
    `Schedules couldn't be read: ${failed('schedules.list, code=request_failed, status=500')}`,
    'Repository "Old" Git history is unavailable; only current files were captured.',
    'Repository "Old" identity/primary/permissions/revision metadata is incomplete.',
    `Part of repository "Old" couldn't be read: Why.`,
    "skills couldn't be read: Why.",
    'skills: Few.',
    'native-state/manifest.json: It changed.',
    'empty: no artifact data was returned.',
    '1 attachments could not be captured; see attachments.json for bounded, sanitized omission reasons.',
    expect.stringMatching(/^Capture is non-atomic/),
  ])
  expect(snapshot.paths.join(' ')).toBe(
    `agent.json memory/a.md conversations/${MAIN}/0001.jsonl ${META} schedules.json tallowmere.json repositories/Old/x.md repositories.json extras.json attachments.json consistency.json`,
  )
  expect(JSON.stringify(snapshot.counts)).toBe(
    '{"conversations":1,"messages":2,"newMessages":2,"memoryFiles":1,"pictures":0,"schedules":0,"repositoryFiles":1,"skills":1}',
  )
  expect((await snapshot.read('attachments.json')).toString()).not.toContain(btoa('one'))
  // Chats that are carried over lack it still.
  const more = playedSources([...said, picture('two', 'c')])
  const { omissions } = await capture(store, more, { includePictures: false, mode: 'incremental' })
  // One of the two pictures lies in the part that was carried over and not read again; it still
  // has to be counted.
  expect(omissions).toContain('2 pictures left out (pictures are switched off for backups).')
  expect(omissions).toContainEqual(expect.stringMatching(/^1 attachments could not be captured/))
  expect((await snapshot.check()).ok).toBe(true)
})

test('a name that not every system can hold stops the backup, and says which file to rename', async () => {
  const store = newStore()
  const withFiles = (...paths: string[]) => {
    const files = paths.map(path => ({ path, content: '' }))
    return capture(store, playedSources([], { repositories: async () => [{ name: 'Past', gitBundle: null, files }] }))
  }
  // The second path of each pair is the one refused. They differ by case alone, by a file standing
  // where a folder is needed, in both orders, or by one letter being written as one or two code
  // points.
  for (const paths of [
    ['Notes.md', 'notes.md'],
    ['Notes', 'notes/a'],
    ['notes/a', 'Notes'],
    ['\u00e9', 'e\u0301'],
  ]) {
    await expect(withFiles(...paths)).rejects.toThrow(
      `In the memory store "Past", the file "${paths[1]}" has the same name`,
    )
  }
  // Each of these fails on some system: a reserved device name, a colon, a dot or space at the end
  // of a name, a step upwards, a question mark.
  for (const path of ['AUX.txt', 'a:b', 'notes.', 'a /b', '../x', 'why?']) {
    await expect(withFiles(path)).rejects.toThrow(`"${path}" has a name a backup can't hold`)
    // So companions name their notes.
    if (!path.startsWith('..')) await withFiles(path.split('/').map(portableName).join('/'))
  }
  // `console.md` merely begins like a reserved name and has to pass. It sorts before `lpt1`, so it
  // has already been taken when the error comes.
  const memoryDir = temporaryFolder({ 'console.md': '', lpt1: '' })
  await expect(capture(store, playedSources([], { memoryDir }))).rejects.toThrow(/^The memory file "lpt1" has a name/)
})
