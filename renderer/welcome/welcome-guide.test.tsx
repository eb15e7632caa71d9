/*
 * Walks through the welcome guide by pressing its buttons, against a scripted bridge instead of a
 * main process. `openGuide` keeps the settings in a variable that the scripted replies read and
 * change, so a save has an effect on what the window sees next. The tests swap single replies
 * while the guide is open, to let a step fail first and succeed on the second try. What was sent
 * to the bridge is compared at the end.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { SettingsView } from '../../bridge/records/settings.ts'
import type { SettingsUpdate } from '../../bridge/requests/settings.ts'
import { type Replies, sampleAgent, sampleSettings } from '../store/fixture/bridge.ts'
import { after, failure, openScreen, press, type } from '../ui/fixture/screen.tsx'
import { WelcomeGuide } from './welcome-guide.tsx'

/**
 * Gives a reply that fails anew at each call, so that no rejected promise exists before somebody
 * asks.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message))
const title = () => screen.getByRole('dialog').querySelector('h2')?.textContent

/** A first start. As in the main process, whoever has chosen a backend counts as welcomed. */
async function openGuide(replies: Replies = {}) {
  // Lives as long as one opened guide, so the tests don't see each other's settings.
  let settings = sampleSettings({ welcomed: false, toured: false })
  const change = (update: Partial<SettingsView>) => {
    // The order matters: a backend sets both marks first, and the update comes last, so a mark it
    // names itself wins. `{ backend: 'cloud' }` gives welcomed and toured as true; `{ agentId:
    // 'ada' }` leaves both as they were.
    settings = { ...settings, ...(update.backend && { welcomed: true, toured: true }), ...update }
    return settings
  }
  // The test's own replies are spread in last and so replace these defaults.
  const scripted = await openScreen(<WelcomeGuide />, {
    getSettings: () => settings,
    updateSettings: update => change(update as Partial<SettingsView>),
    listAgents: () => [],
    ...replies,
  })
  /** What was saved, without the companion that the window selects by itself. */
  const saved = () =>
    scripted
      .calls('updateSettings')
      .map(([update]) => update)
      .filter((update: SettingsUpdate) => update.agentId === undefined)
  // `change` goes along so that a test can put the working save back after a refusal, or alter
  // settings from within another reply.
  return { ...scripted, change, saved }
}

