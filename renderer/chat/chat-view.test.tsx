/*
 * Drives the whole chat screen against a store with a scripted bridge and checks what the person
 * can see, reach or press. Each test opens chat c1 through openChat, with rows or with replies
 * that replace the scripted ones, then goes on by emitted events, presses or store calls. The
 * order counts: the chat is opened in the store before the screen is drawn, and later changes to
 * the store are wrapped in act, so that the screen has followed before the next look.
 */
import { act, fireEvent, render, screen, within } from '@testing-library/react'
import type { ReactNode } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { ChatRow } from '../../bridge/records/chat.ts'
import { type Replies, sampleChat, samplePage, sampleSettings } from '../store/fixture/bridge.ts'
import { settled, startedStore } from '../store/fixture/store.ts'
import { StoreProvider } from '../store/use-app-store.tsx'
import { ChatView } from './chat-view.tsx'
import { HistoryDialog } from './history/history-dialog.tsx'

const said = (key: string, text: string, kind: 'user' | 'assistant' = 'assistant'): ChatRow => ({ kind, key, text })

/** Anna's chat "c1" is open with these rows. */
async function openChat(rows: ChatRow[], replies: Replies = {}) {
  const scripted = await startedStore({
    listConversations: () => [sampleChat('c1', { title: 'Plans' })],
    loadHistory: () => samplePage({ rows }),
    latestMessageMark: () => 'first',
    ...replies,
  })
  scripted.get().openChat('c1')
  await settled()
  // Drawing it again through add puts something beside the chat, or takes it away when add is
  // called bare; store and chat stay as they are.
  const show = (more?: ReactNode) => (
    <StoreProvider bridge={scripted.bridge} store={scripted.store}>
      <ChatView />
      {more}
    </StoreProvider>
  )
  const { rerender } = render(show())
  await act(settled)
  return { ...scripted, add: (more?: ReactNode) => rerender(show(more)) }
}

const button = (name: string | RegExp) => screen.getByRole('button', { name })

test('the arrow keys lead from message to message, and leave what is inside one alone', async () => {
  const call = { toolCallId: 't', toolName: 'Bash', toolInput: {}, status: 'complete' }
  const rows: ChatRow[] = [
    said('a', 'One', 'user'),
    { kind: 'tool_call', key: 'b', ...call },
    said('c', 'Two [here](/x)'),
  ]
  const { emit } = await openChat(rows)
  // The call has no article of its own: three rows, but two messages for the keys to go between.
  const [one, two] = screen.getAllByRole('article') as [HTMLElement, HTMLElement]
  // Only one message at a time can be reached by Tab, at first the newest; focus takes that place
  // along.
  expect([one.tabIndex, two.tabIndex]).toEqual([-1, 0])
  act(() => one.focus())
  expect([one.tabIndex, two.tabIndex]).toEqual([0, -1])
  const press = (key: string, more = {}) => fireEvent.keyDown(document.activeElement!, { key, ...more })
  // Each step starts where the last one left the focus. A key with Shift does nothing, and
  // ArrowDown on the last message stays there.
  const steps: [string, object, HTMLElement][] = [
    ['ArrowDown', { shiftKey: true }, one],
    ['ArrowDown', {}, two],
    ['ArrowDown', {}, two],
    ['Home', {}, one],
    ['End', {}, two],
  ]
  for (const [key, more, focused] of steps) {
    press(key, more)
    expect(document.activeElement).toBe(focused)
  }
  const link = within(two).getByRole('link')
  act(() => link.focus())
  press('ArrowUp')
  expect(document.activeElement).toBe(link)
  // With the next reply, the last one is wanted again.
  act(() => one.focus())
  act(() => emit({ type: 'turn.started', conversationId: 'c1' }))
  expect([one.tabIndex, two.tabIndex]).toEqual([-1, 0])
})

