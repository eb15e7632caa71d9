// Schedules, the calendar's tools and reminder notes with the real runtime, on each backend.

import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { TestServer } from '../../platform/letta-runtime/server.fixture.ts'
import { listConversationPreviews } from '../chat/history/chat-previews.ts'
import { sendReminderNote } from '../chat/reminder-notes.ts'
import { cloudRoad, withRoad } from '../chat/road.fixture.ts'
import { respondApproval } from '../chat/turn/turn-approvals.ts'
import { liveFixture } from '../live/live.fixture.ts'
import { scheduleHandlers } from '../requests/handlers/schedules.ts'
import { calendarToolLender } from './calendar/calendar-tools.ts'
import { calendarFixture } from './calendar.fixture.ts'
import { CloudSchedules } from './cloud-schedules.ts'
import { RuntimeSchedules } from './runtime-schedules.ts'

// Real runtimes start and answer here, for which Vitest's default of five seconds per test would
// be too short.
vi.setConfig({ testTimeout: 90_000 })

/**
 * Each value is a function, so a runtime or server starts only inside the test that opens it.
 */
const backends = {
  local: async () => withRoad(await liveFixture()),
  cloud: () => cloudRoad(),
  async remote() {
    const { url, token } = await TestServer.start()
    return withRoad(await liveFixture({ stored: { backend: 'remote', serverUrl: url, serverToken: `raw:${token}` } }))
  },
}
const NOTE = 'TALLOWMERE_CALENDAR_REMINDER\nevent_id: 1'

/**
 * `auth` asserts an address and a key, which not every backend need have. That holds as long as
 * only the cloud calls use it.
 */
function served({ live, road, settings }: ReturnType<typeof withRoad>) {
  const schedules = new RuntimeSchedules(live.control)
  const { backend, apiBaseUrl, apiKey } = settings.getConnectionConfig()
  const auth = async () => ({ baseUrl: apiBaseUrl!, token: apiKey! })
  const cloudSchedules = new CloudSchedules({ auth, backend: () => backend, revision: () => '', clock: live.clock })
  return { schedules, ...scheduleHandlers({ live, road, schedules, cloudSchedules }) }
}

test.each(Object.entries(backends))(
  '%s: a schedule is added, changed, run and goes with its companion',
  async (_name, open) => {
    const fixture = await open()
    const requests = served(fixture)
    const agentId = await fixture.newCompanion()
    // The blank name must come back as "Schedule". The cron time is 09:00 on 1 January, so on
    // nearly any day the only run is the one started by hand below.
    const input = { agentId, name: ' ', cron: '0 9 1 1 *', recurring: true, prompt: '!say Good morning.' }
    const { id, ...added } = await requests.addSchedule({ ...input, conversationId: mainChatId(agentId) })
    expect(added).toMatchObject({ name: 'Schedule', conversationId: 'default', status: 'active', scheduledFor: null })
    const once = await requests.addSchedule({
      ...input,
      name: 'Once',
      recurring: false,
      scheduledFor: '9999-01-01T00:00:00.000Z',
    })
    // Minutes end at 59. The refusal must name the bad value, and the list further down shows that
    // nothing was stored.
    await expect(requests.addSchedule({ ...input, cron: '61 9 * * *' })).rejects.toThrow('61')
    expect(await requests.updateSchedule(id, { name: 'Morning' })).toMatchObject({
      name: 'Morning',
      prompt: input.prompt,
    })
    // Paused before it is run: a pause must not stop a run by hand, and such a run must not lift
    // the pause.
    await requests.setSchedulePaused(id, true)
    await requests.runScheduleNow(id)
    // The run goes on after the request has resolved, so its outcome is polled for.
    await eventually(async () =>
      expect(await requests.listScheduleRuns(id)).toMatchObject([{ status: 'success', summary: 'Good morning.' }]),
    )
    // An array given to `toMatchObject` must match in length too, so these two are all there is,
    // in the order they were added.
    expect(await requests.listSchedules(agentId)).toMatchObject([
      { id, status: 'paused', fireCount: 1 },
      { id: once.id },
    ])

    // A recovery copy's schedules can be stopped and deleted, but nothing sets one going.
    fixture.fences.fenceAgentForRecovery(agentId)
    fixture.fences.allowManualRecovery(agentId)
    // Wrapped in functions so that each attempt starts only at its turn in the loop, with its
    // rejection awaited at once.
    for (const attempt of [
      () => requests.addSchedule(input),
      () => requests.updateSchedule(once.id, { scheduledFor: '9998-01-01T00:00:00.000Z' }),
      () => requests.setSchedulePaused(id, false),
      () => requests.runScheduleNow(id),
    ]) {
      await expect(attempt()).rejects.toThrow('Automatic turns are disabled for this recovery copy.')
    }
    await requests.setSchedulePaused(once.id, true)
    await requests.deleteSchedule(once.id)
    // Lifted so that the next two refusals come from the read-only chat and not from the recovery
    // copy.
    fixture.fences.unfenceAgentForRecovery(agentId)

    fixture.live.conversations.set('volume', { history: { of: 'old' } } as never)
    await expect(requests.addSchedule({ ...input, conversationId: 'volume' })).rejects.toThrow('kept read-only')
    await expect(requests.updateSchedule(id, { conversationId: 'volume' })).rejects.toThrow('kept read-only')

    // Deleted through the client, past the request handlers, so `forgetCompanion` has to be called
    // by hand.
    await (await fixture.live.connection.ensureClient()).agents.delete(agentId)
    await requests.schedules.forgetCompanion(agentId)
    expect(await requests.listSchedules(agentId)).toEqual([])
  },
)

