/*
 * Drives the whole window on a scripted bridge and store, from a failed start to dialogs that give
 * way to a called chat. Tests act as a person would, by buttons and fields, or as the backend
 * would, by emitting events; some set the store directly to reach a state quickly. What the bridge
 * answers is given per test, and the calls it received can be read back. Replies and dynamically
 * loaded screens have to be waited for before anything is checked.
 */
import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react'
import { beforeAll, expect, test, vi } from 'vitest'
import type { MessageSearchResult } from '../../bridge/requests/chat.ts'
import { inOctober, sampleOccurrence } from '../presence/presence.fixture.ts'
import { type Replies, sampleAgent, sampleChat, sampleSettings } from '../store/fixture/bridge.ts'
import { scriptedStore, settled } from '../store/fixture/store.ts'
import { EMPTY_CHAT } from '../store/state.ts'
import { StoreProvider } from '../store/use-app-store.tsx'
import { App } from './app.tsx'

/**
 * Starts the window with the given replies and returns the scripted store, with which a test can
 * emit events and look at calls.
 */
async function openApp(replies: Replies = {}) {
  const scripted = scriptedStore(replies)
  render(
    <StoreProvider bridge={scripted.bridge} store={scripted.store}>
      <App />
    </StoreProvider>,
  )
  await act(settled)
  // Asked with queryBy, which gives null where getBy would throw, as a start without companions or
  // with a failure may not offer the button.
  const openMainChat = screen.queryByRole('button', { name: 'Open main chat' })
  if (openMainChat) await press('Open main chat')
  // Waits for the screens that are imported on demand; checks made earlier could meet their
  // placeholders.
  await act(vi.dynamicImportSettled)
  return scripted
}

const button = (name: string | RegExp) => screen.getByRole('button', { name })
/**
 * Waits inside act until the replies to the click are in, so a test can check the result on its
 * next line.
 */
const press = (name: string | RegExp) =>
  act(async () => {
    fireEvent.click(button(name))
    await settled()
  })
/**
 * Puts the whole value in with one change event. No keys are pressed, so tests that need Enter
 * send it themselves.
 */
const type = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } })

/** The first window loads its screens, and a notice would have passed by until they are there. */
beforeAll(async () => {
  // Modules stay loaded after cleanup, which takes away just the rendered window, so later tests
  // don't pay for the first import.
  await openApp()
  cleanup()
}, 60_000)

/**
 * Tests name these chats by id: for 'anna' they are 'main:anna', 'anna-1' (Garden) and 'anna-2'
 * (Boiler). Titles are the same for every companion, so a title alone doesn't tell whose chat is
 * shown.
 */
const chatsOf = (agentId: string) => [
  sampleChat(`main:${agentId}`, { agentId, title: 'Main chat', main: true }),
  sampleChat(`${agentId}-1`, { agentId, title: 'Garden' }),
  sampleChat(`${agentId}-2`, { agentId, title: 'Boiler' }),
]

test('a failed start is told, and the window goes on with what it is told later', async () => {
  const { emit } = await openApp({ getLooks: () => Promise.reject(new Error('No looks.')), listAgents: () => [] })
  expect(screen.getByRole('alert').textContent).toContain('No looks.')
  expect(button('New chat')).toHaveProperty('disabled', true)
  expect(screen.getByText('Add a model to talk to')).toBeTruthy()
  // Sent after the failed start, to show that the window still listens to events.
  act(() => emit({ type: 'connection', state: { status: 'error', backend: 'local', error: 'Please sign in again.' } }))
  expect(button('Sign in')).toBeTruthy()
  expect(button('New companion')).toHaveProperty('disabled', true)
})