test('a question that is answered while the reply goes on takes no second answer, until the first is taken back', async () => {
  const options = ['Early', 'Late'].map(label => ({ label, description: 'A boat' }))
  const questions = [{ question: 'Which boat?', header: 'Boat', options }]
  const asked = { type: 'ask_user_question', version: 2, toolCallId: 't', questions }
  // The questions are read from the call's result, which is JSON text, and not from its empty
  // toolInput.
  const result = { content: JSON.stringify(asked), isError: false }
  const call = { toolCallId: 't', toolName: 'AskUserQuestion', toolInput: {}, status: 'complete', result }
  const loadHistory = () => samplePage({ rows: [{ kind: 'tool_call', key: 'a', ...call }], running: true })
  const { get, store } = await openChat([], { loadHistory })
  // A lone question with a single choice is answered by the press alone. As the reply still runs,
  // the answer waits in the queue, and that is enough to take the question off the screen.
  fireEvent.click(button(/^Early/))
  expect(screen.queryByText('Which boat?')).toBeNull()
  const [answer, ...more] = get().chats.c1!.queue
  expect(more).toEqual([])
  // With the queued answer gone nothing answers the call any more, so the form is back.
  act(() => get().removeQueued(answer!.id))
  expect(screen.getByText('Which boat?')).toBeTruthy()

  // A search may lead to the question alone, far above its answer.
  const chat = get().chats.c1!
  // The question's row moves into the passage, while the chat's own rows keep just the sent
  // answer. The question must stay hidden, so answers have to be looked for outside the passage
  // too.
  const passage = { rows: chat.rows, messageKeys: {}, nextBefore: null, hasMore: false, loading: false }
  const rows = [said('b', answer!.text, 'user')]
  act(() => store.setState({ chats: { c1: { ...chat, rows, passage } } }))
  expect(screen.queryByText('Which boat?')).toBeNull()
})

test('a run of calls tells what was done, and what waits for the person or runs by now', async () => {
  // Left out, content means a call without a result, still under way; an empty string is a result,
  // and counts as done.
  const call = (toolCallId: string, content?: string): ChatRow => ({
    kind: 'tool_call',
    key: toolCallId,
    toolCallId,
    toolName: 'Bash',
    toolInput: { command: toolCallId },
    status: 'running',
    ...(content !== undefined && { result: { content, isError: false } }),
  })
  const { emit } = await openChat([
    said('a', 'Go', 'user'),
    call('one', ''),
    call('two', ''),
    call('three'),
    call('four'),
  ])
  const run = () => screen.getByText(/^Ran 2 commands/).textContent
  // All four have the status running, but no reply runs yet, so the two without a result aren't
  // named.
  expect(run()).toBe('Ran 2 commands')
  const request = { requestId: 'r', toolCallId: 'four', toolName: 'Bash', input: {}, suggestions: [] }
  act(() => emit({ type: 'turn.started', conversationId: 'c1' }))
  expect(run()).toBe('Ran 2 commands · now: running a command four')
  act(() => emit({ type: 'approval.requested', conversationId: 'c1', request }))
  // The request carries the call's id, which turns running into wants to run for this call alone;
  // the opened run below shows that three still counts as running.
  expect(run()).toBe('Ran 2 commands · now: wants to run a command four')
  fireEvent.click(button(/^Ran 2 commands/))
  expect(screen.getAllByText(/^(?:Ran|Running|Wants to run) a command$/).map(label => label.textContent)).toEqual([
    'Ran a command',
    'Ran a command',
    'Running a command',
    'Wants to run a command',
  ])
})

test('a run of calls opens when a search leads to one of them', async () => {
  const calls = ['a', 'b', 'c', 'd'].map(
    (key): ChatRow => ({
      kind: 'tool_call',
      key,
      toolCallId: key,
      toolName: 'MessageChannel',
      toolInput: { channel: 'telegram', action: 'upload-file', media: `/${key}.png`, message: 'Your cat' },
      status: 'complete',
    }),
  )
  const { get } = await openChat(calls)
  expect(screen.queryByText('c.png')).toBeNull()
  // Twice, because the second search is for the same row after the run was closed by hand: it has
  // to open again though the target hasn't changed.
  for (let time = 0; time < 2; time++) {
    await act(async () => get().openChat('c1', 'c'))
    screen.getByText('c.png')
    fireEvent.click(screen.getByRole('button', { name: 'Called 4 tools' }))
    expect(screen.queryByText('c.png')).toBeNull()
  }
})

