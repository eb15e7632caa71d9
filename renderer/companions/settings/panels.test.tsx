/*
 * Opens one settings panel at a time on a scripted bridge, works it through its roles and labels,
 * and checks the screen, the logged calls or both. Replies are given when a screen is opened and
 * can be swapped later through `replies`, so one test can let a request succeed and the next one
 * fail. A promise that the test holds open shows the panel while a request is still running.
 */
import { act, fireEvent, screen, within } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { AgentLook } from '../../../bridge/records/agents.ts'
import type { DreamSettings, ToolsetView } from '../../../bridge/requests/agent-settings.ts'
import { after, button, openScreen, press, submit, type } from '../../ui/fixture/screen.tsx'
import { DeleteAgent } from './delete-agent.tsx'
import { DreamSettingsPanel } from './dream-settings-panel.tsx'
import { AgentLookPanel } from './looks/agent-look-panel.tsx'
import { SecretsPanel } from './secrets-panel.tsx'
import { ToolsetPanel } from './toolset-panel.tsx'

/**
 * The chosen state is read from aria-checked, and the whole list is returned, so a comparison with
 * a list of one also proves that no second radio is chosen.
 */
const chosen = () => screen.getAllByRole('radio').filter(radio => radio.getAttribute('aria-checked') === 'true')
const radio = (name: RegExp) => screen.getByRole('radio', { name })

test('a tool set applies at once; a refused one is taken back', async () => {
  const option = (id: string) => ({ id, name: id, description: '' })
  // Three options give two radios, because `gemini` has no entry in FRIENDLY and is filtered out.
  // With the preference `auto`, the current `codex` appears as the name in brackets.
  const view: ToolsetView = { preference: 'auto', current: 'codex', options: ['auto', 'codex', 'gemini'].map(option) }
  const { replies } = await openScreen(<ToolsetPanel agentId="anna" />, { getToolset: () => view })
  expect(screen.getAllByRole('radio')).toHaveLength(2)
  expect(radio(/^Automatic \(using Codex-style tools\)/)).toBe(chosen()[0])

  // Held open to look at the time in between: the picked set already shows as chosen and the
  // others are disabled. The rejection then ends the work, and the stored preference shows again.
  const answer = Promise.withResolvers<ToolsetView>()
  replies.setToolset = () => answer.promise
  await press(/^Codex/, 'radio')
  expect(chosen()).toEqual([radio(/^Codex/)])
  expect(radio(/^Automatic/).getAttribute('aria-disabled')).toBe('true')
  await after(() => answer.reject(new Error('The chat is busy.')))
  expect(chosen()).toEqual([radio(/^Automatic/)])
  expect(screen.getByRole('alert').textContent).toBe('The chat is busy.')
})

test('a secret is added by name, whatever was asked before it', async () => {
  // The list of names is still being read when the secret is added. Its late, empty answer must
  // not wipe out the newer list that setSecret returned.
  const first = Promise.withResolvers<string[]>()
  const { replies, calls } = await openScreen(<SecretsPanel agentId="anna" />, {
    listSecretNames: () => first.promise,
    setSecret: () => ['SPOTIFY_TOKEN'],
  })
  // The space becomes an underscore as it is typed. The value of two spaces is sent untouched,
  // since only an empty value keeps a secret from being added.
  type('Secret name', 'spotify token')
  type('Secret value', '  ')
  await submit('Secret value')
  expect(calls('setSecret')).toEqual([['anna', 'SPOTIFY_TOKEN', '  ']])
  await after(() => first.resolve([]))
  expect(within(screen.getByRole('list')).getByText('SPOTIFY_TOKEN')).toBeTruthy()
  expect(screen.getByLabelText('Secret value')).toHaveProperty('value', '')

  // A failed removal must leave the half-typed name alone, because the fields are emptied only
  // after a request succeeds.
  replies.removeSecret = () => Promise.reject(new Error('No connection.'))
  type('Secret name', 'next')
  await press('Remove SPOTIFY_TOKEN')
  expect(screen.getByRole('alert').textContent).toBe('No connection.')
  expect(screen.getByLabelText('Secret name')).toHaveProperty('value', 'NEXT')
})