test('the page takes the colour of the companion that is selected, and its text size', async () => {
  const page = document.documentElement
  const { get, emit } = await openApp({
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    // Only Anna has a look of her own; Bert has no entry, which makes him the case without a
    // colour.
    getLooks: () => ({
      me: { avatar: null },
      agents: { anna: { avatar: null, accent: '#2f6fd0', background: null, blur: 0 } },
    }),
  })
  expect(page.dataset.textSize).toBe('medium')
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ textSize: 'large' }) }))
  expect(page.dataset.textSize).toBe('large')
  expect(page.style.getPropertyValue('--companion')).toBe('#2f6fd0')
  await act(() => get().selectAgent('bert'))
  // Bert sets no colour that could overwrite Anna's, so hers has to be taken away.
  expect(page.hasAttribute('data-themed')).toBe(false)
  expect(page.style.getPropertyValue('--companion')).toBe('')

  // A start begins with the last look, while settings and companions are still on their way.
  await act(() => get().selectAgent('anna'))
  // Together with the return to Anna, this makes the last look one with large text and her blue.
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ textSize: 'large' }) }))
  cleanup()
  // The root element outlives cleanup. Without this, the blue found below could be left over from
  // the window before.
  page.removeAttribute('style')
  // Settles at no time, so neither settings nor companions can be the source of what the new
  // window shows.
  const late = new Promise<never>(() => {})
  await openApp({ getSettings: () => late, listAgents: () => late })
  expect([page.dataset.textSize, page.style.getPropertyValue('--companion')]).toEqual(['large', '#2f6fd0'])
})

test('coming back to the window or from a dialog reads the open chat', async () => {
  const { get, store } = await openApp()
  // A dispatched focus event doesn't give the document real focus, so the answer to hasFocus is
  // fixed here as well.
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  const comeBack = () => act(() => void fireEvent.focus(window))
  // Marks the chat as unread straight in the store, without an event or a message.
  const reply = () => store.setState({ unread: { 'main:anna': 'replied' } })
  act(reply)
  comeBack()
  expect(get().unread).toEqual({})

  // While the dialog covers the chat, a return to the window must leave the mark. Closing the
  // dialog then clears it with no further focus event.
  act(() => get().setNewAgentOpen(true))
  act(reply)
  comeBack()
  expect(get().unread).toEqual({ 'main:anna': 'replied' })
  act(() => get().setNewAgentOpen(false))
  expect(get().unread).toEqual({})
})

test('events come at the new clock time once the computer has travelled', async () => {
  inOctober()
  const { store } = await openApp({ listCalendar: () => [sampleOccurrence('Call', '2026-10-15T13:00:00.000Z')] })
  await press('Calendar')
  await act(vi.dynamicImportSettled)
  // 13:00 UTC is 3 PM at two hours ahead of UTC. New York, four hours behind in mid-October, shows
  // the same call at 9 AM.
  expect(button(/Call/).textContent).toContain('03:00 PM')
  // Changing the zone sends no event to the page; the focus event that follows is what the window
  // has to act on.
  vi.stubEnv('TZ', 'America/New_York')
  await act(async () => {
    fireEvent.focus(window)
    await settled()
  })
  expect(button(/Call/).textContent).toContain('09:00 AM')

  act(() => store.setState({ view: 'connectors' }))
  await act(vi.dynamicImportSettled)
  await press(/^Add a server/)
  type('Server name', 'almanac')
  // The zone changes once more while a form is half filled in. The name must still be there, so
  // the new time may not cost this screen its state.
  vi.stubEnv('TZ', 'Europe/Berlin')
  act(() => void fireEvent.focus(window))
  expect(screen.getByLabelText('Server name')).toHaveProperty('value', 'almanac')
})

test('another companion begins with a list of its own, and no hits of the last one', async () => {
  // Kept open until Bert's chat is shown, so the hits for Anna arrive too late.
  const late = Promise.withResolvers<MessageSearchResult[]>()
  const { get, calls } = await openApp({
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    listConversations: chatsOf,
    searchMessages: () => late.promise,
  })
  // Blanks alone are no search, so Enter must not reach the bridge.
  type('Search chats', '  ')
  fireEvent.keyDown(screen.getByLabelText('Search chats'), { key: 'Enter' })
  expect(calls('searchMessages')).toEqual([])
  // Typing already narrows the list by title, before Enter asks for messages.
  type('Search chats', 'boil')
  expect(screen.queryByRole('button', { name: /^Garden/ })).toBeNull()
  fireEvent.keyDown(screen.getByLabelText('Search chats'), { key: 'Enter' })
  await act(async () => {
    await get().openChatOf('bert', 'main:bert')
    // Names one of Anna's chats. Shown now, it would stand in Bert's list.
    late.resolve([{ messageId: 'm', conversationId: 'anna-2', role: 'user', text: 'Hum', date: null }])
    await settled()
  })
  expect(screen.queryByText('Hum')).toBeNull()
  // This is Bert's Garden. That it shows also proves that 'boil' no longer filters the list.
  expect(button(/^Garden/)).toBeTruthy()
})

