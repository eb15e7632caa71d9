/*
 * Drives the whole composer through the page as a person would, and checks the store and the
 * recorded bridge calls for what came of it. Each test puts the composer into a chat with the
 * shared fixture, replaces bridge answers where it needs others, and then types, presses or
 * changes the state of the chat. The small helpers at the top find the field and the command list
 * anew on each call, so they stay right after a redraw. Waiting for effects is left to the
 * fixture's helpers, and where files are read, to waitFor.
 */
import { act, cleanup, fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ModelSummary } from '../../../bridge/records/agents.ts'
import { sampleAgent, sampleSettings } from '../../store/fixture/bridge.ts'
import { settled } from '../../store/fixture/store.ts'
import { button, click, doing, hasButton, press, showInChat } from '../shown-chat.fixture.tsx'
import { Composer } from './composer.tsx'

const field = () => screen.getByRole<HTMLTextAreaElement>('textbox')
/**
 * Replaces the whole text in one change and does not add to it, so typing '/rem' after '/' gives
 * '/rem'.
 */
const type = (value: string) => doing(() => fireEvent.change(field(), { target: { value } }))
const key = (key: string, more = {}) => doing(() => fireEvent.keyDown(field(), { key, ...more }))
/**
 * The first word of each option, which is enough to tell whether the list is open and how long it
 * is.
 */
const options = () => screen.queryAllByRole('option').map(option => option.textContent?.split(' ')[0])
/**
 * Cut to eight characters because the parts of an option run together in its text: '/tidy' and its
 * label give '/tidyMod', and '/remember' becomes '/remembe'.
 */
const marked = () => screen.getByRole('option', { selected: true }).textContent?.slice(0, 8)

test('Enter sends once there is something to send, and never ends a word that is being composed', async () => {
  const { sent, get } = await showInChat(<Composer disabled={false} />)
  expect(document.activeElement).toBe(field())
  await key('Enter')
  // Blank text does not count as content, so Send stays disabled.
  await type('  ')
  expect(button('Send').disabled).toBe(true)
  await type('にほ')
  await key('Enter', { isComposing: true })
  await key('Enter', { shiftKey: true })
  // Covers the three presses of Enter so far: in an empty field, within a composition, and with
  // Shift.
  expect(sent()).toEqual([])
  await key('Enter')
  expect(sent()).toEqual(['c1: にほ'])
  expect(field().value).toBe('')
  // A draft is kept under its chat's key: the other chat opens with an empty field, and the words
  // are back on return.
  await type('For this chat')
  act(() => get().openChat('main:anna'))
  await act(settled)
  expect(field().value).toBe('')
  act(() => get().openChat('c1'))
  expect(field().value).toBe('For this chat')
})

test('a chat that is opened has the keyboard, but one that has just been made takes it from nobody', async () => {
  const { get, store } = await showInChat(
    <>
      <button type="button">Schedules</button>
      <Composer disabled={false} />
    </>,
  )
  const elsewhere = button('Schedules')
  act(() => elsewhere.focus())
  // A focused button does not count as writing, so opening a chat may take the keyboard from it.
  await doing(() => get().openChat(null))
  expect(document.activeElement).toBe(field())
  await doing(() => store.setState({ pendingFirstMessage: { kind: 'user', key: 'first', text: 'Hello' } }))
  act(() => elsewhere.focus())
  // The chat gets its id in the same step in which the pending first message goes. That is the new
  // chat being made, not a person opening one, so the button keeps the keyboard.
  await doing(() => store.setState({ activeId: 'c2', pendingFirstMessage: null }))
  expect(document.activeElement).toBe(elsewhere)
})

