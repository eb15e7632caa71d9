/*
 * Tests the model search by itself and the picker on a screen with a store: finding by typing,
 * taking with Enter, closing when the store gives way, and the order after a reload.
 */
import { fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type { ModelSummary } from '../../../bridge/records/agents.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { after, openScreen, press } from '../fixture/screen.tsx'
import { ModelPicker, searchModels } from './model-picker.tsx'

/**
 * The parts that the search reads are predictable: `one` from Acme gives "model one p/one acme".
 * Its only reasoning tier is `one-high`.
 */
const model = (id: string, source: string): ModelSummary => ({
  id,
  handle: `p/${id}`,
  label: `Model ${id}`,
  reasoning: [{ id: `${id}-high`, effort: 'high' }],
  source: { kind: 'key', label: source },
})
const models = [model('one', 'Acme'), model('two', 'Acme'), model('three', 'Own server')]

test('every word of a search must occur, wherever it stands', () => {
  const found = (query: string) => searchModels(models, query).map(({ id }) => id)
  expect(found('')).toEqual(['one', 'two', 'three'])
  // The spaces around the query must not matter. `one` has `acme` but not `p/t`, and `three` has
  // `p/t` but not `acme`, so only `two` is left.
  expect(found('  ACME p/t ')).toEqual(['two'])
  // Both words occur among the models, but in no single one.
  expect(found('acme server')).toEqual([])
  // All 61 match, one more than the limit.
  const many = Array.from({ length: 61 }, (_, number) => model(`${number}`, 'Acme'))
  expect(searchModels(many, 'acme')).toHaveLength(60)
})

test('a model is found by typing and taken with Enter, at the level in force', async () => {
  const onChange = vi.fn()
  const { get } = await openScreen(<ModelPicker value="one" effort="high" models={models} onChange={onChange} />)
  const open = () => fireEvent.click(screen.getByRole('combobox', { name: 'Model: Model one' }))
  open()
  const search = screen.getByPlaceholderText('Search models')
  expect(screen.getByRole('option', { selected: true }).textContent).toContain('Model one')
  fireEvent.change(search, { target: { value: 'nothing like it' } })
  expect(screen.getByText('No models match.')).toBeTruthy()
  // Only the source "Own server" contains this, so Enter takes `three`, and the effort `high`
  // turns it into the tier `three-high`.
  fireEvent.change(search, { target: { value: 'own' } })
  fireEvent.keyDown(search, { key: 'Enter' })
  expect(onChange).toHaveBeenCalledExactlyOnceWith('three-high')
  expect(search.getAttribute('aria-expanded')).toBe('false')

  open()
  expect(screen.getByRole('listbox')).toBeTruthy()
  await after(() => get().giveWay())
  expect(screen.queryByRole('listbox')).toBeNull()
})

/**
 * Reads the models from the store, so that a reload reaches the picker while it is open.
 */
const Picker = () => <ModelPicker value="one" models={useAppStore(state => state.models)} onChange={vi.fn()} />

test('a model that its server has got since the window opened is on offer', async () => {
  const { replies } = await openScreen(<Picker />, { listModels: () => models.slice(0, 2) })
  // The reply is now three, two, one. Opening asks for it, yet `one` and `two` must keep their
  // places and `three` come last.
  replies.listModels = () => models.toReversed()
  await press('Model: Model one', 'combobox')
  // Nothing moves under the hand of whoever is choosing.
  const names = screen.getAllByRole('option').map(option => option.textContent)
  expect(names).toEqual(['one', 'two', 'three'].map(name => expect.stringContaining(name)))
})