test('a search leads to the words, also where an account has a thought under the same id', async () => {
  // Both rows come from the id m1 and differ in the suffix alone, so a search for m1 needs the
  // kind to tell them apart.
  const rows: ChatRow[] = [{ kind: 'reasoning', key: 'm1:r', text: 'Hm.' }, said('m1:a', 'The kestrel')]
  const { emit, get } = await openChat(rows)
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ showReasoning: true }) }))
  const outlined = () => document.querySelector('.outline-accent')?.textContent
  for (const [kind, words] of [
    ['assistant', 'The kestrel'],
    ['reasoning', 'Thought'],
  ]) {
    await act(async () => get().openChat('c1', 'm1', { kind }))
    expect(outlined()).toContain(words)
  }
})

test('on a server for several people, a permission that is somebody else’s to give isn’t asked of everybody', async () => {
  const { emit, store } = await openChat([said('a', 'Go', 'user')])
  // Only these two are faked, and only after the chat has opened, so the load above isn't held up
  // by a clock that stands still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  act(() => {
    store.setState({ settings: sampleSettings({ backend: 'remote' }) })
    emit({ type: 'turn.started', conversationId: 'c1' })
    emit({ type: 'turn.activity', conversationId: 'c1', activity: 'Waiting for approval', phase: 'approval' })
  })
  // One's own question comes a moment later.
  act(() => vi.advanceTimersByTime(1000))
  expect(screen.getByText('Waiting for your say-so…')).toBeTruthy()
  // The second 1000 ms complete the 2000 that the dock waits before it says that the question is
  // asked elsewhere.
  act(() => vi.advanceTimersByTime(1000))
  expect(screen.getByText('Waiting for a permission…')).toBeTruthy()
  const request = { requestId: 'r', toolCallId: null, toolName: 'Bash', input: {}, suggestions: [] }
  act(() => emit({ type: 'approval.requested', conversationId: 'c1', request }))
  // A request of one's own ends the wait for others at once, without any time passing.
  expect(screen.getByText('Waiting for your say-so…')).toBeTruthy()
})

test('a reply says which connectors it goes without, and why, until the next one has them', async () => {
  const { emit } = await openChat([said('a', 'Go', 'user')])
  const missingTools = [{ connector: 'Notes', reason: "It hasn't answered yet." }]
  act(() => emit({ type: 'turn.started', conversationId: 'c1', missingTools }))
  fireEvent.click(button('Missing in this reply: the tools of Notes'))
  expect(screen.getByText("Notes: It hasn't answered yet.")).toBeTruthy()
  act(() => emit({ type: 'turn.started', conversationId: 'c1' }))
  expect(screen.queryByText(/Missing in this reply/)).toBeNull()
})

test('a chat that could not be read says why, and is read again when asked', async () => {
  const { replies } = await openChat([], { loadHistory: () => Promise.reject(new Error('Disk gone.')) })
  expect(screen.getByRole('alert').textContent).toContain('Disk gone.')
  replies.loadHistory = () => samplePage({ rows: [said('a', 'Back')] })
  await act(async () => {
    fireEvent.click(button('Try again'))
    await settled()
  })
  expect(screen.getByText('Back')).toBeTruthy()
  expect(screen.queryByRole('alert')).toBeNull()
})

test('a chat with news is followed when the messages before them come', async () => {
  // Height of the content and scroll position of the pretended page. The position is kept to
  // height minus 640 at most, the furthest that a window of 640 can scroll: 60 at a height of 700,
  // and 10 at 650.
  let [height, top] = [700, 0]
  const within = (next: number) => Math.min(next, height - 640)
  // A page without a browser has no heights.
  const heights = {
    clientHeight: { get: () => 640 },
    scrollHeight: { get: () => height },
    scrollTop: { get: () => (top = within(top)), set: (next: number) => (top = within(next)) },
  }
  for (const [name, how] of Object.entries(heights)) {
    Object.defineProperty(HTMLDivElement.prototype, name, { ...how, configurable: true })
    onTestFinished(() => void Reflect.deleteProperty(HTMLDivElement.prototype, name))
  }
  const history = Promise.withResolvers<ReturnType<typeof samplePage>>()
  await openChat([], { loadHistory: () => history.promise })
  expect(top).toBe(60)
  // "Loading messages" goes, and the rest is there before the browser tells that the page has moved.
  height = 650
  history.resolve(samplePage({ rows: [said('a', 'One')] }))
  await act(settled)
  const scroller = document.querySelector('[data-transcript]')!
  expect(scroller.scrollTop).toBe(10)
  height = 1200
  // The scroll event comes late, when the content has grown to 1200 and the end lies at 560.
  // Position 10 must not be taken for the person having scrolled up, or the button to the latest
  // would show.
  fireEvent.scroll(scroller)
  expect(screen.queryByRole('button', { name: 'Jump to latest' })).toBeNull()
})

