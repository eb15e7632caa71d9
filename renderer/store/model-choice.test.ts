/*
 * Pins how one text is resolved to a model and a reasoning level, against three models whose ids,
 * handles and tiers are made to collide. The same models go through lookup, labels, what a message
 * carries, the reasoning menu and the composer's fallbacks, so a changed fixture shifts the
 * expected values of several tests.
 */
import { expect, test } from 'vitest'
import type { ModelSummary } from '../../bridge/records/agents.ts'
import { sampleAgent, sampleChat } from './fixture/bridge.ts'
import {
  modelLabel,
  reasoningChoice,
  reasoningOptions,
  resolveModel,
  selectEffort,
  selectModel,
  sessionModel,
  valueForModel,
} from './model-choice.ts'

/**
 * The tier's position is part of its id, so a level offered twice still has two ids: 'high' at 1
 * and 2 gives `one-high-1` and `one-high-2`.
 */
const model = (id: string, handle: string, efforts: string[] = []): ModelSummary => ({
  id,
  handle,
  label: `The ${id}`,
  reasoning: efforts.map((effort, tier) => ({ id: `${id}-${effort}-${tier}`, effort })),
  source: { kind: 'key', label: 'Key' },
})
const one = model('one', 'p/one', ['low', 'high', 'high', 'max'])
/**
 * Its tier has the id of the first model, and its handle ends like that of `three`. So 'one' must
 * find this tier, and the bare 'shared' must find nothing.
 */
const two: ModelSummary = { ...model('two', 'p/shared'), reasoning: [{ id: 'one', effort: 'medium' }] }
const three = model('three', 'q/shared')
const models = [one, two, three]

test.each([
  ['one', two, 'medium'], // A tier's id goes before a model's.
  ['one-high-1', one, 'high'],
  ['three', three, null],
  ['q/shared', three, null],
  ['elsewhere/one', one, null],
  ['shared', undefined, undefined],
  [null, undefined, undefined],
])('%s names a model', (value, named, effort) => {
  expect(resolveModel(value, models)).toEqual(named && { model: named, effort })
})

test('a value that names nothing is shown as it is', () => {
  expect([null, 'p/gone', 'three'].map(value => modelLabel(value, models))).toEqual([
    'Default model',
    'gone',
    'The three',
  ])
})

test('a message names the model and the level, or the tier when the level has no name for it', () => {
  expect(sessionModel('one-high-1', models)).toEqual({ model: 'p/one', reasoningEffort: 'high' })
  // 'max' isn't an effort that a message can name, so the tier's id travels as the model.
  expect(sessionModel('one-max-3', models)).toEqual({ model: 'one-max-3' })
  expect(sessionModel('three', models)).toEqual({ model: 'three' })
})

test('another model keeps the level that it offers', () => {
  expect(valueForModel(one, 'high')).toBe('one-high-1')
  expect(valueForModel(three, 'high')).toBe('three')
})

test('the reasoning menu has each level once, in its place', () => {
  const ids = (selected: string | null) => reasoningOptions(one, selected).map(({ id }) => id)
  expect(ids(null)).toEqual(['one-low-0', 'one-high-1', 'one-max-3'])
  // The selected tier overwrites the first one under the same Map key, which keeps its place
  // between low and max.
  expect(ids('one-high-2')).toEqual(['one-low-0', 'one-high-2', 'one-max-3'])
  expect(reasoningChoice(one, 'high', 'one-high-2')).toEqual({ label: 'High', id: 'one-high-2' })
  expect(reasoningChoice(one, 'high', 'elsewhere')).toEqual({ label: 'High', id: 'one-high-1' })
  expect(reasoningChoice(one, null, null)).toEqual({ label: 'Reasoning', id: null })
})

test('a composer shows what was picked, else what the chat has, else what the companion has', () => {
  const state = {
    models,
    agentId: 'anna',
    agents: [sampleAgent('anna', { model: 'p/one', effort: 'low' as const })],
    conversations: [sampleChat('own', { model: 'q/shared' }), sampleChat('plain')],
    modelOverrides: { picked: 'one-high-1' },
  }
  const shown = (key: string) => [selectModel(state, key), selectEffort(state, key)]
  expect(shown('picked')).toEqual(['one-high-1', 'high'])
  // A chat with its own model but no level shows null: the companion's 'low' belongs to another
  // model.
  expect(shown('own')).toEqual(['q/shared', null])
  expect(shown('plain')).toEqual(['p/one', 'low'])
  // No chat has this key, so both values come from the companion named by `agentId`.
  expect(shown('new:anna')).toEqual(['p/one', 'low'])
})
