/*
 * Drives the places menu through a rendered chat whose bridge answers are given by each test, then
 * reads the chip and the rows as text. Moves and connection changes are sent in as events, so the
 * tests cover both what the person presses and what arrives unasked. Between them they check which
 * rows can be chosen, how a refused or unconfirmed move is shown, and that outdated answers are
 * ignored.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { MoveState } from '../../../bridge/records/execution.ts'
import type { ExecutionPlace } from '../../../bridge/requests/execution.ts'
import { sampleExecution } from '../../store/fixture/bridge.ts'
import { after, button, failure, press } from '../../ui/fixture/screen.tsx'
import { showInChat } from '../shown-chat.fixture.tsx'
import { ExecutionPlaces } from './execution-places.tsx'

/**
 * The id is built from the name, so "Desk" becomes "computer:Desk", the id that the moves below
 * aim at.
 */
const place = (name: string, more: Partial<ExecutionPlace> = {}): ExecutionPlace => ({
  id: `computer:${name}`,
  kind: 'computer',
  name,
  online: true,
  current: false,
  ...more,
})
const app = place('Run in this app', { id: 'app', kind: 'app' })
/**
 * Always a move of chat c1 to Desk; only the phase differs between the tests.
 */
const move = (phase: string): MoveState => ({
  conversationId: 'c1',
  moveId: null,
  place: { id: 'computer:Desk', name: 'Desk' },
  phase,
  location: 'unknown',
  revision: 1,
})

/** In brackets what can't be chosen. */
const rows = () =>
  screen
    .getAllByRole('menuitem')
    .map(row => (row.hasAttribute('aria-disabled') ? `(${row.textContent})` : row.textContent))

// Covers one place of each sort: this application and an offline computer, both blocked, one that
// is free, and the current one.
test('the menu says where the chat runs and what can be chosen, and keeps a refusal in sight', async () => {
  const { calls, store } = await showInChat(<ExecutionPlaces />, {
    listExecutionPlaces: () => [
      { ...app, moveBlocked: 'It runs elsewhere.' },
      place('Attic', { online: false, moveBlocked: 'Away.' }),
      place('Desk'),
      place('Shed', { current: true, moveBlocked: 'Here already.' }),
    ],
    moveConversation: () => Promise.reject(new Error('Desk is too old.')),
  })
  await press('Running on Shed. Open to move this conversation.')
  // The name and its remark run together because textContent puts nothing between elements. Only
  // Desk and the last row are without brackets, so only they can be chosen.
  expect(rows()).toEqual(['(This appunavailable)', '(Atticoffline)', 'Desk', '(Shednow)', 'Check again'])
  // The offline row explains itself in its own words instead of the "Away." it was given, and the
  // current place shows no reason although it has one.
  expect(screen.getAllByRole('menuitem').map(row => row.title)).toEqual([
    'It runs elsewhere.',
    "Offline — can't be moved to until it's back.",
    '',
    '',
    '',
  ])
  await press('Check again', 'menuitem')
  // Three reads: one before the menu opened, from which the chip got its label, one at the opening
  // and one for the row just pressed.
  expect(calls('listExecutionPlaces')).toHaveLength(3)
  await press('Desk', 'menuitem')
  // The refused move was asked for once. The chip still names Shed, now with the warning mark, and
  // the reason is found when the menu is opened again.
  expect([calls('moveConversation'), button(/^Running on/).textContent]).toEqual([[['c1', 'computer:Desk']], 'Shed!'])
  await press(/^Running on/)
  expect(failure()).toBe('Desk is too old.')
  await after(() => store.getState().openChat(null))
  screen.getByText("Send a message first; there's no conversation to move yet.")
})

// Neither state comes from a press in this window: both arrive as events, the second with a higher
// revision than the first.
test('an unconfirmed move, also one from before the window, leaves only its own place; offline there is none', async () => {
  const { emit, connection } = await showInChat(<ExecutionPlaces />, {
    listExecutionPlaces: () => [app, place('Desk')],
  })
  await after(() =>
    emit({ type: 'conversation.execution', state: sampleExecution('c1', { revision: 9, move: move('unconfirmed') }) }),
  )
  await press('Where this conversation runs')
  screen.getByText('Moving to Desk — not confirmed')
  // Desk stays open to be asked again while this application can't be chosen, so an unconfirmed
  // move can't be crossed by a second one to elsewhere.
  expect(rows()).toEqual(['(This appnext)', 'Deskask again', 'Check again'])
  // A chat that is held goes nowhere next, least of all to this application.
  await after(() =>
    emit({ type: 'conversation.execution', state: sampleExecution('c1', { revision: 10, status: 'blocked' }) }),
  )
  expect(rows()[0]).toBe('(This app)')
  // Without a connection the places disappear and even the reading of them is disabled.
  await after(() => connection('lost'))
  screen.getByText('Offline')
  expect(rows()).toEqual(['(Check again)'])
})

// The first read is held back while every later one answers at once. It is let go only after a
// newer list is in, so its arrival must change nothing.
test('a list that comes late counts for nothing, and neither does a move that the chat has left behind', async () => {
  const late = Promise.withResolvers<ExecutionPlace[]>()
  let reads = 0
  const { emit } = await showInChat(<ExecutionPlaces />, {
    listExecutionPlaces: () =>
      ++reads === 1 ? late.promise : [{ ...app, selectedDestination: true as const }, place('Desk', { current: true })],
  })
  await after(() => emit({ type: 'conversation.move', state: move('attached') }))
  await after(() => late.resolve([place('Desk', { current: true })]))
  // This label is looked for before the menu opens, so it rests on a read that the move event had
  // already caused.
  await press(/^The next message is set to run here, in this app\./)
  expect(screen.queryByText('Running on Desk')).toBeNull()
  await after(() => emit({ type: 'conversation.move', state: move('unobserved') }))
  expect(screen.queryByText('!')).not.toBeNull()
  // The same phase is sent twice, first without and then with leftBehind, which shows that this
  // flag alone takes the mark away.
  await after(() => emit({ type: 'conversation.move', state: { ...move('unobserved'), leftBehind: true } }))
  expect([screen.queryByText('!'), screen.queryByText(/follow/)]).toEqual([null, null])
})

test('the last of many computers is offered too', async () => {
  await showInChat(<ExecutionPlaces />, {
    listExecutionPlaces: () => Array.from({ length: 30 }, (_, index) => place(`Desk ${index + 1}`)),
  })
  await press('Where this conversation runs')
  // Waits longer than the library's usual second, as the last of the thirty rows need not be there
  // at once.
  await screen.findByText('Desk 30', {}, { timeout: 15_000 })
})
