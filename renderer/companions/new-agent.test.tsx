/*
 * Drives the dialog through its visible controls against a scripted bridge, checking what reaches
 * `createAgent` and what the store and the window's storage hold afterwards. Promises that are
 * settled by hand let a test close, reopen or edit the dialog while a creation is under way.
 * Several tests depend on the stored draft, so the order of storing, opening and closing matters
 * in them.
 */
import { act, fireEvent, screen, waitFor } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { ModelSummary } from '../../bridge/records/agents.ts'
import type { ConnectionState } from '../../bridge/records/connection.ts'
import { type Replies, sampleAgent } from '../store/fixture/bridge.ts'
import type { AppState } from '../store/state.ts'
import { after, openScreen, press, submit, type } from '../ui/fixture/screen.tsx'
import { NewAgentDialog } from './new-agent-dialog.tsx'
import { describeCreateError } from './use-creation.ts'

const MODEL: ModelSummary = {
  id: 'm',
  handle: 'letta/m',
  label: 'M',
  reasoning: [],
  source: { kind: 'letta', label: 'Letta' },
}
const CLOUD: ConnectionState = { status: 'ready', backend: 'cloud', detail: 'Ruror Oviva', providers: true }

async function openDialog(start: 'choose' | 'companion', replies: Replies = {}) {
  const scripted = await openScreen(<NewAgentDialog />, replies)
  const open = (start: 'choose' | 'companion') => act(() => scripted.get().setNewAgentOpen(true, start))
  open(start)
  return {
    ...scripted,
    open,
    /** Dismisses the dialog and waits until it has gone. */
    async close() {
      // Closes through the store, not by a button, so it works from whichever page is showing.
      // Waiting for the dialog to leave the document keeps a following `open` from meeting the old
      // one.
      act(() => scripted.get().setNewAgentOpen(false))
      await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
    },
  }
}

/**
 * Fills in what the first page requires. The blanks around the name are there to show that a
 * companion's name is trimmed before it is sent.
 */
const needed = () => {
  type('Name (needed)', ' Rowan ')
  type('Identity (needed)', 'A gardener.')
}

test('a blank agent is made by name; a refusal is told, and one that comes late closes nothing', async () => {
  const { get, calls, replies, open, close } = await openDialog('choose', {
    createAgent: () => Promise.reject(new Error('Unknown model: p/one')),
  })
  const create = (name: string) => {
    type('Name', name)
    return submit('Name')
  }
  await press(/^Blank agent/)
  await create('  ')
  await create(' Ada ')
  // One call for two submits: the name made of blanks never reached the bridge. `toEqual` passes
  // over undefined properties, so this also holds if `model` is present but undefined.
  expect(calls('createAgent')).toEqual([[{ name: ' Ada ' }]])
  expect(screen.getByRole('alert').textContent).toMatch(/^The model p\/one wasn't accepted/)

  // Held open so that the dialog can be closed and opened again before the answer comes.
  const slow = Promise.withResolvers<ReturnType<typeof sampleAgent>>()
  replies.createAgent = () => slow.promise
  await create('Ada')
  await close()
  open('choose')
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name: /^Companion/ })))
  await after(() => slow.resolve(sampleAgent('ada')))
  // The new agent is selected even though its dialog was dismissed, but the dialog opened since
  // then belongs to a new attempt and must stay.
  expect(get()).toMatchObject({ agentId: 'ada', newAgentOpen: true })
})