test.each(Object.entries(backends))(
  '%s: a companion keeps the calendar, and is told of a reminder',
  async (name, open) => {
    const { road, live, settings, newCompanion, say, send, finished, event, events, shown, folder } = await open()
    const { calendar, clock, titles, written } = calendarFixture()
    road.toolLenders.push(calendarToolLender(calendar, clock))
    const agentId = await newCompanion()
    const chatId = mainChatId(agentId)
    // Without access `toolsFor` lends an empty list, and the scripted `calendar_add` would have no
    // tool to call.
    calendar.setCalendarAccess(agentId, true)
    await say(agentId, '!call calendar_add {"title":"Tea","start":"2026-10-14T15:00"}\n!say Added.')
    expect(written().events).toMatchObject([{ title: 'Tea', createdBy: agentId }])

    // Marks where this turn's events begin, so that the end of the turn before isn't taken for its
    // own.
    let from = events.length
    const cwd = join(folder, 'project')
    mkdirSync(join(cwd, 'plans'), { recursive: true })
    await send(agentId, `!call calendar_delete {"id":"${written().events[0]!.id}"}\n!say Gone.`, { cwd })
    const asked = await event(({ type }) => type === 'approval.requested')
    // The event is still there while the approval is open: the tool runs only after the answer.
    expect(titles()).toEqual(['Tea'])
    expect(asked).toMatchObject({ request: { title: expect.stringMatching(/^Calendar delete: Tea, /) } })
    // The predicate above doesn't narrow the type; this check does, and gives access to `request`.
    if (asked.type === 'approval.requested')
      respondApproval(road, chatId, asked.request.requestId, { behavior: 'allow' })
    await finished(chatId, from)
    expect(titles()).toEqual([])

    from = events.length
    // A server of one's own works in its own folders.
    const isRemote = name === 'remote'
    await sendReminderNote(road, agentId, `${NOTE}\n${isRemote ? '!pause 1' : '!call LS {}'}`)
    await finished(chatId, from)
    // The note names no folder. Seeing `plans/` proves that its turn ran in the one the chat was
    // last given; the remote script lists nothing.
    expect(JSON.stringify(shown(chatId)).includes('plans/')).toBe(!isRemote)
    expect(shown(chatId).filter(row => row.kind === 'user' && row.source === 'controller')).toHaveLength(1)
    expect(live.agentNameFor(chatId)).toBe('Wren')
    // The preview stays with the last reply before the note, so a reminder doesn't push it out.
    expect(await listConversationPreviews(live, agentId, [chatId])).toMatchObject([
      { kind: 'assistant', text: 'Gone.' },
    ])
    expect(settings.getConversationCwd(chatId)).toBe(isRemote ? null : cwd)
    expect(live.conversations.get(chatId)?.cwd === cwd).toBe(!isRemote)
    expect(settings.getSettings().recentCwds).not.toContain(homedir())
  },
)

test("Ruror Oviva's own schedules are read page by page, with their runs", async () => {
  const fixture = await cloudRoad()
  const agentId = await fixture.newCompanion()
  const schedule = { type: 'recurring', cron_expression: '0 9 * * *' }
  // So many that one page shouldn't hold them: a reader that stopped early would return fewer than
  // 130.
  const planted = Array.from({ length: 130 }, (_, at) => ({ id: `s${at}`, agent_id: agentId, schedule }))
  const run = {
    scheduled_message_id: 's1',
    sent_at: '2026-10-14T09:00Z',
    status: 'sent',
    response: { delivery: 'sandbox' },
  }
  fixture.cloud.plant({ schedules: { [agentId]: planted }, scheduleRuns: { s1: [run] } })
  const { listCloudSchedules, listCloudScheduleRuns } = served(fixture)
  expect(await listCloudSchedules(agentId)).toHaveLength(130)
  // The run carries no text of its own, so the summary is made from `delivery`, and `sent_at`
  // becomes milliseconds.
  expect(await listCloudScheduleRuns(agentId, 's1')).toEqual([
    { at: Date.parse(run.sent_at), status: 'sent', error: null, summary: 'Delivered by sandbox' },
  ])
})

test('a note waits two minutes for a busy chat, and none goes to a recovery copy', async () => {
  const clock = new ManualClock()
  const { road, live, fences } = withRoad(await liveFixture({ clock }))
  // Never removed, so the chat stays busy for the whole wait.
  live.preparingTurns.set(mainChatId('wren'), new AbortController())
  const began = clock.now()
  let failure: Error | undefined
  // Not awaited, since the clock has to be moved meanwhile; the `catch` keeps the rejection for
  // the loop to find.
  sendReminderNote(road, 'wren', NOTE).catch(error => {
    failure = error
  })
  // Each `setImmediate` lets pending promises settle before the clock moves again, the first one
  // before it moves at all. The loop ends at the step that brings the failure: 120 steps of 1000
  // ms give exactly 120,000.
  for (await new Promise(setImmediate); !failure; await new Promise(setImmediate)) clock.advance(1000)
  expect([failure.message, clock.now() - began]).toEqual(["The agent's main chat stayed busy.", 120_000])

  fences.fenceAgentForRecovery('copy')
  fences.allowManualRecovery('copy')
  // The refusal must come without any waiting, as nothing moves the clock any more.
  await expect(sendReminderNote(road, 'copy', NOTE)).rejects.toThrow(
    'Automatic turns are disabled for this recovery copy.',
  )
})