test('a message that was found shows what was searched for, however far down', async () => {
  // The repeated sentence has 19 characters, so 950 stand before the last one. An excerpt cut from
  // the start of the message would miss the hit.
  const text = `${'About the weather. '.repeat(50)}Sometimes Tim sings.`
  await openApp({
    listConversations: chatsOf,
    searchMessages: () => [{ messageId: 'm', conversationId: 'anna-2', role: 'assistant', text, date: null }],
  })
  type('Search chats', 'tim')
  fireEvent.keyDown(screen.getByLabelText('Search chats'), { key: 'Enter' })
  await act(settled)
  // Case is ignored, and 'tim' is also found within 'Sometimes'. The excerpt keeps some words
  // before the hit and marks the cut with an ellipsis.
  expect(button(/Tim/).textContent).toBe('…weather. About the weather. Sometimes Tim sings.')
  await press('Show all chats')
  expect(screen.queryByText(/Tim sings/)).toBeNull()
})

test('a single chat can be searched once something was said in it', async () => {
  // The two lists differ in updatedAt alone: 0 here is a chat in which nothing was said, 1 one
  // that has been used.
  const main = (updatedAt: number) => [sampleChat('main:anna', { title: 'Main chat', main: true, updatedAt })]
  const { store } = await openApp({ listConversations: () => main(0) })
  expect(screen.queryByLabelText('Search chats')).toBeNull()
  act(() => store.setState({ conversations: main(1) }))
  expect(screen.getByLabelText('Search chats')).toBeTruthy()
})

test('a chat shows what goes on in it, and can be organised', async () => {
  const { store, get, calls, replies } = await openApp({ listConversations: chatsOf })
  const row = () => within(button(/Garden/))
  // The request for approval comes within a turn, so the turn is started first.
  await act(async () => get().handleEvent({ type: 'turn.started', conversationId: 'anna-1' }))
  const request = { requestId: 'r', toolCallId: null, toolName: 'Bash', input: {}, suggestions: [] }
  act(() => get().handleEvent({ type: 'approval.requested', conversationId: 'anna-1', request }))
  expect(row().getByLabelText('Waiting for you')).toBeTruthy()
  const message = { id: 'm', agentId: 'anna', text: 'Later', attachments: [], cwd: '/' }
  // Replaces the whole map of chats with one idle chat whose queue is held. The same label is
  // expected as for the approval.
  act(() => store.setState({ chats: { 'anna-1': { ...EMPTY_CHAT, queue: [message], queuePauseReason: 'offline' } } }))
  expect(row().getByLabelText('Waiting for you')).toBeTruthy()
  act(() => store.setState({ chats: {}, unread: { 'anna-1': 'replied' } }))
  expect(row().getByLabelText('New reply')).toBeTruthy()

  // Set after the start, as replies can be changed while the window is open. The answer carries
  // the pinned item, under the id that was asked for.
  replies.setChatPreference = (_agent, id) => ({
    scope: 'local',
    revision: 1,
    items: { [id]: { pinned: true, starred: false, icon: null, pinnedAt: 1 } },
  })
  // The options button is a sibling of the chat's button and not inside it, so it is looked up
  // through the list item they share.
  const options = within(button(/Garden/).closest('li')!).getByRole('button', { name: 'Chat options' })
  fireEvent.click(options)
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Pin chat' }))
  await act(settled)
  expect(calls('setChatPreference')).toEqual([['anna', 'anna-1', 'local', { pinned: true }]])
  expect(within(screen.getByRole('region', { name: 'Pinned' })).getByText('Garden')).toBeTruthy()

  const mainOptions = within(button('Main chat').closest('li')!).getByRole('button', { name: 'Chat options' })
  fireEvent.click(mainOptions)
  await screen.findByRole('menuitem', { name: 'Fork chat' })
  // The main chat can be forked but not archived. The menu is awaited first, since an entry is
  // missing from a closed menu as well.
  expect(screen.queryByRole('menuitem', { name: 'Archive' })).toBeNull()
})

