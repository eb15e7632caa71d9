/*
 * Tests how a chat's history is read, page by page, and joined with rows already on screen and
 * with live events. The bridge's loadHistory is scripted in each test, either with fixed pages or
 * with a model of a chat of 40 messages that answers by limit and cursor. The tests follow earlier
 * pages, refreshes, passages around a found message, requests that overtake one another, and
 * failures. The last two cover history volumes and a new chat that quotes an old one.
 */
import { expect, test, vi } from 'vitest'
import type { ChatRow, HistoryPage } from '../../../bridge/records/chat.ts'
import { sampleChat, samplePage } from '../fixture/bridge.ts'
import { chatting } from '../fixture/chatting.ts'
import { settled, startedStore } from '../fixture/store.ts'
import { optimisticUserRow } from '../rows/row-merging.ts'

const rows = (...keys: string[]): ChatRow[] => keys.map(key => ({ kind: 'assistant', key, text: key }))
const page = (keys: string[], change: Partial<HistoryPage> = {}) => samplePage({ rows: rows(...keys), ...change })

/**
 * Starts a store and loads the first page into c1 before the test goes on, so later loads meet
 * rows that are already held. flushQueue is a mock, which lets a test count how often the queue
 * was let go.
 */
async function chatWith(first: HistoryPage) {
  const scripted = await startedStore()
  const { get, replies } = scripted
  const flushed = vi.fn()
  scripted.store.setState({ flushQueue: flushed })
  replies.loadHistory = () => first
  await get().loadHistory('c1')
  const keys = () => get().chats.c1?.rows.map(({ key }) => key)
  // Scripts the next reply and then loads. An Error becomes a rejected request. The reply stays in
  // place for further requests, so a load that asks twice gets the same page twice.
  const load = async (next: HistoryPage | Error, how: Parameters<ReturnType<typeof get>['loadHistory']>[1]) => {
    replies.loadHistory = () => (next instanceof Error ? Promise.reject(next) : next)
    return get().loadHistory('c1', how)
  }
  return { ...scripted, keys, load, flushed }
}

test('earlier pages go before the rows on screen until one leads back to where reading was', async () => {
  const { get, keys, replies, calls } = await chatWith(page(['c', 'd'], { nextBefore: 'm-c', hasMore: true }))
  replies.loadHistory = () => page(['a', 'b'], { nextBefore: 'm-a', hasMore: true })
  await get().loadEarlier('c1')
  expect(keys()).toEqual(['a', 'b', 'c', 'd'])
  expect(get().chats.c1).toMatchObject({ nextBefore: 'm-a', hasMore: true })

  // A refresh of the newest page leaves the oldest cursor alone.
  replies.loadHistory = () => page(['c', 'd', 'e'], { nextBefore: 'm-c', hasMore: true })
  await get().loadHistory('c1', { quiet: true })
  // m-a, the cursor of the oldest page, must survive, or the next earlier page would bring a and b
  // again. historyCursors holds m-c, the cursor already used.
  expect(get().chats.c1).toMatchObject({ nextBefore: 'm-a', historyCursors: ['m-c'] })

  // This page's cursor is m-c, which was used before. Following it would go round in a circle, so
  // reading ends although the page itself says there is more.
  replies.loadHistory = () => page(['a'], { nextBefore: 'm-c', hasMore: true })
  await get().loadEarlier('c1')
  expect(get().chats.c1).toMatchObject({ hasMore: false })
  const made = calls('loadHistory').length
  await get().loadEarlier('c1')
  // With hasMore false a further request for earlier rows makes no call.
  expect(calls('loadHistory')).toHaveLength(made)
})

test('earlier messages that were summarised meanwhile do not vanish without a word', async () => {
  const summary: ChatRow = { kind: 'compaction', key: 's', summary: 'Before.' }
  const { get, replies } = await chatWith(
    samplePage({ rows: [...rows('c'), summary], nextBefore: 'm-c', hasMore: true }),
  )
  // The cursor promised more, but the page is empty. Together with the summary among the rows this
  // means the earlier messages were summarised, and the user gets a notice.
  replies.loadHistory = () => page([])
  await get().loadEarlier('c1')
  expect(get().notice).toEqual({ done: expect.stringContaining('summarised meanwhile') })
})

test('a refresh that misses the rows on screen reads a larger page, and then begins anew', async () => {
  const { get, keys, load, calls, store } = await chatWith(page(['a', 'b'], { nextBefore: 'm-a', hasMore: true }))
  // This message has not reached the history yet, so no page can contain it. It must outlast the
  // replacement of the other rows.
  const pending = optimisticUserRow('On its way', 'o1', 0)
  store.setState(({ chats }) => ({ chats: { c1: { ...chats.c1!, rows: [...chats.c1!.rows, pending] } } }))
  await load(page(['x', 'y'], { nextBefore: 'm-x', hasMore: true }), { quiet: true })
  // The page of 100 shares no row with a and b, so 500 are asked for. The reply is the same, the
  // gap stays open, and the held rows and cursors give way to the new page.
  expect(calls('loadHistory').slice(-2)).toEqual([
    ['c1', 100],
    ['c1', 500],
  ])
  expect(keys()).toEqual(['x', 'y', 'user:otid:o1'])
  expect(get().chats.c1).toMatchObject({ nextBefore: 'm-x', historyCursors: [] })
})