test('the answers become a memory that can be edited, and a companion with a prompt of its own', async () => {
  const { calls, replies, get } = await openDialog('companion', { createAgent: () => sampleAgent('rowan') })
  await press('Next')
  type('Your name (needed)', 'Ana')
  type('Context (needed)', 'Teaches maths.')
  await press(/Create$/)
  expect(screen.getByText('Still needed: name, identity.')).toBeTruthy()
  expect(screen.getByRole('button', { name: 'Create companion' })).toHaveProperty('disabled', true)

  await press(/Who they are$/)
  needed()
  await press(/Review files$/)
  // Headings without any text under them don't count as content, so the review page asks for more.
  type('Text of persona.md', '# Rowan\n\n## Nothing more')
  await press('Next')
  expect(screen.getByText('Add a little more to persona.md (a description and some content).')).toBeTruthy()
  await press('← Back')
  type('Text of persona.md', '# Rowan\n\nMine.')
  fireEvent.click(screen.getByRole('tab', { name: '✓ relationship.md' }))
  // A file left with nothing but a heading is dropped: the memory expected below has just
  // `persona` and `human`.
  type('Text of relationship.md', '# Later')

  await press(/Create$/)
  fireEvent.click(screen.getByRole('radio', { name: /^Companion/ }))
  type('Who they are as an agent (yours to edit)', 'You are Rowan.')
  // The second half of a double click on "Next", which was in the same place.
  fireEvent.click(screen.getByRole('button', { name: 'Create Rowan' }), { detail: 2 })
  // The click carried `detail: 2`, the browser's mark for the second click of a double click, and
  // must not create anything.
  expect(calls('createAgent')).toEqual([])
  // A refusal first, then the same button again: the answers must survive the failure for the
  // second attempt to succeed.
  replies.createAgent = () => Promise.reject(new Error('The disk is full.'))
  await press('Create Rowan')
  expect(screen.getByRole('alert').textContent).toBe('The disk is full.')
  replies.createAgent = () => sampleAgent('rowan')
  await press('Create Rowan')
  // The last call is taken, since the refused attempt was recorded too.
  const [wish] = calls('createAgent').at(-1)!
  expect(wish).toEqual({
    name: 'Rowan',
    coreMemory: [
      expect.objectContaining({ label: 'persona', value: '# Rowan\n\nMine.' }),
      expect.objectContaining({ label: 'human', value: '# Ana\n\n## Context\n\nTeaches maths.' }),
    ],
    systemPrompt: expect.stringMatching(/^You are Rowan\.\n-{134}\n## Context Architecture\n/),
  })
  // Success closes the dialog, selects the companion and removes the draft, which leaves the
  // storage empty.
  expect([get().newAgentOpen, get().agentId, localStorage.length]).toEqual([false, 'rowan', 0])
})

test('a draft outlives the dialog with all that was changed since, until its own companion exists', async () => {
  const { replies, open, close, get } = await openDialog('companion')
  needed()
  await press('Next')
  await close()
  open('companion')
  // Typed without turning a page first: the step was saved with the draft, so the dialog reopens
  // on the second page.
  type('Your name (needed)', 'Ana')
  type('Context (needed)', 'Teaches maths.')
  await close()
  open('companion')
  expect(screen.getByLabelText('Your name (needed)')).toHaveProperty('value', 'Ana')

  const slow = Promise.withResolvers<ReturnType<typeof sampleAgent>>()
  replies.createAgent = () => slow.promise
  await press(/Create$/)
  await press('Create Rowan')
  await close()
  open('companion')
  // The creation outlives the dialog that started it, so the reopened one shows it as running and
  // can't start a second.
  expect(screen.getByRole('button', { name: 'Creating' })).toHaveProperty('disabled', true)
  await press(/Who they are$/)
  // Renaming now changes the stored draft, which no longer matches the one Rowan was created from.
  type('Name (needed)', 'Wren')
  screen.getByText('Rowan is still being created.')
  await after(() => slow.resolve(sampleAgent('rowan')))
  expect(get()).toMatchObject({ agentId: 'rowan', newAgentOpen: true })
  await close()
  open('companion')
  // Rowan's late success must not take this draft along: the stored text says Wren and therefore
  // belongs to another companion.
  expect(screen.getByLabelText('Name (needed)')).toHaveProperty('value', 'Wren')

  // A rejection whose `outcome` is `done` means that the companion exists all the same. It is
  // treated as made: the dialog closes, the message becomes a notice and the draft goes.
  replies.createAgent = () =>
    Promise.reject({ message: 'Wren was created, but its memory file a.md is missing.', outcome: 'done' })
  await press(/Create$/)
  await press('Create Wren')
  expect(get()).toMatchObject({ newAgentOpen: false, notice: expect.stringContaining('Wren was created, but') })
  expect(localStorage.length).toBe(0)
})

test('the keyboard goes along from page to page, and back to where it was', async () => {
  // Stands outside the dialog and has the focus before it opens, to be the place the focus returns
  // to.
  const opener = document.body.appendChild(document.createElement('button'))
  opener.focus()
  const { close } = await openDialog('choose')
  await waitFor(() => expect(document.activeElement).toBe(screen.getByRole('button', { name: /^Companion/ })))
  await press(/^Companion/)
  await press('Next')
  // The page with the pressed button has gone, so `Page` moves the focus to the marked field of
  // the new one.
  expect(document.activeElement).toBe(screen.getByLabelText('Your name (needed)'))
  await close()
  await waitFor(() => expect(document.activeElement).toBe(opener))
  // Appended by hand, so the testing library's cleanup would not remove it.
  opener.remove()
})

test('a damaged draft costs no more than itself', async () => {
  // Each damaged part falls back by itself: the number under `voice` is filtered out, step `x`
  // becomes `ai`, and `edits: 3` becomes an empty record. The readable name stays.
  localStorage.setItem('tallowmere.companionDraft', '{"draft":{"agentName":"Rowan","voice":7},"step":"x","edits":3}')
  const { open, close } = await openDialog('companion')
  expect(screen.getByLabelText('Name (needed)')).toHaveProperty('value', 'Rowan')
  await close()
  // Stored after closing, so that the open dialog can't write its own draft over it. This text
  // doesn't parse, so everything begins anew.
  localStorage.setItem('tallowmere.companionDraft', '{')
  open('companion')
  expect(screen.getByLabelText('Name (needed)')).toHaveProperty('value', '')
})

test.each<[string, Partial<AppState>, string?]>([
  ['without a provider none', { providers: [] }],
  ['while the providers are not known', { providers: null }, 'm'],
  ['on Ruror Oviva, which has models of its own', { providers: [], models: [MODEL], connection: CLOUD }, 'm'],
])('the chosen model goes along: %s', async (_when, state, model) => {
  // Holds the four required answers and starts on the last step, so that Create can be pressed at
  // once.
  const draft = { agentName: 'Rowan', identity: 'A gardener.', humanName: 'Ana', humanContext: 'Teaches maths.' }
  localStorage.setItem('tallowmere.companionDraft', JSON.stringify({ draft, step: 'create', model: 'm' }))
  const { calls, store } = await openDialog('companion', { createAgent: () => sampleAgent('rowan') })
  // Set once the screen is open, so that these values replace what the store has by then.
  act(() => store.setState(state))
  expect(screen.queryByRole('button', { name: 'Connect a model first' }) === null).toBe(model !== undefined)
  await press('Create Rowan')
  // In the first case the draft's `m` is left out, as there is no provider to serve it. An unknown
  // provider list (`null`) is not taken for an empty one, so there the choice is kept.
  expect(calls('createAgent')[0]![0].model).toBe(model)
})

test('a refused model is explained', () => {
  // The message gives no name after a colon, so the wording falls back to "That model".
  expect(describeCreateError('An unknown model was asked for')).toMatch(/^That model wasn't accepted/)
  expect(describeCreateError('The disk is full.')).toBe('The disk is full.')
})