test('the Tab key comes to one chat of the list, the arrow keys to the others', async () => {
  const { get } = await openApp({ listConversations: chatsOf, archiveConversation: () => {} })
  // Buttons with tabIndex 0 are those that Tab stops at; the others in the list are left to the
  // arrow keys.
  const inTabOrder = () => {
    const list = screen.getByRole('region', { name: 'Chats' })
    return [...list.querySelectorAll('button')].filter(({ tabIndex }) => tabIndex === 0)
  }
  const garden = button(/^Garden/)
  // Two stops for one chat: its own button and the one for its options.
  expect(inTabOrder()).toHaveLength(2)
  act(() => button('Main chat').focus())
  fireEvent.keyDown(document.activeElement!, { key: 'ArrowDown' })
  expect(document.activeElement).toBe(garden)
  // After the arrow key both stops belong to Garden, so the place in the tab order moves along
  // with the focus.
  expect(inTabOrder()).toEqual([...garden.closest('li')!.querySelectorAll('button')])
  // The next one comes to the place of one that goes away.
  await act(() => get().archiveConversation('anna-1'))
  expect(document.activeElement).toBe(button(/^Boiler/))
})

test('companions are found by every word, and favourites stand first', async () => {
  const names = ['Anna', 'Lee Annabel', 'Bert', 'Carl', 'Dora', 'Emil', 'Fritz']
  const { calls, emit } = await openApp({ listAgents: () => names.map(name => sampleAgent(name)) })
  // 'gone' matches no companion in the list. It must not show up, yet it has to survive when the
  // favourites are saved again.
  act(() => emit({ type: 'settings.updated', settings: sampleSettings({ favouriteAgents: ['gone', 'Carl'] }) }))
  await press(/^Anna/)
  // Reads the order of the companions from their star buttons, whose labels begin with 'Star' or
  // 'Unstar'.
  const listed = () =>
    screen.getAllByRole('button', { name: /^(Uns|S)tar / }).map(star => star.getAttribute('aria-label'))
  expect(listed().slice(0, 2)).toEqual(['Unstar Carl', 'Star Anna'])
  await press('Star Bert')
  expect(calls('updateSettings').at(-1)).toEqual([{ favouriteAgents: ['gone', 'Carl', 'Bert'] }])
  // Both words must occur, in any order and case. 'Anna' has 'ann' but not 'lee', so one name is
  // left.
  type('Search companions', 'ann LEE')
  expect(listed()).toEqual(['Star Lee Annabel'])
  await press(/^Lee Annabel/)
  expect(calls('listConversations').at(-1)).toEqual(['Lee Annabel'])
})

test('an update can be put off, but not a newer one, and says why it was not installed', async () => {
  const { emit } = await openApp({ installUpdate: () => Promise.reject(new Error('A reply is still being written.')) })
  const ready = (version: string) => act(() => emit({ type: 'update.ready', version, notes: null }))
  ready('2.0')
  await press('Restart to update')
  expect(screen.getByRole('alert').textContent).toBe('A reply is still being written.')
  await press('Later')
  // The same version is announced again after Later and stays hidden. Putting it off holds for
  // that version, so 2.1 is shown.
  ready('2.0')
  expect(screen.queryByText('Tallowmere 2.0 is ready')).toBeNull()
  ready('2.1')
  expect(screen.getByText('Tallowmere 2.1 is ready')).toBeTruthy()
})

test('a chat that a dialog has opened keeps the keyboard when the dialog closes', async () => {
  await openApp({
    listArchivedConversations: () => [sampleChat('a1')],
    restoreConversation: id => sampleChat(id),
  })
  await press('More')
  // A click sent by fireEvent doesn't move the focus as a real one would. Set by hand, it gives
  // the dialog an opener to which the focus could return.
  button('Archived chats').focus()
  await press('Archived chats')
  await vi.waitFor(() => screen.getByRole('button', { name: 'Restore & open' }))
  await press('Restore & open')
  await vi.waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  // Leaves time for a focus change that comes after the dialog has gone; checked at once, the
  // message field could pass and lose the focus later.
  await act(() => new Promise(resolve => setTimeout(resolve, 50)))
  expect(document.activeElement).toBe(screen.getByLabelText(/^Message /))
})