test('older history is read-only, and goes on in a new chat', async () => {
  const volume = (id: string, of: string, title: string) =>
    sampleChat(id, { title, history: { of, part: 1, firstAt: '2024-03-01T10:00:00Z', lastAt: '2024-03-01T11:00:00Z' } })
  const asked = '<channel-notification source="telegram" sender_name="Ana">When?</channel-notification>'
  const toolInput = { action: 'send', channel: 'telegram', message: 'The boat leaves at eight.' }
  const call = { toolCallId: 't', toolName: 'MessageChannel', toolInput, status: 'complete' }
  // The companion had nothing to say to it.
  const checkIn: ChatRow = { kind: 'user', key: 'c', text: 'How did it go?', source: 'controller' }
  const { get, add } = await openChat(
    [said('asked', asked, 'user'), { kind: 'tool_call', key: 'b', ...call }, checkIn],
    {
      listHistory: () => [
        volume('v1', 'c9', 'History · Ferry · times · 2024-03-01 to 2024-03-01'),
        volume('v2', 'main', 'x'),
      ],
    },
  )
  add(<HistoryDialog onClose={() => add()} />)
  const groups = [...document.querySelectorAll('details')]
  // The main chat's part is named by what it belongs to, not by its title x, and stands first
  // though it was listed second. The other heading is its title without the word History and the
  // dates.
  expect(groups.map(group => [group.querySelector('summary')!.textContent, group.open])).toEqual([
    ['Main chat· 1 part', false],
    ['Ferry · times· 1 part', false],
  ])
  await act(async () => {
    fireEvent.click(within(groups[1]!).getByText(/2024/))
    await settled()
  })
  expect(screen.getByRole('heading', { level: 1 }).textContent).toMatch(/^Ferry · times · history · .*2024$/)
  expect(screen.queryByRole('textbox')).toBeNull()
  fireEvent.click(button('Continue from here'))
  expect(get().activeId).toBeNull()
  // The quote is what the tool call sent, passing over the check-in that stands after it.
  expect(get().drafts['new:anna']).toMatch(/^Picking up from our earlier chat on .*\n> The boat leaves at eight\.\n\n$/)

  await act(async () => {
    get().openChat('v1', 'asked')
    await settled()
  })
  fireEvent.click(button('Continue from here'))
  // Opened at the first message, the quote is that message instead, with the sender's name taken
  // from the notification's markup.
  expect(get().drafts['new:anna']).toMatch(/\n> Ana: When\?\n\n$/)
})

test('a chat is read again when its newest message is another, until that was seen', async () => {
  const scripted = await openChat([said('a', 'One')])
  vi.useFakeTimers()
  const reads = () => scripted.calls('loadHistory').length
  const look = () => act(async () => fireEvent.focus(window))
  const before = reads()
  await look()
  // The mark is the same as when the chat was opened, so a look back at the window reads nothing.
  expect(reads()).toBe(before)
  scripted.replies.latestMessageMark = () => 'second'
  scripted.replies.loadHistory = () => Promise.reject(new Error('Busy.'))
  // This read fails, so the new mark mustn't count as seen: the next look has to try again.
  await look()
  scripted.replies.loadHistory = () => samplePage({ rows: [said('a', 'One'), said('b', 'From elsewhere')] })
  await look()
  expect(screen.getByText('From elsewhere')).toBeTruthy()
  const seen = reads()
  await look()
  expect(reads()).toBe(seen)
})