test('a slash offers commands, which the keyboard moves through and picks', async () => {
  const { sent, calls } = await showInChat(<Composer disabled={false} />, {
    listChatCommands: conversationId => ({
      agentId: 'anna',
      conversationId,
      commands: [{ id: 'tidy', description: '', argument: null, source: 'mod' }],
      error: null,
    }),
    runCommand: () => ({ output: '', success: true, startedTurn: false, turnFinished: true, uncertain: false }),
  })
  await type('/')
  // Eight commands besides the one that the bridge lists here.
  expect(options()).toHaveLength(9)
  // Up from the first entry goes round to the last, which is the mod's command, and Down goes
  // round to the first again.
  await key('ArrowUp')
  expect(marked()).toBe('/tidyMod')
  await key('ArrowDown')
  expect(marked()).toBe('/remembe')
  await type('/rem')
  await key('Tab')
  // Tab completes the name and adds a space, and with that the list closes.
  expect([field().value, options()]).toEqual(['/remember ', []])
  await type('/remember')
  // Enter on the complete name also just adds the space. The check on runCommand at the end proves
  // that nothing ran here, as it finds 'dream' alone.
  await key('Enter')
  expect(field().value).toBe('/remember ')
  await type('/co')
  await key('Escape')
  expect(field().value).toBe('')
  await type('/dream')
  await key('Enter')
  // The command runs in the open chat with an empty argument, and its line is not sent as a
  // message.
  expect(calls('runCommand')).toEqual([['c1', 'dream', '']])
  expect(sent()).toEqual([])
})

test('what the buttons offer follows how the chat stands', async () => {
  const { change, connection, chat, calls } = await showInChat(<Composer disabled={false} />)
  // Keeps the order of this list, not that of the page, so the expectations below do not depend on
  // the layout.
  const offered = () => ['Stop', 'Send', 'Queue message', 'Queue on hold'].filter(name => hasButton(name))
  const controls = { controls: { stop: 'available' } } as const
  expect(offered()).toEqual(['Send'])
  act(() => change({ running: true, execution: { ...chat().execution!, ...controls } }))
  // With an empty field there is nothing to queue, so Stop stands alone until something is typed.
  expect(offered()).toEqual(['Stop'])
  expect(field().placeholder).toBe('Message anna… It sends when the current reply finishes.')
  await type('Wait')
  expect(offered()).toEqual(['Stop', 'Queue message'])
  await press('Stop')
  expect(calls('stopTurn')).toHaveLength(1)
  act(() => change({ running: false, stopRequested: false, queuePauseReason: null }))
  // The text 'Wait' is still in the field, which is why a queue button is offered at all.
  await connection('lost')
  await act(settled)
  expect(offered()).toEqual(['Queue on hold'])
  expect(screen.getByText(/^Offline — drafts stay here/)).toBeTruthy()
  expect(field().disabled).toBe(false)
  // Where nothing can be written, nothing can be queued either.
  cleanup()
  await showInChat(<Composer disabled />, { getConnection: () => ({ status: 'connecting', backend: 'local' }) })
  expect(screen.queryByText(/^Offline/)).toBeNull()
})

test('a message that has just left can be stopped, though nobody has said so yet', async () => {
  const { change, get } = await showInChat(<Composer disabled={false} />)
  // Stop is unavailable and no reason is given. With a reason, stopReach would keep the refusal
  // even for a message that has just left.
  const execution = { ...get().chats.c1!.execution!, controls: { stop: 'unavailable' } as const }
  act(() => change({ execution }))
  await type('Hello')
  await press('Send')
  expect(button('Stop').getAttribute('aria-disabled')).toBe('false')
})

test('a Stop that would not reach the reply says why', async () => {
  const { change, get, calls } = await showInChat(<Composer disabled={false} />)
  const reason = 'This turn is running on another computer. Stop it there, or in Letta.'
  act(() => {
    const execution = { ...get().chats.c1!.execution!, controls: { stop: 'at-destination' } as const }
    change({ running: true, execution })
  })
  // The button is marked with aria-disabled and not really disabled, so a press still arrives and
  // can put the reason into the notice.
  expect(button(`Stop: ${reason}`).getAttribute('aria-disabled')).toBe('true')
  await press(`Stop: ${reason}`)
  expect([get().notice, calls('stopTurn')]).toEqual([reason, []])
})

const files = (...names: string[]) => names.map(name => new File(['x'], name))

const CELLS = '<style>td {}</style><table><tr><td>Bread</td><td>3</td></tr></table>'

