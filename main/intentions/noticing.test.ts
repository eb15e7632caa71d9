// What a model makes of a message, on the real runtime: also one that is wrong, silent or cut off.

import { expect, test, vi } from 'vitest'
import { callerOf } from '../../platform/cloud/fixture/caller.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { never, playModel, roomFixture } from './fixture/room.ts'

test('a later message moves and settles what is kept, but only as the model was shown it', async () => {
  const room = await roomFixture()
  const { wren, say, view } = room
  await room.switchOn({ timezone: 'Asia/Tokyo' })
  const { id } = await room.keepDue('The interview')
  // Every decision gets the kept item's id as itemId and relatesTo unless it sets its own. Several
  // decisions go out as separate lines of one message.
  const decide = (...decisions: object[]) => {
    const about = { itemId: id, relatesTo: id }
    return decisions.map(decision => `!decide ${JSON.stringify({ ...about, ...decision })}`).join('\n')
  }
  const items = async () => (await view()).items

  // Two years ahead, so the event lies in the future whenever the test runs. Tokyo is nine hours
  // ahead of UTC all year, so 09:00 there on 5 January is 00:00 UTC on the same day.
  const year = new Date().getUTCFullYear() + 2
  const moved = { eventDate: { year, month: 1, day: 5 }, eventTime: { hour: 9, minute: 0 } }
  // The cancel names revision 7 while the item is at revision 1, so it must fall away without
  // blocking the update behind it. The update matches, which takes the item to revision 2.
  await say(wren, decide({ kind: 'cancel', itemRevision: 7 }, { kind: 'update', itemRevision: 1, ...moved }))
  await expect.poll(items).toMatchObject([{ revision: 2, eventAt: `${year}-01-05T00:00:00.000Z` }])

  // A resolve counts when its evidence is the very message that carries it, so the message is sent
  // under the id that the decision cites.
  await say(wren, decide({ kind: 'resolve', itemRevision: 2, evidenceSourceId: 'this-one' }), { otid: 'this-one' })
  await expect.poll(items).toEqual([])
})

test.for(['local', 'cloud'] as const)(
  '%s: a malformed or silent model keeps nothing, and is archived',
  async backend => {
    const room = await roomFixture(backend)
    const { wren, say, view, live, client } = room
    // The one prepared answer is JSON cut off in the middle. Once it is used up, shift() gives
    // undefined and never() takes over, so the second check hangs until its deadline.
    const answers = ['Sure! Here you go: {"decisions": [']
    const { asked } = await playModel(room, () => answers.shift() ?? never())
    await client.agents.update(wren, { model: 'built-in/companion' })
    await room.switchOn({ semanticModel: 'openai-compatible/large' })
    const reason = async () => (await view()).capture.reason

    await say(wren, 'I have an exam tomorrow at 9am')
    await expect.poll(reason).toMatch(/Last time: The classification failed \(.+\)\. Nothing was recorded\.$/)
    // The model gets no tools, and the companion's name doesn't reach it: the check runs without
    // the chat's persona.
    expect(asked[0]!.tools ?? []).toEqual([])
    expect(JSON.stringify(asked[0]!.messages)).not.toContain('Wren')
    await say(wren, 'I have a meeting tomorrow at 9am')
    // The second request must have reached the model before the clock is moved, or there might be
    // no wait to end yet.
    await eventually(() => expect(asked).toHaveLength(2))
    // This is the deadline that classifier.ts gives a classification, so the two numbers have to
    // change together.
    room.clock.endWaitOf(45_000)
    await expect.poll(reason).toMatch(/Last time: The classification took too long/)

    await room.intentions.tickIntentions()
    // Both checks stay counted although neither gave a result, and both conversations were
    // archived.
    expect(await view()).toMatchObject({ items: [], capture: { usedToday: 2, archiveFailures: 0 } })
    const query = { agent_id: wren, archive_status: 'all', include_hidden: true }
    const { conversations } = await live.control.request('conversation_list', { query })
    // The eight characters are the start of the reservation's id, so the title gives away nothing
    // of what was said.
    const check = { archived: true, summary: expect.stringMatching(/^Tallowmere short-term memory check \w{8}$/) }
    expect(conversations).toMatchObject([check, check])
  },
)

test('a check that outlives its connection keeps nothing, and is not archived on the next one', async () => {
  const room = await roomFixture()
  const { wren, live, intentions } = room
  // The model never answers, so the check is still open when the connection is replaced under it.
  const { asked } = await playModel(room, never)
  await room.client.agents.update(wren, { model: 'built-in/companion' })
  const { scope } = await room.switchOn({ semanticModel: 'openai-compatible/large' })
  await room.say(wren, 'I have an exam tomorrow at 9am')
  await eventually(() => expect(asked).toHaveLength(1))
  await live.connection.reconnect()
  const left = () => intentions.intentionsStore().unreconciledClassifierJobs(scope)
  await expect.poll(left).toMatchObject([{ state: 'archive-failed' }])
  // This wording is the status for an archive call that failed; one that merely went unconfirmed
  // would read differently.
  expect(await room.view()).toMatchObject({ items: [], status: expect.stringContaining('could not be archived') })
})

test('a check that outlives its account is archived on that account', async () => {
  const room = await roomFixture('cloud')
  const { wren, live, cloud, client, settings, intentions } = room
  const { asked } = await playModel(room, never)
  await client.agents.update(wren, { model: 'built-in/companion' })
  const { scope } = await room.switchOn({ semanticModel: 'openai-compatible/large' })
  // The budget looks this method up on the store at each call, so a spy set after switching on
  // still sees it.
  const recorded = vi.spyOn(intentions.intentionsStore(), 'markClassifierArchived')
  const query = vi.spyOn(client, 'query')
  await room.say(wren, 'I have an exam tomorrow at 9am')
  await eventually(() => expect(asked).toHaveLength(1))

  // From here on the settings hold another account's key. The archive call has to go out with the
  // token taken when the check began.
  settings.updateSettings({ apiKey: cloud!.createApiKey('somebody-else') })
  await live.connection.reconnect()
  await eventually(() => expect(recorded).toHaveBeenCalledWith(scope, expect.any(String), 'archived'))
  // The spy kept the handle that query() returned, and that handle knows the id of the check's
  // conversation.
  const id = query.mock.results[0]!.value.conversationId()
  expect((await callerOf(cloud!)(`GET /v1/conversations/${id}`)).body).toMatchObject({ archived: true })
})