test('dream settings are saved whole, hidden ones as well, and shown as the runtime has them', async () => {
  const stored: DreamSettings = { trigger: 'step-count', stepCount: 25, merge: 'explicit', mergeInstructions: 'Mine' }
  const { calls, bridge } = await openScreen(<DreamSettingsPanel agentId="anna" />, {
    getDreamSettings: () => stored,
    // The answer differs from what was sent, so the test can tell whether the panel shows the
    // runtime's 5 or its own number.
    setDreamSettings: (_agentId, settings) => ({ ...settings, stepCount: 5 }),
  })
  expect(button('Save dream settings').disabled).toBe(true)
  await press('Use companion guidance')
  expect((screen.getByLabelText(/^Review instructions/) as HTMLTextAreaElement).value).toHaveLength(627)
  // Puts the stored wording back, so the calls below differ from `stored` in the step count alone.
  type(/^Review instructions/, 'Mine')
  // An empty field counts as 0 and falls back to 1, -4 is raised to 1, and 2.6 is rounded to 3.
  for (const [typed, steps] of [
    ['', 1],
    ['-4', 1],
    ['2.6', 3],
  ] as const) {
    type('Steps between dreams', typed)
    await submit('Steps between dreams')
    expect(calls('setDreamSettings').at(-1)).toEqual(['anna', { ...stored, stepCount: steps }])
  }
  expect(screen.getByText('Saved')).toBeTruthy()
  // Leaving the field drops the typed 2.6, and the saved 5 comes into view.
  fireEvent.blur(screen.getByLabelText('Steps between dreams'))
  expect(screen.getByLabelText('Steps between dreams')).toHaveProperty('value', '5')

  Object.assign(bridge, { platform: 'win32' })
  await press(/^Off/, 'radio')
  expect(screen.queryByText(/^Automatic dreaming/)).toBeNull()
  expect(screen.queryByLabelText(/^Review instructions/)).toBeNull()
  await press('Save dream settings')
  // The instructions are off the screen now, yet `merge` and `mergeInstructions` still go along
  // unchanged.
  expect(calls('setDreamSettings').at(-1)).toEqual(['anna', { ...stored, trigger: 'off', stepCount: 5 }])
  // Coming to the number is enough to choose its radio, which brings the hidden parts back.
  fireEvent.focus(screen.getByLabelText('Steps between dreams'))
  expect(chosen()[0]).toBe(radio(/^Every/))
  expect(screen.getByText(/^Automatic dreaming/)).toBeTruthy()
})

test('a look changes as the store hears of it, and the blur only where the slider rests', async () => {
  const look: AgentLook = { avatar: null, accent: '#3b82f6', background: 'data:image/png;base64,AA==', blur: 14 }
  const { calls, emit, replies, unmount } = await openScreen(<AgentLookPanel agentId="anna" name="Anna" />, {
    getLooks: () => ({ me: { avatar: null }, agents: { anna: look } }),
  })
  expect(button('Colour #3b82f6').getAttribute('aria-pressed')).toBe('true')
  replies.setLookStyle = () => Promise.reject(new Error('The disk is full.'))
  await press('Tallowmere rust')
  // This colour is sent as null, not as a colour code. It doesn't show as pressed after the
  // refusal, as no event has changed the look in the store.
  expect(calls('setLookStyle')).toEqual([['anna', { accent: null }]])
  expect(screen.getByRole('alert').textContent).toBe('The disk is full.')
  expect(button('Tallowmere rust').getAttribute('aria-pressed')).toBe('false')

  vi.useFakeTimers()
  const slider = screen.getByLabelText('Blur the background')
  const move = (blur: number) => fireEvent.change(slider, { target: { value: String(blur) } })
  // The log also holds the accent change, which has no blur; the empty list makes flatMap leave it
  // out.
  const blurs = () => calls('setLookStyle').flatMap(([, { blur }]) => blur ?? [])
  // Moving to 30 after 249 ms starts the wait again, so 20 is never sent and 30 goes out once its
  // own 250 ms have passed.
  move(20)
  vi.advanceTimersByTime(249)
  move(30)
  vi.advanceTimersByTime(250)
  expect(blurs()).toEqual([30])
  // The store's news of 30 arrives while 35 is still waiting. The slider must stay at 35, and
  // closing the panel sends that value at once instead of losing it.
  move(35)
  act(() => emit({ type: 'looks.changed', looks: { me: { avatar: null }, agents: { anna: { ...look, blur: 30 } } } }))
  expect(slider).toHaveProperty('value', '35')
  unmount()
  expect(blurs()).toEqual([30, 35])
})

test('a companion is deleted by who types its name to the letter', async () => {
  const { calls } = await openScreen(<DeleteAgent name="Anna " />, {
    deleteAgent: () => Promise.reject(new Error('Still at work.')),
  })
  await press('Delete...')
  // The name ends in a space, so "Anna" doesn't match. Submitting the form goes round the button,
  // which shows that the form itself refuses too.
  type("The agent's name", 'Anna')
  await submit("The agent's name")
  expect(calls('deleteAgent')).toEqual([])
  type("The agent's name", 'Anna ')
  await press('Delete permanently')
  expect(calls('deleteAgent')).toEqual([['anna']])
  expect(screen.getByRole('alert').textContent).toBe('Still at work.')
  // Opening the question again starts afresh, without the typed name or the old error.
  await press('Cancel')
  await press('Delete...')
  expect(screen.getByLabelText("The agent's name")).toHaveProperty('value', '')
  expect(screen.queryByRole('alert')).toBeNull()
})