// The columns are the picture's file name, the plain text, the HTML, and whether the text wins. An
// address wins when it stands in a table cell but loses beside an image tag, and text that merely
// repeats the file's name loses to the file.
test.each([
  ['cells', 'image.png', 'Bread\t3', CELLS, true],
  ['words without a form', 'image.png', 'Bread and\nbutter', '', true],
  ['a cell with an address', 'image.png', 'https://a.example/b', '<td>https://a.example/b</td>', true],
  ['a picture of a page', 'image.png', '', '<img src="https://a.example/b.png">', false],
  ['a picture with its address', 'image.png', 'https://a.example/b', '<img src="https://a.example/b">', false],
  ['a copied file', 'my holiday.png', 'my holiday.png', '', false],
])('of %s the text or the picture is pasted', async (_, name, text, html, isText) => {
  await showInChat(<Composer disabled={false} />)
  const data: Record<string, string> = { 'text/plain': text, 'text/html': html }
  const clipboardData = {
    files: [new File(['x'], name, { type: 'image/png' })],
    getData: (type: string) => data[type] ?? '',
  }
  // fireEvent returns false when the handler prevented the default. True therefore means that the
  // paste was left to the field, which takes the text.
  expect(fireEvent.paste(field(), { clipboardData })).toBe(isText)
})

test('files come by paste and by drop, and can be taken back', async () => {
  const { view, calls } = await showInChat(<Composer disabled={false} />)
  const pasted = fireEvent.paste(field(), { clipboardData: { files: files('a.txt', 'b.md') } })
  expect(pasted).toBe(false)
  await vi.waitFor(() => expect(hasButton('Remove b.md')).toBe(true))
  // A paste without files is not intercepted.
  expect(fireEvent.paste(field(), { clipboardData: { files: [] } })).toBe(true)
  const box = view.container.querySelector('[data-tour=composer]')!
  // Gives false when the box accepts the drag: dragged text passes by, files are taken.
  const drag = (types: string[]) => fireEvent.dragOver(box, { dataTransfer: { types, dropEffect: '' } })
  expect([drag(['text/plain']), drag(['Files'])]).toEqual([true, false])
  await doing(() => fireEvent.drop(box, { dataTransfer: { files: files('c.txt') } }))
  await vi.waitFor(() => expect(hasButton('Remove c.txt')).toBe(true))
  await press('Remove b.md')
  // Nothing was typed, so this also shows that attachments alone are enough to send.
  await press('Send')
  const [message] = calls('sendMessage')[0]!
  // The order of arrival survives the removal of the file between them.
  expect(message.attachments?.map(({ name }) => name)).toEqual(['a.txt', 'c.txt'])
})

test('waiting messages stand above the field until they are sent or taken back', async () => {
  const { change, write, finish, sent, waiting } = await showInChat(<Composer disabled={false} />)
  const list = () => within(screen.getByLabelText('Queued messages'))
  act(() => change({ running: true }))
  // The chat is running, so the three messages wait in the queue instead of leaving.
  await act(() => write('One', 'Two', 'Three'))
  expect(list().getByRole('status').textContent).toBe('Sends when the agent finishes')
  expect(hasButton('Send now')).toBe(false)
  // Index 1 is the message 'Two', which is why it is in neither list further down.
  await click(list().getAllByRole('button', { name: 'Remove from queue' })[1]!)
  await act(() => finish('It broke.'))
  expect(list().getByRole('status').textContent).toBe('Queue held after an error or unfinished command.')
  await press('Send now')
  // Send now lets the first message go and starts a reply with it, so 'Three' goes on waiting.
  expect([sent(), waiting()]).toEqual([['c1: One'], ['Three']])
  act(() => change({ queue: [{ id: 'q', text: 'Lost', attachments: [], cwd: '', deliveryUnconfirmed: true }] }))
  await press('Dismiss unconfirmed delivery record')
  expect(screen.queryByLabelText('Queued messages')).toBeNull()
})

test('without a companion or a connection nothing can be written', async () => {
  await showInChat(<Composer disabled />)
  expect([field().disabled, field().placeholder]).toEqual([true, 'Connect to Letta to start'])
  expect([button('Add').disabled, button('Send').disabled]).toEqual([true, true])
  // The folder can be chosen even while nothing can be written.
  expect(button(/^Working folder/).disabled).toBe(false)
})

