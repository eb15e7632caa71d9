/*
 * Opens the settings dialog over a scripted bridge and checks what the form sends, what it then
 * counts as saved, and when it holds back. Replies are swapped between steps, so the reply in
 * force when a button is pressed decides what that step sees. The later tests follow a prompt
 * upgrade through success, a failed refresh, an unconfirmed error and a change of agent, using
 * promises settled by hand.
 */
import { act, fireEvent, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { COMPANION_TECHNICAL } from '../../../bridge/companion-prompt.ts'
import type { AgentDetails, ModelSummary } from '../../../bridge/records/agents.ts'
import type { ConnectionState } from '../../../bridge/records/connection.ts'
import { sampleAgent } from '../../store/fixture/bridge.ts'
import { after, button, openScreen, press, submit, type } from '../../ui/fixture/screen.tsx'
import { AgentSettingsDialog } from './agent-settings-dialog.tsx'
import { ContextWindowField, formatTokens } from './context-window-field.tsx'

/**
 * The id and the handle differ on purpose: the form sends `tier-high`, while an answer may name
 * the same model `p/one` with effort `high`.
 */
const model: ModelSummary = {
  id: 'tier-high',
  handle: 'p/one',
  label: 'One',
  contextWindow: 131_072,
  reasoning: [{ id: 'tier-high', effort: 'high' }],
  source: { kind: 'key', label: 'Key' },
}

const sampleDetails = (change: Partial<AgentDetails> = {}): AgentDetails => ({
  ...sampleAgent('anna'),
  system: null,
  contextWindow: null,
  ...change,
})

/** What the panels below the form ask for. */
const panels = {
  getToolset: () => ({ preference: 'auto', current: null, options: [] }),
  listSecretNames: () => [],
  getDreamSettings: () => ({ trigger: 'off', stepCount: 25, merge: 'auto', mergeInstructions: '' }) as const,
}

async function openSettings(details = sampleDetails(), replies = {}) {
  // The test's own replies are spread last, so they win over the defaults for the panels, the
  // models and the agent.
  const scripted = await openScreen(<AgentSettingsDialog />, {
    ...panels,
    listModels: () => [model],
    getAgent: () => details,
    ...replies,
  })
  await after(() => scripted.get().setAgentSettingsOpen(true))
  return scripted
}

test('a lost connection is told, and its return leaves what was typed', async () => {
  const { emit } = await openSettings()
  type('Name', 'Anna May')
  const tell = (state: ConnectionState) => after(() => emit({ type: 'connection', state }))
  // The form must keep its state through both the error and the return; a form mounted afresh
  // would show the agent's stored name.
  await tell({ status: 'error', backend: 'local', error: 'The runtime is gone.' })
  expect(screen.getByText('The runtime is gone.')).toBeTruthy()
  await tell({ status: 'ready', backend: 'local', detail: 'This computer', providers: true })
  expect(screen.getByLabelText('Name')).toHaveProperty('value', 'Anna May')
})

test('what is typed is given up only when the person agrees, and what is saved without a question', async () => {
  const { get, replies } = await openSettings()
  // The answer repeats the description that was typed, so nothing differs after saving and leaving
  // asks no question.
  replies.updateAgent = () => sampleAgent('anna', { description: 'Cook' })
  type('Description', 'Cook')
  await press('Save')
  await press('Back to the chat')
  expect(get().agentSettingsOpen).toBe(false)

  await after(() => get().setAgentSettingsOpen(true))
  type('Description', 'Cook and gardener')
  // Cancel has to come first, as Discard closes the settings and leaves nothing to ask about.
  for (const [answer, open] of [
    ['Cancel', true],
    ['Discard', false],
  ] as const) {
    await press('Back to the chat')
    await after(() => fireEvent.click(within(screen.getByRole('alertdialog')).getByText(answer)))
    expect(get().agentSettingsOpen).toBe(open)
  }
})

test('only what changed is saved, and counts as saved however the answer names it', async () => {
  const { calls, replies } = await openSettings(
    sampleDetails({ name: 'Anna', description: 'Cook', contextWindow: 32_000 }),
  )
  expect(button('Save').disabled).toBe(true)
  type('Name', '  ')
  expect(button('Save').disabled).toBe(true)
  // Blanks around an unchanged name are no change, whereas the name of blanks before it is refused
  // for being empty.
  type('Name', ' Anna ')
  expect(button('Save').disabled).toBe(true)

  type('Description', '')
  type('Name', 'Ann ')
  await press(/^Default model/, 'combobox')
  await press(/^One/, 'option')
  // The model's listed 131,072 tokens are shown rounded to thousands. Picking them makes the size
  // an explicit choice, so it is sent along with the model.
  await press('131k (listed)')
  // The first attempt fails and must leave all the edits in place, because the second one sends
  // them without retyping.
  replies.updateAgent = () => Promise.reject(new Error('That model is away.'))
  await submit('Name')
  expect(screen.getByText('That model is away.')).toBeTruthy()

  replies.updateAgent = () => sampleAgent('anna', { name: 'Ann', model: 'p/one', effort: 'high' })
  await press('Save')
  expect(calls('updateAgent')[1]).toEqual([
    'anna',
    { name: 'Ann ', description: '', model: 'tier-high', contextWindowLimit: 131_072 },
  ])
  expect(screen.getByText('Saved')).toBeTruthy()
  // The field still says "Ann " and the answer "Ann"; the model was sent as `tier-high` and came
  // back as `p/one`. Neither may count as an unsaved change.
  expect(button('Save').disabled).toBe(true)
  type('Name', 'Anni')
  expect(screen.queryByText('Saved')).toBeNull()
})

test('a companion without a context window of its own takes on that of its new model', async () => {
  const { replies } = await openSettings(sampleDetails({ contextWindow: 9000 }), {
    updateAgent: () => sampleAgent('anna', { model: 'p/one' }),
  })
  await press(/^Default model/, 'combobox')
  await press(/^One/, 'option')
  // Swapped after the form has loaded with 9000, so that 131,072 can come only from the second
  // reading, made after the save. That reading happens because the model changed and no size was
  // chosen.
  replies.getAgent = () => sampleDetails({ contextWindow: 131_072 })
  await press('Save')
  expect(screen.getByText(/now 131k tokens/)).toBeTruthy()
  expect(screen.getByText('Saved')).toBeTruthy()
})

test('a size of its own is a whole number of thousands, within what the runtime takes', async () => {
  const told: number[] = []
  const { rerender } = await openScreen(
    <ContextWindowField value={131_072} max={null} onChange={size => told.push(size)} />,
  )
  const box = screen.getByLabelText(/^Custom/) as HTMLInputElement
  expect(box.value).toBe('131')
  // The box counts in thousands. 2 would be 2000 and is raised to 4000, 20000 would be twenty
  // million and is cut to 10,000,000, and 128 passes as 128,000. Of the four entries in between,
  // one leads to a size, again 4000, and the others tell nothing.
  for (const typed of ['2', '20000', '-3', '0', '0.4', '', '128']) {
    fireEvent.change(box, { target: { value: typed } })
    fireEvent.blur(box)
  }
  expect(told).toEqual([4000, 10_000_000, 4000, 128_000])
  expect(box.value).toBe('')
  rerender(<ContextWindowField value={272_000} max={200_000} onChange={() => {}} />)
  expect(screen.getByRole('status').textContent).toContain("Above this model's listed size (200k).")
  // Millions keep their decimals, while thousands are rounded: 999,499 is the largest number that
  // still rounds to 999k.
  expect([1_048_576, 1_500_000, 999_499].map(formatTokens)).toEqual(['1.048576M', '1.5M', '999k'])
})

/**
 * Windows line ends and a divider of 30 dashes, unlike the 134 of a newly made prompt, show that
 * the split accepts both.
 */
const OLD = `Kind.\r\n${'-'.repeat(30)}\r\n## Context Architecture\nOld.\n`
/**
 * The same prompt with just the technical part exchanged, which is what an upgrade is expected to
 * write.
 */
const CURRENT = OLD.replace('## Context Architecture\nOld.\n', COMPANION_TECHNICAL)

test("a companion's own words are edited, and everything below them stays to the letter", async () => {
  const { calls } = await openSettings(sampleDetails({ system: OLD }), { updateAgent: () => sampleAgent('anna') })
  expect(screen.getByLabelText('System prompt, technical part').textContent).toBe('## Context Architecture\nOld.\n')
  type('System prompt, personal part', 'Kind and\npatient.')
  expect(screen.getByText('Save personal prompt edits before reviewing a technical update.')).toBeTruthy()
  await press('Save')
  // Everything but the personal words must come back unchanged, including the divider's length and
  // its line ends.
  expect(calls('updateAgent')).toEqual([['anna', { system: OLD.replace('Kind.', 'Kind and\npatient.') }]])
  type('System prompt, personal part', '')
  // An emptied personal part still belongs to a split prompt, so its field must stay.
  expect(screen.getByLabelText('System prompt, personal part')).toHaveProperty('value', '')
})

test('any other prompt is read first and edited only on request', async () => {
  const { calls } = await openSettings(sampleDetails(), { updateAgent: () => sampleAgent('anna') })
  expect(screen.getByLabelText('Bundled Letta default reference').textContent).toContain('You are a companion')
  await press('Edit custom base (advanced)')
  type('Custom system prompt', 'Mine.')
  expect(screen.queryByLabelText('Bundled Letta default reference')).toBeNull()
  type('Custom system prompt', '')
  // Empty is not the same as `null`: `null` shows the bundled reference, whereas an empty text is
  // a custom prompt and is saved as one.
  expect(screen.getByText('Stored custom base (empty).')).toBeTruthy()
  await press('Save')
  expect(calls('updateAgent')).toEqual([['anna', { system: '' }]])
})

/**
 * The box has to be ticked before each attempt, as a failed one clears it.
 */
const approve = async () => {
  await after(() => fireEvent.click(screen.getByText(/^I reviewed both prompts/)))
  await press('Confirm and update Companion instructions')
}

test('an upgrade holds the prompt until it has been read again', async () => {
  const upgrade = Promise.withResolvers<{ backupPath: string; mode: 'companion-custom' }>()
  const { calls, replies } = await openSettings(sampleDetails({ system: OLD }), {
    restoreCompanionPrompt: () => upgrade.promise,
  })
  const personal = () => screen.getByLabelText('System prompt, personal part') as HTMLTextAreaElement
  // An unsaved name doesn't stand in the way of an upgrade; an unsaved prompt would hide its
  // panel.
  type('Name', 'Ann')
  await approve()
  // The call carries both the prompt that was reviewed and the one to replace it.
  expect(calls('restoreCompanionPrompt')).toEqual([['anna', OLD, CURRENT, true]])
  expect([personal().disabled, button('Save').disabled, button('Retry prompt refresh').disabled]).toEqual([
    true,
    true,
    true,
  ])

  // Set before the upgrade resolves, because its success makes the form read the prompt at once.
  replies.getAgent = () => Promise.reject(new Error('Restarting.'))
  await after(() => upgrade.resolve({ backupPath: 'prompt-backup-1/MEMORY.md', mode: 'companion-custom' }))
  expect(screen.getByRole('alert').textContent).toBe('Prompt refresh failed: Restarting.')
  // The upgrade itself succeeded, so its message and the backup's path stay, although the reading
  // after it failed.
  expect(screen.getByText(/^Companion technical instructions updated\./).textContent).toContain('prompt-backup-1')

  replies.getAgent = () => sampleDetails({ system: CURRENT })
  await press('Retry prompt refresh')
  // A successful reading, not the end of the upgrade, is what unlocks the prompt and Save.
  expect([personal().disabled, button('Save').disabled]).toEqual([false, false])
  expect(screen.queryByText('Update Companion technical instructions')).toBeNull()
  // The reading replaces the prompt alone, so the name typed before the upgrade is still there.
  expect(screen.getByLabelText('Name')).toHaveProperty('value', 'Ann')
})

test('an upgrade that failed may have happened; another companion hears nothing of it', async () => {
  const { get, replies, calls } = await openSettings(sampleDetails({ system: OLD }), {
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    restoreCompanionPrompt: () => Promise.reject(new Error('Pause this agent.')),
  })
  await approve()
  expect(screen.getAllByRole('alert').map(alert => alert.textContent)).toEqual([
    'The update attempt returned an error; its outcome was not confirmed. Pause this agent.',
    'Pause this agent.',
  ])
  expect(screen.getByRole('checkbox').getAttribute('aria-checked')).toBe('false')

  // Typed `never` since it is only ever rejected, and that after the other agent has been
  // selected.
  const late = Promise.withResolvers<never>()
  replies.restoreCompanionPrompt = () => late.promise
  replies.getAgent = id => sampleDetails({ id, system: OLD })
  await approve()
  await act(() => get().selectAgent('bert'))
  // Counted once the second agent is selected, so that its own loading isn't taken for a reading
  // caused by the late error.
  const read = calls('getAgent').length
  await after(() => late.reject(new Error('Too late.')))
  expect(screen.queryByRole('alert')).toBeNull()
  // An upgrade that ends after its agent was left must neither show an error nor read a prompt nor
  // lock the form now open.
  expect(calls('getAgent')).toHaveLength(read)
  expect(screen.queryByText(/^Prompt editing, Save/)).toBeNull()
})