/** A chat of 40 messages, as the main process reads it. */
const messages = Array.from({ length: 40 }, (_, at) => `m${String(at + 10)}`)
/**
 * Answers as the bridge would for the messages m10 to m49. Without a cursor it gives the newest
 * ones, with before those that end just ahead of it, and with around a page with the message near
 * its middle.
 */
function pageOf(limit: number, { before, around }: { before?: string; around?: string } = {}): HistoryPage {
  // The end is exclusive. For a limit of 10 around m15, at index 5, it is 5 + 5 + 1 = 11, so the
  // page is m11 to m20. Near the newest message it stops at 40.
  const end = around ? Math.min(messages.indexOf(around) + limit / 2 + 1, 40) : before ? messages.indexOf(before) : 40
  // A message that isn't in the chat gives the newest page, which is how the tests play a message
  // that a summary has replaced.
  if (around && !messages.includes(around)) return pageOf(limit)
  const shown = messages.slice(Math.max(0, end - limit), end)
  const messageKeys = Object.fromEntries(shown.map(id => [id, [id]]))
  // hasMore turns false once the page begins with m10, the first message.
  return page(shown, { messageKeys, nextBefore: shown[0]!, hasMore: shown[0] !== messages[0] })
}

async function longChat() {
  const scripted = await startedStore()
  scripted.store.setState({ conversations: [sampleChat('c1')] })
  // A tenth of the real pages.
  scripted.replies.loadHistory = (_id, limit, cursor) => pageOf(limit / 10, cursor)
  return scripted
}

test('a found message is read in its surroundings, apart from the newest rows until reading has joined them', async () => {
  const { get, emit } = await longChat()
  // What the user sees is the passage while there is one, and otherwise the chat's own rows.
  const shown = () => {
    const { passage, rows } = get().chats.c1!
    return (passage ?? { rows }).rows.map(({ key }) => key)
  }
  get().openChat('c1', 'm15')
  await settled()
  // The passage is m11 to m20, while the newest page, m40 to m49, is held apart in rows.
  expect(shown()).toEqual(messages.slice(1, 11))
  // What is said meanwhile belongs to the end, and no refresh moves who reads here.
  emit({ type: 'turn.rows', conversationId: 'c1', rows: rows('new') })
  await get().loadHistory('c1', { quiet: true })
  expect(shown()).toEqual(messages.slice(1, 11))
  await get().loadEarlier('c1')
  // One message, m10, lies before the passage, so the earlier page adds just that one.
  expect(shown()).toEqual(messages.slice(0, 11))

  await get().loadLater('c1')
  // The passage now reaches m30 and the newest rows begin at m40, so the two are still apart.
  expect(shown()).toEqual(messages.slice(0, 21))
  await get().loadLater('c1')
  // The second later page closes the gap to m40. The passage is dissolved into rows, and as m10 is
  // among them there is nothing earlier to read.
  expect(get().chats.c1).toMatchObject({ passage: null, hasMore: false })
  expect(shown()).toEqual([...messages, 'new'])

  // It stays a chat from its beginning to its end.
  get().openChat('c1', 'm12')
  // m12 is already among the joined rows, so opening it makes no new passage and loses none of
  // them.
  await settled()
  expect(shown()).toEqual([...messages, 'new'])
})

test('who has read enough around a found message goes back to the newest ones', async () => {
  const { get } = await longChat()
  get().openChat('c1', 'm15')
  await settled()
  get().leavePassage('c1')
  // The ten newest rows were held beside the passage all along, so leaving it needs no wait for a
  // read.
  expect(get().chats.c1).toMatchObject({ passage: null, rows: { length: 10 } })
  expect(get().chats.c1!.rows.at(-1)!.key).toBe('m49')
})

test('a found message that a summary has replaced leaves the chat as it is, and says so', async () => {
  const { get } = await longChat()
  get().openChat('c1', 'gone')
  await settled()
  expect(get().chats.c1!.rows.at(-1)!.key).toBe('m49')
  // The summary is told through focus, so the general notice stays empty.
  expect(get()).toMatchObject({ focus: { messageId: 'gone', summarised: true }, notice: null })
})

test('the newest request wins, and says so', async () => {
  const { get, replies, keys } = await chatWith(page([]))
  const slow = Promise.withResolvers<HistoryPage>()
  replies.loadHistory = () => slow.promise
  const first = get().loadHistory('c1')
  expect(get().chats.c1?.loading).toBe(true)
  // The quiet read gives way to the one under way and returns false at once. If it waited for the
  // reply, the test would hang here, as slow is not resolved yet.
  expect(await get().loadHistory('c1', { quiet: true })).toBe(false)
  replies.loadHistory = () => page(['new'])
  // A read that isn't quiet overtakes the pending one, and true tells its caller that the rows
  // were taken.
  expect(await get().loadHistory('c1')).toBe(true)
  // The overtaken reply arrives last. Taking it would put 'old' in place of 'new'.
  slow.resolve(page(['old']))
  expect(await first).toBe(false)
  expect(keys()).toEqual(['new'])
})