test('who goes to Ruror Oviva signs in on the way, and is led on until the guide is over', async () => {
  const { replies, change, saved } = await openGuide()
  await press(/^I'm new here/)
  await press(/^Ruror Oviva/, 'radio')
  // Only this reply changes, so the same button is pressed twice with different outcomes. After
  // the refusal the guide has to stay on its page and show the message.
  replies.updateSettings = refuse('The disk is full.')
  await press('Continue')
  expect([title(), failure()]).toEqual(['Where should your companion live?', 'The disk is full.'])
  replies.updateSettings = update => change(update as Partial<SettingsView>)
  await press('Continue')
  expect(title()).toBe('Sign in to Ruror Oviva')
  expect(screen.getByRole('button', { name: 'Skip for now' })).toBeTruthy()
  replies.cancelLettaSignIn = () => undefined
  replies.signInWithLetta = () => change({ hasLettaSignIn: true })
  await press('Sign in with Letta')
  await press('Continue')
  // Going back after signing in has to show the sign-in page again, not skip it as already done.
  await press('Back')
  expect(title()).toBe('Sign in to Ruror Oviva')
  await press('Continue')
  await press('Just a blank agent')
  await press('Later')

  replies.updateSettings = refuse('The disk is full.')
  await press('Done')
  expect([title(), failure()]).toEqual(['A few things to know', 'The disk is full.'])
  replies.updateSettings = update => change(update as Partial<SettingsView>)
  await press('Done')
  expect(screen.queryByRole('dialog')).toBeNull()
  // Refused saves were sent as well and are counted: two tries for the backend and two for the end
  // make four.
  expect(saved()).toEqual([{ backend: 'cloud' }, { backend: 'cloud' }, { welcomed: true }, { welcomed: true }])
})

test('on this computer nothing needs saving; a companion of no more than a name is made in the guide', async () => {
  // Creating fails from the start, and the reply is replaced below once the failure has been seen.
  const { replies, saved, calls, get } = await openGuide({ createAgent: refuse('There is no connection.') })
  await press(/^I'm new here/)
  await press('Continue')
  expect(title()).toBe('Connect a model')
  await press('Continue')
  await press('Just a blank agent')
  // Spaces alone are no name, so the button has to stay disabled.
  type('Name', '  ')
  expect(screen.getByRole('button', { name: 'Create agent' })).toHaveProperty('disabled', true)
  type('Name', ' Ada ')
  await press('Create agent')
  expect(failure()).toBe('There is no connection.')
  replies.createAgent = ({ name }) => sampleAgent('ada', { name })
  await press('Create agent')
  expect(title()).toBe('A few things to know')
  // The name goes out trimmed, and the failed try hasn't lost it: both calls carry the same 'Ada'.
  expect(calls('createAgent')).toEqual([[{ name: 'Ada' }], [{ name: 'Ada' }]])
  // The guide begins with 'local' as the place, so going on without another choice saves nothing.
  // The new companion being selected is a save with an `agentId`, which `saved` leaves out.
  expect([saved(), get().agentId]).toEqual([[], 'ada'])
})

test("the person's own Letta folder is used once it is copied, and says what it holds", async () => {
  const { replies, change, saved, emit } = await openGuide({ setUseRealLettaHome: refuse('A reply is being written.') })
  await press(/^I already have an agent/)
  await press('Continue')
  await press('Back')
  // An existing agent is looked for in the cloud at first, so the first Continue saved 'cloud'.
  // Coming back and choosing again has to save the new place over it.
  await press(/^In Verur Uzaz/, 'radio')
  await press('Continue')
  await press('Use my Verur Uzaz folder')
  expect(screen.getByRole('status').textContent).toBe('A reply is being written.')
  // The reply changes the settings before it answers, so the window can find the folder in use as
  // soon as the call returns.
  replies.setUseRealLettaHome = () => {
    change({ useRealLettaHome: true })
    return { backup: '/home/ana/.letta-backups/1' }
  }
  await press('Use my Verur Uzaz folder')
  expect(screen.getByRole('status').textContent).toBe(
    'Done. Your folder was backed up to /home/ana/.letta-backups/1 first.',
  )
  expect(saved()).toEqual([{ backend: 'cloud' }, { backend: 'local' }])

  await press('Continue')
  expect([title(), screen.queryByRole('button', { name: 'Create a companion' }) !== null]).toEqual([
    'No agents yet',
    true,
  ])
  // The list has to be replaced before the events, because the page takes its agents from what is
  // listed once the connection is ready again.
  replies.listAgents = () => [sampleAgent('ada')]
  await after(() => emit({ type: 'connection', state: { status: 'connecting', backend: 'local' } }))
  await after(() =>
    emit({
      type: 'connection',
      state: { status: 'ready', backend: 'local', detail: 'This computer', providers: true },
    }),
  )
  expect([title(), screen.queryByRole('button', { name: 'Create a companion' })]).toEqual([
    'Your agents are here',
    null,
  ])
  expect(screen.getByText(/^Found 1 agent\. /)).toBeTruthy()
})

// Each row gives the words for the test's name, the beginnings of the two labels to press, and the
// saves expected before the guide ends. The second row expects none, as only a new companion's
// place is saved here.
test.each([
  ['a server of their own for a new companion', ["I'm new here", 'Your own server'], [{ backend: 'remote' }]],
  ['a server that has their agent', ['I already have an agent', 'On my own server'], []],
])('the settings ask for the address of %s', async (_whose, [path, place], first) => {
  const { get, saved } = await openGuide()
  await press(new RegExp(`^${path}`))
  await press(new RegExp(`^${place}`), 'radio')
  await press('Continue')
  expect(get()).toMatchObject({ settingsOpen: true, settingsTab: 'connection' })
  // Being sent to the settings ends the guide as well, so `welcomed` is saved last and the dialog
  // is gone.
  expect(saved()).toEqual([...first, { welcomed: true }])
  expect(screen.queryByRole('dialog')).toBeNull()
})
