/*
 * Runs the connection check against played sources and asserts on the finished report: what it
 * counts, which limit ended it, how failures are worded and what must not leak. Most cases build
 * their sources with `played` and replace single readers. Words such as `secret` are planted in
 * ids and contents, so a search of the serialised report shows whether anything came through. Time
 * comes from a manual clock where a read has to hang. The last case goes through the backups
 * fixture instead, because running one check at a time and noticing a changed account can't be
 * seen from the sources alone.
 */
import { setImmediate as settled } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { backupsFixture } from '../fixture/backups.ts'
import { BackupSourceError } from '../source-error.ts'
import { CAPTURE_DIAGNOSTIC_LIMITS, type CaptureDiagnosticSources, runCaptureDiagnostic } from './capture-diagnostic.ts'

const rows = (count: number) => Array.from({ length: count }, (_, index) => ({ id: `secret-${index}` }))
/**
 * Starts after the row whose id is the cursor: with 250 rows, limit 100 and cursor `secret-99` it
 * gives rows 100 to 199. A cursor that isn't found gives -1 + 1 = 0, so the first page again.
 */
const pageOf = <Row extends { id?: string }>(all: Row[], limit: number, cursor?: string) =>
  all.slice(cursor ? all.findIndex(({ id }) => id === cursor) + 1 : 0).slice(0, limit)
/**
 * Gives a function, so that the rejected promise is made only when the check calls the reader and
 * is handled there.
 */
const refused = (status: number) => () =>
  Promise.reject(new BackupSourceError({ operation: 'messages.list' }, 'request_failed', status))

/**
 * By default there is a main chat plus `chats` active ones, and every one of them has the same
 * `messages`. `change` is spread last and so wins.
 */
function played(
  chats: number,
  messages: { id?: string }[],
  change: Partial<CaptureDiagnosticSources> = {},
): CaptureDiagnosticSources {
  return {
    backend: 'local',
    checkScope() {},
    readMainChat: async () => ({
      id: 'secret-main',
      context: { in_context_message_ids: ['secret'], source: 'agent.message_ids' },
    }),
    listChatPage: async ({ archived, limit, after }) => (archived ? [] : pageOf(rows(chats), limit, after)),
    readChat: async () => ({ context: { model_settings: null, context_window_limit: 1, source: 'secret' } }),
    listMessages: async (_, { limit, before }) => ({ messages: pageOf(messages, limit, before) }),
    ...change,
  }
}

// Five rows arrive for each of two chats, so 10 are received. The second row with id 3 is skipped
// as a duplicate, while the row without an id is counted, which leaves 4 per chat and 8 read.
test('rows are counted by kind, and nothing of them reaches the report', async () => {
  const messages = [
    { id: '1', message_type: 'summary_message', role: 'secret', summary: 'secret' },
    { id: '2', summary: 'secret', compaction_stats: { trigger: 'secret', context_window: null, secret: 1 } },
    { id: '3', message_type: 'tool_return_message', role: 'tool', compaction_stats: {} },
    { id: '3', message_type: 'secret' },
    { message_type: 'secret' },
  ]
  const report = await runCaptureDiagnostic(played(1, messages))
  expect(JSON.stringify(report)).not.toContain('secret')
  expect(report).toMatchObject({ chatsReported: 2, messagesRead: 8, messagesReceived: 10, bounded: false })
  expect(report.chats).toMatchObject([
    {
      chat: 'Main chat',
      sourceWindowIds: 1,
      messageTypes: { summary_message: 1, other: 1 },
      roles: { tool: 1, other: 1 },
    },
    { chat: 'Chat 2', sourceWindowIds: null, contextFields: ['context_window_limit'], contextSource: 'unrecognised' },
  ])
  // Only the first 62 characters are compared. The row counts cover both chats: two summaries in
  // each make 4, one of them with stats makes 2, and the 10 received less the 8 counted leave 2.
  expect(report.findings.map(finding => finding.slice(0, 62))).toEqual([
    '4 compaction summary row(s) were observed within the range sca',
    '2 of them carried compaction stats.',
    '2 row(s) that this check does not recognise as a compaction su',
    'Across those 4 row(s), the stat fields present were: trigger.',
    '2 stat field(s) present are not ones this version knows about;',
    '1 of 2 scanned chat(s) reported an active-context window; the ',
    '2 message(s) arrived beyond what this check counts. They were ',
  ])
})