test('a chat that is called for comes before every dialog, and what was typed there is kept', async () => {
  const { get, emit } = await openApp({
    listAgents: () => [sampleAgent('anna', { name: 'Anna' }), sampleAgent('bert', { name: 'Bert' })],
    listConversations: chatsOf,
    getAgent: id => ({ ...sampleAgent(id), system: null, contextWindow: null }),
    getToolset: () => ({ preference: 'auto', current: null, options: [] }),
    listSecretNames: () => [],
    getDreamSettings: () => ({ trigger: 'off', stepCount: 25, merge: 'auto', mergeInstructions: '' }),
  })
  const typed = (label: string) => (screen.getByLabelText(label) as HTMLInputElement).value
  const shown = () => screen.queryByRole('dialog')
  // Waits, as a dialog may stay in the page for a moment after its state has changed.
  const gone = () => vi.waitFor(() => expect(shown()).toBeNull())
  // Calls for the companion's Garden chat by an event from the bridge and not by a click in the
  // list, which an open dialog would cover.
  const callFor = (agentId: string) =>
    act(async () => {
      emit({ type: 'open.chat', agentId, conversationId: `${agentId}-1` })
      await settled()
    })

  act(() => get().openSettings('connection'))
  act(() => fireEvent.click(screen.getByRole('radio', { name: /Self-hosted server/ })))
  type('Server URL', 'ws://mine')
  act(() => emit({ type: 'menu', command: 'new-chat' }))
  await gone()
  expect(get()).toMatchObject({ view: 'chat', activeId: null })
  // Whoever was searching writes in the new chat.
  act(() => screen.getByLabelText('Search chats').focus())
  act(() => emit({ type: 'menu', command: 'new-chat' }))
  // The new chat is open already, so the command changes no chat here and still has to bring the
  // focus to the message field.
  expect(document.activeElement).toBe(screen.getByLabelText('Message Anna'))
  await press('Settings')
  // The dialog was closed by the menu command, without saving, and the typed address is back when
  // it opens again.
  expect(typed('Server URL')).toBe('ws://mine')
  act(() => get().setSettingsOpen(false))
  await gone()

  await press('New companion')
  // Goes one step into the dialog, so that the step as well as the name must be restored.
  await press(/^Blank agent/)
  type('Name', 'Wren')
  await callFor('anna')
  await gone()
  expect(get().activeId).toBe('anna-1')
  await press('New companion')
  expect(typed('Name')).toBe('Wren')
  act(() => get().setNewAgentOpen(false))
  await gone()

  await press('Permissions: Ask first')
  expect(screen.getByRole('menu')).toBeTruthy()
  // The chat called for is the open one. The menu has to close even though the chat doesn't
  // change.
  await callFor('anna')
  await vi.waitFor(() => expect(screen.queryByRole('menu')).toBeNull())

  // Used twice with the same first row, so the second opening shows whether the draft for that
  // chat was kept.
  const openIcon = async () => {
    await act(async () => fireEvent.click(screen.getAllByRole('button', { name: 'Chat options' })[0]!))
    await act(async () => fireEvent.click(screen.getByRole('menuitem', { name: 'Choose icon…' })))
  }
  await openIcon()
  type('Custom emoji or symbol', '⛵')
  await callFor('anna')
  await gone()
  await openIcon()
  expect(typed('Custom emoji or symbol')).toBe('⛵')
  await press('Cancel')
  await gone()

  // The chat of another companion, and back.
  await act(async () => get().setAgentSettingsOpen(true))
  type('Description', 'Knows the garden')
  // Switches the companion while Anna's description is being edited, so her draft has to outlast
  // the time in which Bert is selected.
  await callFor('bert')
  await gone()
  expect(get()).toMatchObject({ agentId: 'bert', activeId: 'bert-1' })
  await callFor('anna')
  await act(async () => get().setAgentSettingsOpen(true))
  // Looks within the dialog, so a field with the same label elsewhere in the window can't answer
  // for it.
  expect(within(shown()!).getByLabelText<HTMLInputElement>('Description').value).toBe('Knows the garden')
  act(() => get().setAgentSettingsOpen(false))
  await gone()
})
