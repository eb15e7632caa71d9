/*
 * Checks the model list from its parts to the whole: first the pure grouping and source wording,
 * then `Models` itself with a manual clock. `modelsFixture` supplies real settings and a counted
 * runtime request, so the tests can tell a fresh question from a kept answer. Time moves only when
 * a test advances the clock, which makes the retry and expiry limits exact.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import type { Backend } from '../../bridge/records/settings.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import type { Live } from '../live/live.ts'
import { settingsFixture } from '../settings/fixture/settings.ts'
import { groupModels } from './model-groups.ts'
import { modelSource } from './model-source.ts'
import { Models } from './models.ts'
import type { Providers } from './providers.ts'

test('the entries of a model become one record with its reasoning tiers', () => {
  // Only the "low" entry has a window of 9000; the others have 1. The expected 9000 therefore
  // shows that the first entry of a model supplies it. The empty label makes the handle stand in.
  const entry = (id: string, reasoning_effort?: string, isDefault = false) => ({
    id,
    handle: 'openai/gpt',
    label: '',
    isDefault,
    updateArgs: { reasoning_effort, context_window: id === 'low' ? 9000 : 1 },
  })
  const other = { id: 'x', handle: 'a/b', label: 'B', updateArgs: { context_window: 0 } }
  const tiers = ['low', 'medium', 'high'].map(effort => ({ id: effort, effort }))
  const gpt = { handle: 'openai/gpt', label: 'openai/gpt', contextWindow: 9000, reasoning: tiers }
  // The other model sits between the tiers, so grouping has to gather entries that aren't
  // neighbours and still keep the order of first appearance.
  const listed = [entry('low', 'low'), other, entry('medium', 'medium'), entry('high', 'high')]
  expect(groupModels(listed)).toEqual([
    { id: 'medium', ...gpt },
    { id: 'x', handle: 'a/b', label: 'B', reasoning: [] },
  ])
  // A default entry beats the medium tier as the id of the record.
  expect(groupModels([...listed.slice(0, 3), entry('high', 'high', true)])[0]).toEqual({ id: 'high', ...gpt })
  // With neither a default nor a medium tier, the first entry gives the id, and entries without an
  // effort add no tiers.
  expect(groupModels([entry('low'), entry('other')])[0]).toMatchObject({ id: 'low', reasoning: [] })
})

test('each model says where it comes from', () => {
  const details = (name: string, type: string, category = 'byok') => ({ name, type, category })
  // Handle, backend, account details, then the expected kind and label. The Letta prefix is
  // decided first, then subscriptions, and only then the backend. "OpenAI/gpt" needs the
  // lower-case lookup, and "constructor/x" would find an inherited property if the names were kept
  // in a plain object.
  const cases: [string, Backend, ReturnType<typeof details> | undefined, string, string][] = [
    ['letta/auto-fast', 'cloud', undefined, 'letta', 'Letta picks the model for each message · Letta credits'],
    ['letta/one', 'local', undefined, 'letta', "Letta's own model · Letta credits"],
    ['chatgpt-plus-pro/gpt', 'local', undefined, 'plan', 'Your ChatGPT plan'],
    ['lc-xai/grok', 'remote', undefined, 'plan', 'Your xAI / X subscription'],
    ['mine/claude', 'cloud', details('mine', 'anthropic_oauth'), 'plan', 'Your Claude plan'],
    ['lc-zai/glm', 'cloud', details('lc-zai', 'zai'), 'key', 'Your Z.ai key · "lc-zai"'],
    [
      'anthropic/claude',
      'cloud',
      details('anthropic', 'openrouter', 'base'),
      'hosted',
      'Anthropic through OpenRouter, hosted by Letta · Letta credits',
    ],
    ['openai/gpt', 'cloud', details('o', 'openai', 'base'), 'hosted', 'OpenAI, hosted by Letta · Letta credits'],
    ['odd/one', 'cloud', undefined, 'unknown', 'Provider "odd"'],
    ['/one', 'cloud', undefined, 'unknown', 'Provider "unknown"'],
    ['OpenAI/gpt', 'remote', undefined, 'server', 'Your Letta server · OpenAI'],
    ['ollama/qwen', 'local', undefined, 'key', 'Your Ollama connection on this computer'],
    ['constructor/x', 'local', undefined, 'key', 'Your constructor connection on this computer'],
  ]
  for (const [handle, backend, known, kind, label] of cases) {
    expect(modelSource(handle, backend, known)).toEqual({ kind, label })
  }
})

/**
 * `connectionsChangedAt` is the clock's time at creation, so every fixture starts inside the
 * settling window. `request` decides what the runtime replies to each question.
 */