// `stopOf` looks at the main chat, the only one when `played` gets 0 chats, so `bounded` must
// agree with that chat's own stop.
test('the check keeps to its limits, and says which one stopped it', async () => {
  const stopOf = async (sources: CaptureDiagnosticSources, limits = {}) => {
    const { chats, bounded } = await runCaptureDiagnostic(sources, { ...CAPTURE_DIAGNOSTIC_LIMITS, ...limits })
    expect(bounded).toBe(chats[0]!.stoppedBecause !== null)
    return `${chats[0]!.messagesRead}: ${chats[0]!.stoppedBecause}`
  }
  // Pages of 100, 100 and 50: the last is shorter than asked for, which means the chat ended. With
  // 400 rows the third full page uses up the 300 messages, and this is reported before the page
  // limit.
  expect(await stopOf(played(0, rows(250)))).toBe('250: null')
  expect(await stopOf(played(0, rows(400)))).toMatch(/^300: the number of messages/)
  expect(await stopOf(played(0, rows(400)), { pagesPerChat: 2 })).toMatch(/^200: the number of pages/)
  expect(await stopOf(played(0, rows(400)), { jsonBytes: 1000 })).toMatch(/^100: the amount/)
  // This reader ignores the cursor, so the second page brings nothing new and the check must not
  // go on asking.
  expect(await stopOf(played(0, [], { listMessages: async () => ({ messages: rows(100) }) }))).toMatch(
    /^100: the connection did not page/,
  )

  const sources = played(20, [])
  const listed = vi.spyOn(sources, 'listChatPage')
  expect(await runCaptureDiagnostic(sources)).toMatchObject({
    chatsReported: 12,
    listingBounded: true,
    chats: { 11: { chat: 'Chat 12' } },
  })
  // The main chat takes one of the 12 places, and the first page fills the other 11. No room is
  // left, so the archived chats aren't asked for at all.
  expect(listed.mock.calls.map(([options]) => options)).toEqual([{ archived: false, limit: 11 }])
})

test('a read that fails is a sentence in its place, and the check goes on', async () => {
  const report = await runCaptureDiagnostic(
    played(2, [], {
      readMainChat: refused(403),
      readChat: refused(404),
      listMessages: () => Promise.reject(new Error('secret')),
    }),
  )
  // Without a main chat the first listed one takes position 1. Its refused record only fills
  // `contextFailure`; it's the failed message read that makes the scan `failed`.
  expect(report).toMatchObject({
    chatsScanned: 0,
    bounded: true,
    chats: [{ chat: 'Chat 1', scan: 'failed', contextFailure: expect.stringContaining('(not found)') }, {}],
  })
  expect(report.findings[0]).toMatch(/^The main chat's record could not be read.*refused the read \(not permitted\)/)
  expect(JSON.stringify(report)).not.toContain('secret')
  const nothing = await runCaptureDiagnostic(played(2, [], { readMainChat: refused(401), listChatPage: refused(500) }))
  expect([nothing.chats, nothing.findings.length, nothing.findings[1]]).toEqual([
    [],
    6,
    expect.stringContaining('answered with status 500'),
  ])
})

// 10,000 ms is the time allowed for one read. 50 ms is a single tick of the watch, enough to
// notice a request to stop.
test.each([
  [false, 10_000, 'stopped-at-limit', 'The check stopped at one of its limits'],
  [true, 50, 'cancelled', 'The check was stopped on request.'],
])('a read that hangs is abandoned (asked to stop: %s)', async (isAsked, ms, scan, last) => {
  const clock = new ManualClock()
  let signal: AbortSignal | undefined
  const listMessages: CaptureDiagnosticSources['listMessages'] = (_chat, _options, read) => {
    signal = read.signal
    // Rejects once abandoned, which also shows that a late failure raises nothing.
    return new Promise((_, reject) => read.signal.addEventListener('abort', reject))
  }
  // `cancelled` turns true only after the message read has begun; earlier, the check would be
  // refused before there was a read to abandon.
  const running = runCaptureDiagnostic(
    played(3, [], { clock, listMessages, cancelled: () => isAsked && signal !== undefined }),
  )
  // Lets the reads that answer at once finish, so that the check is waiting in the hanging one
  // before the clock moves.
  await settled()
  clock.advance(ms)
  const report = await running
  expect(report).toMatchObject({ abandonedReads: 1, cancelled: isAsked, elapsedMs: ms, chats: [{ scan }] })
  // No waits left on the clock means the watch's repeating timer was ended along with the read.
  expect([signal!.aborted, clock.waits, report.findings.at(-1)]).toEqual([true, [], expect.stringContaining(last)])
})

test('one check runs at a time, can be stopped, and reports nothing of a second account', async () => {
  const { connectionCheck, newCompanion, program } = await backupsFixture()
  const { runCaptureDiagnostic: run, cancelCaptureDiagnostic: cancel } = connectionCheck
  const agentId = await newCompanion()
  expect(cancel()).toEqual({ cancelled: false })
  // Not awaited, because stopping it and starting another are tried while it runs. Once `first`
  // has settled, a new check may start.
  const first = run(agentId)
  expect(cancel()).toEqual({ cancelled: true })
  await expect(run(agentId)).rejects.toThrow('A connection check is already running.')
  expect((await first).cancelled).toBe(true)
  const second = run(agentId)
  program.setUseRealLettaHome(true)
  await expect(second).rejects.toThrow('nothing from a second account is reported')
})
