/*
 * Runs loadHistory on the backends of a fixture and compares what it lists with what was streamed
 * or shown. The tests cover a finished reply, paging backwards and around a message, a reply that
 * waits for approval, and a request that times out. Streamed rows are made without dates, so the
 * listed ones lose theirs before whole rows are compared.
 */
import { expect, test } from 'vitest'
import { createTranscript } from '#letta-client'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import { BACKENDS } from '../../../bridge/records/settings.ts'
import { backendFixture } from '../../companions/backend.fixture.ts'
import { withRoad } from '../road.fixture.ts'
import { respondApproval } from '../turn/turn-approvals.ts'
import { toChatRow } from './chat-rows.ts'
import { loadHistory } from './history.ts'

/**
 * Each line stands for one row of the reply, and the script itself is the user row before them.
 * The second command exits with 3, so a failed call is compared as well as a successful one.
 */
const SCRIPT = `!think Let me look
!call Bash {"command":"echo found"}
!say It is $result
!call Bash {"command":"exit 3"}
!say That failed`

test.each(BACKENDS)('a reply has the same rows streamed and listed (%s)', async backend => {
  const { live, newCompanion, newChat, say } = await backendFixture(backend)
  const agentId = await newCompanion()
  for (const chatId of [mainChatId(agentId), await newChat(agentId, 'Other')]) {
    const transcript = createTranscript()
    for (const message of await say(chatId, SCRIPT, 'sent')) transcript.apply(message)
    const streamed = transcript.rows().map(row => toChatRow(row))
    const { rows, hasMore, messageKeys, running } = await loadHistory(live, chatId, 50)

    expect(rows.map(row => row.kind)).toEqual(['user', 'reasoning', 'tool_call', 'assistant', 'tool_call', 'assistant'])
    expect(rows.map(rowIdentity)).toEqual(streamed.map(rowIdentity))
    expect(rows.map(({ date, ...row }) => row)).toEqual(streamed)
    // The identity is built from the "sent" that was handed to say, not from a key that the
    // backend chose.
    expect(rowIdentity(rows[0]!)).toBe('user:otid:sent')
    // One message may have several row keys, so the lists are flattened. arrayContaining asks that
    // each row's key be there and allows further ones.
    expect(Object.values(messageKeys).flat().toSorted()).toEqual(expect.arrayContaining(rows.map(row => row.key)))
    expect([hasMore, running]).toEqual([false, false])
  }
})

test('a chat is read page by page, and around any of its messages', async () => {
  const { live, newCompanion, newChat, say } = await backendFixture()
  const chatId = await newChat(await newCompanion(), 'Long')
  for (const number of [1, 2, 3, 4, 5]) await say(chatId, `!say Answer ${number}`, `sent-${number}`)
  const whole = await loadHistory(live, chatId, 100)
  // Five messages with an answer each make ten rows.
  expect([whole.rows.length, whole.hasMore, whole.nextBefore]).toEqual([10, false, null])

  const pages = []
  let before: string | undefined
  // The walk goes backwards, so each page is put in front of those before it. Ten rows in threes
  // leave a single row for the oldest page, which is why the lengths read 1, 3, 3, 3.
  do {
    const page = await loadHistory(live, chatId, 3, { before })
    pages.unshift(page.rows)
    before = page.nextBefore ?? undefined
  } while (before)
  expect(pages.map(page => page.length)).toEqual([1, 3, 3, 3])
  expect(pages.flat()).toEqual(whole.rows)

  const idOf = (text: string) => {
    const { key } = whole.rows.find(row => row.kind === 'assistant' && row.text === text)!
    // The around option takes the id of a message, while a row has only its key, so the id is
    // looked up by way of messageKeys.
    return Object.keys(whole.messageKeys).find(id => whole.messageKeys[id]!.includes(key))
  }
  const middle = await loadHistory(live, chatId, 4, { around: idOf('Answer 3') })
  // Answer 3 is row 5, counted from 0, and a limit of 4 gives rows 3 to 6: two before it and one
  // after.
  expect(middle.rows).toEqual(whole.rows.slice(3, 7))
  expect(middle.hasMore).toBe(true)
  const last = await loadHistory(live, chatId, 4, { around: idOf('Answer 5') })
  // Nothing follows row 9, yet the page still has four rows, 6 to 9, because it reaches further
  // back instead.
  expect(last.rows).toEqual(whole.rows.slice(6))
})

test('a chat that is opened in the middle of a reply shows all of it, and what it waits for', async () => {
  const { live, road, newCompanion, send, event, finished, shown } = withRoad(await backendFixture())
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  // An entry in preparingTurns alone makes the chat count as running, before it has a single row.
  // It is taken out again before the real message is sent.
  live.preparingTurns.set(chatId, new AbortController())
  expect(await loadHistory(live, chatId, 10)).toMatchObject({ rows: [], running: true, activity: 'Starting' })
  live.preparingTurns.clear()

  await send(agentId, '!say So far\n!call Bash {"command":"echo found"}\n!say $result')
  // The reply halts here until the command is allowed, so the chat can be read half-way, with its
  // first words and the call already there.
  const asked = await event(({ type }) => type === 'approval.requested')
  const request = asked.type === 'approval.requested' ? asked.request : null
  const newest = await loadHistory(live, chatId, 10)
  expect(newest).toMatchObject({ running: true, activity: 'Waiting for approval', approvals: [request] })
  expect(newest.rows.map(rowIdentity)).toEqual(shown(chatId).map(rowIdentity))
  expect(newest.rows.map(({ kind }) => kind)).toEqual(['user', 'assistant', 'tool_call'])
  // A page before a cursor must not repeat the rows of the reply in progress, though it still
  // tells that the chat is running.
  const earlier = await loadHistory(live, chatId, 10, { before: Object.keys(newest.messageKeys).at(-1) })
  expect([earlier.rows, earlier.running]).toEqual([[], true])

  await respondApproval(road, chatId, request!.requestId, { behavior: 'allow' })
  await finished(chatId)
  const whole = await loadHistory(live, chatId, 10)
  expect(whole).toMatchObject({ running: false, activity: null, approvals: [] })
  expect(whole.rows.map(({ date, ...row }) => row)).toEqual(shown(chatId))
})

test('a page that takes too long is asked for once more, and any other failure is told as it is', async () => {
  const faults = 'conversation_messages_list refuse Timed out waiting for the disk'
  // The fault is set for three requests. The first load uses up two of them, its own and the
  // repeat, and rejects. The second meets the third fault, asks again and gets the empty chat.
  const { live, newCompanion } = await backendFixture('local', { env: { LETTA_FAULTS: `${faults} *3` } })
  const chatId = mainChatId(await newCompanion())
  await expect(loadHistory(live, chatId, 10)).rejects.toThrow('Timed out waiting for the disk')
  expect((await loadHistory(live, chatId, 10)).rows).toEqual([])
})