function modelsFixture(stored: object, request: (type: string, body: { force: boolean }) => object) {
  const clock = new ManualClock()
  const { settings } = settingsFixture(stored)
  const live = { settings, clock, control: { request: vi.fn(async (type, body) => request(type, body)) } }
  const providers = {
    connectionsChangedAt: clock.now(),
    onCloud: () => settings.getConnectionConfig().backend === 'cloud',
  }
  const cloudAccess = vi.fn(async () => {
    const { apiBaseUrl, apiKey } = settings.getConnectionConfig()
    return { baseUrl: apiBaseUrl, token: apiKey }
  })
  const models = new Models(live as unknown as Live, providers as Providers, cloudAccess)
  return { clock, settings, models, cloudAccess, asked: live.control.request }
}

const entries = [{ id: 'zai/glm', handle: 'zai/glm', label: 'GLM' }]

test('models that are still settling are waited for, and only right after a change', async () => {
  // Models without a single available handle are what counts as settling. Without `refresh` that
  // is accepted after one question.
  const { clock, models, asked } = modelsFixture({ backend: 'local' }, () => ({ entries, available_handles: [] }))
  expect(await models.listModels()).toEqual([])
  expect(asked).toHaveBeenCalledTimes(1)

  const waiting = models.listModels(true)
  for (let retry = 1; retry <= 8; retry++) {
    // The next wait is registered only after the runtime's reply has been handled, so the clock
    // may not advance before it shows up.
    await eventually(() => expect(clock.waits).toEqual([700]))
    clock.advance(700)
  }
  expect(await waiting).toEqual([])
  // One forced question and eight unforced ones: the retries only look again and don't make the
  // runtime start over.
  expect(asked.mock.calls.slice(1).map(([, { force }]) => force)).toEqual([true, ...Array(8).fill(false)])

  // The retries took 8 × 700 = 5,600 ms, so the clock is now 35,600 ms past the change and outside
  // the window. One more question makes 11.
  clock.advance(30_000)
  expect(await models.listModels(true)).toEqual([])
  expect(asked).toHaveBeenCalledTimes(11)
})

test("what an account says of its providers is kept for ten minutes, and never used for another account's", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => void vi.restoreAllMocks())
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  const { clock, settings, models, cloudAccess } = modelsFixture(stored, () => ({ entries }))
  const row = { handle: 'zai/glm', provider_name: 'lc-zai', provider_type: 'zai', provider_category: 'byok' }
  // The first row has no provider fields and is skipped, the second describes "zai", and the third
  // comes too late for the same prefix.
  cloud.fail('GET /v1/models/', { text: JSON.stringify([{ handle: 'zai/x' }, row, { ...row, provider_name: 'late' }]) })
  const label = async (refresh = false) => (await models.listModels(refresh))[0]!.source.label
  const known = 'Your Z.ai key · "lc-zai"'
  expect([await label(), await label()]).toEqual([known, known])
  expect(cloudAccess).toHaveBeenCalledTimes(1)

  cloud.fail('GET /v1/models/', { status: 503 }, 2)
  // A forced read that fails falls back on the kept details instead of losing the label.
  expect(await label(true)).toBe(known)
  expect(console.warn).toHaveBeenCalledWith('[models] provider details unavailable: Error')
  // At exactly 600,000 ms the details no longer count as fresh, so a third read is tried; it
  // fails, and the old details serve again.
  clock.advance(600_000)
  expect(await label()).toBe(known)
  expect(cloudAccess).toHaveBeenCalledTimes(3)

  cloud.fail('GET /v1/models/', { status: 503 })
  // Another key means another connection revision. The kept details don't belong to it, so after a
  // failed read only the bare prefix is left.
  settings.updateSettings({ apiKey: cloud.createApiKey('another') })
  expect(await label()).toBe('Provider "zai"')
})