const tier = (id: string, effort: string) => ({ id, effort })
/**
 * Two tiers share the effort 'max' on purpose: the reasoning menu below must list Max once.
 */
const opal: ModelSummary = {
  id: 'opal',
  handle: 'maker/opal',
  label: 'Opal',
  contextWindow: 200_000,
  source: { kind: 'key', label: 'Maker' },
  reasoning: [tier('opal', 'medium'), tier('opal-high', 'high'), tier('max-a', 'max'), tier('max-b', 'max')],
}

const menuItems = () => [...screen.getByRole('menu').querySelectorAll('[role^=menuitem]')].map(item => item.textContent)

test('the chips choose folder, model, reasoning and permissions', async () => {
  const { get, calls, emit } = await showInChat(<Composer disabled={false} />, {
    listAgents: () => [sampleAgent('anna', { model: 'maker/opal' })],
    listModels: () => [opal],
  })
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ recentCwds: ['/work', '/a/b/c'] }) }))
  const choose = (name: string | RegExp) => click(screen.getByRole('menuitemradio', { name }))
  await press('Working folder: /work')
  // The longer path is shortened to its last two parts in the menu, while the chip's name keeps it
  // whole.
  expect(menuItems()).toEqual(['/work', '.../b/c', 'Choose folder...'])
  await choose('.../b/c')
  expect(hasButton('Working folder: /a/b/c')).toBe(true)

  await press('Reasoning')
  expect(menuItems()).toEqual(['Medium (default)', 'High', 'Max'])
  await choose('High')
  // A reasoning tier is stored as a model choice of its own, by the id of the tier.
  expect(get().modelOverrides.c1).toBe('opal-high')
  expect(hasButton('Reasoning: High')).toBe(true)

  await press('Permissions: Ask first')
  // A pattern, because the entry's name goes on after this word.
  await choose(/^YOLO/)
  expect(calls('updateSettings').at(-1)).toEqual([{ permissionMode: 'unrestricted' }])
  expect(button('Permissions: YOLO').textContent).toBe('YOLO !')
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ permissionMode: 'strict' }) }))
  expect(button('Permissions: strict').textContent).toBe('strict')
})

test('the context meter tells how full the chat is, and gives it another size', async () => {
  // 30,000 of 200,000 tokens are 15 percent. With both reply counts at zero, the menu leaves out
  // its line about the last reply.
  const usage = { contextTokens: 30_000, contextWindow: 200_000, promptTokens: 0, completionTokens: 0 }
  const { change, calls, emit, get } = await showInChat(<Composer disabled={false} />, {
    listAgents: () => [sampleAgent('anna', { model: 'maker/opal' })],
    listModels: () => [opal],
    setConversationContextWindow: () => Promise.reject(new Error('Not now.')),
  })
  expect(hasButton(/^Context/)).toBe(false)
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ showUsage: true }) }))
  // The meter is switched on by the setting, but shows a dash until the chat has figures.
  expect(button('Context usage').textContent).toBe('–')
  act(() => change({ usage }))
  await press('Context 15% full')
  expect(screen.getByText('30,000 of 200,000 tokens (15%)')).toBeTruthy()
  expect(screen.queryByText(/^Last reply/)).toBeNull()
  expect(menuItems()).toContain('200k tokens (listed)')
  expect(menuItems()).toContain('1M tokens (above listed)')
  await click(screen.getByRole('menuitemradio', { name: '100k tokens' }))
  // The bridge refuses here, so the call must be recorded and its error must reach the notice.
  expect([calls('setConversationContextWindow'), get().notice]).toEqual([[['c1', 100_000]], 'Not now.'])
  // 250,000 of 200,000 gives 125 percent: the figure is not capped at 100.
  act(() => change({ usage: { ...usage, contextTokens: 250_000 } }))
  expect(hasButton('Context 125% full')).toBe(true)
  // It was counted for another model than the one that is picked now.
  act(() => get().setModel('maker/ruby'))
  expect(button('Context usage').textContent).toBe('–')
  act(() => get().setModel('maker/opal'))
  // Going back to the first model brings the figure back, so it was hidden and not thrown away.
  expect(hasButton('Context 125% full')).toBe(true)
})
