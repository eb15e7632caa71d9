/*
 * Runs the connection check against a bridge that answers when the test lets it, once stopped
 * halfway and once refused. The copied text is compared line by line, so a change to its wording
 * or number formats shows up here.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { CaptureDiagnosticReport } from '../../../bridge/records/connection-check.ts'
import { after, button, failure, openScreen, press } from '../../ui/fixture/screen.tsx'
import { CaptureDiagnostic } from './capture-diagnostic.tsx'

/**
 * Filled with zeros, nulls and failures on purpose of the text below: kinds with a count of 0 are
 * left out, so the types read "user_message 2" and the stat fields "none". Of the limits, 4e6
 * bytes read "3.8 MB" and 2e4 milliseconds "20 s".
 */
const report: CaptureDiagnosticReport = {
  ...{ version: 1, backend: 'cloud', startedAt: 'then', elapsedMs: 70, jsonBytesRead: 2048, abandonedReads: 1 },
  limits: {
    chats: 12,
    pagesPerChat: 3,
    messagesPerChat: 300,
    jsonBytes: 4e6,
    milliseconds: 2e4,
    listPages: 2,
    readMilliseconds: 1e4,
  },
  ...{
    chatsReported: 2,
    chatsScanned: 0,
    messagesRead: 1200,
    messagesReceived: 1201,
    summaries: 1,
    summariesWithStats: 0,
  },
  ...{ chatsWithSourceWindow: 0, bounded: true, listingBounded: true, cancelled: true, findings: ['Partial.'] },
  chats: [
    {
      ...{ chat: 'Chat 1', main: false, archived: true, pagesRead: 1, messagesRead: 2, messagesReceived: 3 },
      ...{ messageTypes: { user_message: 2, other: 0 }, roles: { user: 0 }, compactionStatFields: { trigger: 0 } },
      ...{ summaries: 1, summariesWithStats: 0, otherRowsWithCompactionStats: 0, unknownCompactionStatFields: 1 },
      ...{ contextFields: [], contextSource: 'not-reported', sourceWindowIds: 4, contextFailure: 'No.' },
      ...{ scan: 'failed', stoppedBecause: null, failure: 'It broke.' },
    },
  ],
}

test('a check is stopped and its counts are copied; a refused one shows no old report', async () => {
  const running = Promise.withResolvers<CaptureDiagnosticReport>()
  const { replies } = await openScreen(<CaptureDiagnostic agentId="anna" />, {
    runCaptureDiagnostic: () => running.promise,
    cancelCaptureDiagnostic() {
      // Stopping ends the run with its partial report. The counts on screen come from that run, as
      // the reply to the stop carries none.
      running.resolve(report)
      return { cancelled: true }
    },
  })
  await press('Check what this connection reports')
  await press('Stop')
  // On screen the 1200 messages are grouped as 1,200; the copied text has plain digits.
  screen.getByText(/^0 of 2 chat\(s\) listed so far · 1,200 message\(s\)/)
  button('Per-chat counts (1 chat(s), 1 could not be read)')
  await press('Copy these counts')
  button('Copied')
  // The text's last line is cut off before comparing.
  expect((await navigator.clipboard.readText()).split('\n').slice(0, -1)).toEqual([
    'Tallowmere connection check v1 · cloud · then',
    'Scanned 0 of 2 chat(s) listed so far (the listing itself stopped at a limit), 1200 message(s) counted of 1201 received, 2 KB received, 70 ms · stopped on request',
    'Summaries 1 (with stats 0) · chats reporting an active-context window 0 · 1 read(s) abandoned',
    '- Partial.',
    "Chat 1 · archived: 2 message(s) counted over 1 page(s) (3 arrived) · summaries 1 (with stats 0, 1 unknown field(s)) · stat fields: none · active-context window: unknown — this chat's own record could not be read (no context fields; not-reported) · types: user_message 2 · scan: failed — It broke.",
    'Limits: 12 chats, 2 listing page(s) per listing, 3 message pages each, 300 messages each, 3.8 MB, 20 s in all and 10 s for any one read.',
  ])
  replies.runCaptureDiagnostic = () => Promise.reject(new Error('A connection check is already running.'))
  await after(() => button(/^Check what/).click())
  // The refused run must also take the earlier report away, or its findings would pass for the new
  // result.
  expect([failure(), screen.queryByText('Partial.')]).toEqual(['A connection check is already running.', null])
})