test('live events know better than a page that they overtook', async () => {
  const { get, replies, emit } = await chatWith(page([]))
  const slow = Promise.withResolvers<HistoryPage>()
  replies.loadHistory = () => slow.promise
  const loaded = get().loadHistory('c1', { quiet: true })
  // The turn starts while the page is on its way. The page was read without it, so its rows may be
  // taken but not its word on whether a turn is running.
  emit({ type: 'turn.started', conversationId: 'c1' })
  slow.resolve(page(['a']))
  await loaded
  expect(get().chats.c1).toMatchObject({ running: true, activity: 'Starting', loaded: true })
})

test('a turn that only history tells of lets the queue go on when it ends', async () => {
  const { get, load, flushed, store } = await chatWith(page([]))
  // No turn.started event came for this turn, so no turn.finished may come either. The page is the
  // one sign that it runs.
  await load(page([], { running: true, activity: 'Thinking' }), { quiet: true })
  expect(get().chats.c1).toMatchObject({ running: true, activity: 'Thinking' })
  store.setState(({ chats }) => ({ chats: { c1: { ...chats.c1!, stopRequested: true } } }))
  // The next page shows no turn, which counts as its end: the turn's fields are cleared,
  // stopRequested with them, and the queue is flushed once.
  await load(page([]), { quiet: true })
  expect(get().chats.c1).toMatchObject({ running: false, activity: null, stopRequested: false })
  expect(flushed).toHaveBeenCalledExactlyOnceWith('c1')
})

// When history brings more text than the chat held, the reply went on and the error is taken back.
// When the text is still 'Half', the error stands.
test.each([
  ['went on to its end', 'Half of it, and the rest.', null],
  ['stands as it stood', 'Half', 'The connection was lost.'],
])('the end of a reply that was lost from view and %s', async (_, text, error) => {
  const { get, emit, replies, chat } = await chatting()
  const said = (words: string) => ({ kind: 'assistant', key: 'a', text: words }) as const
  emit({ type: 'turn.rows', conversationId: 'c1', rows: [said('Half')] })
  // A turn that ends with an error makes a loaded chat read its history at once. That read is
  // refused here, so the comparison is left to the read below.
  replies.loadHistory = () => Promise.reject(new Error('Away.'))
  emit({ type: 'turn.finished', conversationId: 'c1', error: 'The connection was lost.', mayGoOn: true })
  await settled()
  replies.loadHistory = () => samplePage({ rows: [said(text)] })
  await get().loadHistory('c1', { quiet: true })
  expect(chat().error).toBe(error)
})

test('a failure is told unless the read was quiet', async () => {
  const { get, load, keys } = await chatWith(page(['a']))
  await load(new Error('Gone.'), { quiet: true })
  expect(get().chats.c1?.historyError).toBeNull()
  // A timeout is told in words for the user, not with the bridge's own message. The rows on screen
  // stay through both failures.
  await load(new Error('Timed out waiting for list_messages'), {})
  expect(get().chats.c1).toMatchObject({
    loading: false,
    historyError:
      "Letta took too long to send this chat's messages. It may be busy with a reply in this chat. Try again in a moment.",
  })
  expect(keys()).toEqual(['a'])
})

test('an open volume is read whole once it is known as one', async () => {
  const { get, replies, calls } = await startedStore()
  // v1 is opened before the store knows any volumes, so it is first read like an ordinary chat.
  // Once the list names it, it is read again with a limit of 500.
  get().openChat('v1')
  await settled()
  replies.listHistory = () => [sampleChat('v1')]
  await get().loadHistoryVolumes()
  expect(calls('loadHistory').at(-1)).toEqual(['v1', 500])
  replies.listHistory = () => Promise.reject(new Error('Busy.'))
  await get().loadHistoryVolumes()
  // A failed list keeps the volumes already known and stores the error beside them.
  expect(get()).toMatchObject({ historyVolumes: [{ id: 'v1' }], historyVolumesError: 'Busy.' })
})

test('a new chat takes up an old one after what is already written there', async () => {
  const { get } = await startedStore()
  const quote = Array.from({ length: 20 }, (_, line) => `line ${line + 1}`).join('\n')
  get().continueFromHistory(quote, null)
  // The new chat has no id yet, so its draft is kept under the agent's key.
  const carried = get().drafts['new:anna']!
  expect(carried).toMatch(/^Picking up from our earlier chat:\n> line 1\n(?:> line \d+\n){10}> line 12\n\n$/)
  get().setDraft('Mine  ')
  get().continueFromHistory(quote, null)
  // The spaces after 'Mine' are trimmed and one blank line parts it from the quote, so what the
  // user had written stays in front.
  expect(get()).toMatchObject({ activeId: null, view: 'chat', drafts: { 'new:anna': `Mine\n\n${carried}` } })
})
