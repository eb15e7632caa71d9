/*
 * Takes plan reading and reset spending through the real services, with the plan on a local
 * runtime, on a separate server or in the cloud. planOn starts what the chosen backend needs,
 * connects a plan and hands back small helpers. A view from read carries the token that spend
 * sends back, so a test can keep an old view and show what becomes of it. Faults planted on the
 * runtime or the cloud stand in for refusals, lost replies and failed reads.
 */
import { once } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { GptUsageView } from '../../../bridge/records/plan-usage.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { start, TestServer } from '../../../platform/letta-runtime/server.fixture.ts'
import { providersFixture } from '../providers.fixture.ts'

const PLAN = 'chatgpt-plus-pro'
const CONSUME = 'chatgpt_rate_limit_reset_credit_consume'
/**
 * Just the first sentence of the message, since toThrow is content with a part of it.
 */
const STALE = 'That usage view belongs to a connection that is no longer this one, so nothing was spent.'

/**
 * The cloud is started for all three backends because the sign-in confirms against it; the extra
 * server only for remote.
 */
async function planOn(backend: 'local' | 'remote' | 'cloud') {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const apiKey = cloud.createApiKey()
  const server = backend === 'remote' ? await TestServer.start() : null
  const addresses = {
    local: {},
    remote: { serverUrl: server?.url, serverToken: `raw:${server?.token}` },
    cloud: { apiBaseUrl: cloud.apiUrl, apiKey: `raw:${apiKey}` },
  }
  const fixture = await providersFixture({ stored: { backend, ...addresses[backend] } })
  const { planUsage, planResets, live, program } = fixture
  // Runs the connect command as a process of its own and waits for it to exit, so the plan is
  // there before the first read. For remote it works in the server's home folder. One test calls
  // it again to connect the same plan anew.
  async function signIn(): Promise<void> {
    const env = { SIGN_IN_PLAY: 'confirm', LETTA_BASE_URL: cloud.apiUrl, LETTA_API_KEY: apiKey }
    const args = ['--backend', backend === 'cloud' ? 'api' : 'local', 'connect', 'codex']
    await once(start(server?.home ?? program.effectiveRuntimeHome(), args, env), 'exit')
  }
  await signIn()
  return {
    ...fixture,
    cloud,
    signIn,
    // Refreshes unless told otherwise, so a changed plan shows at once; read(false) is for what
    // may come from a held answer.
    read: (refresh = true) => planUsage.getGptUsage(refresh),
    spend: ({ token }: GptUsageView, resetId = 'reset-1') =>
      planResets.useGptReset({ providerName: PLAN, resetId, token: token!, confirm: 'use-one-reset' }),
    faults: (rules: string) => live.control.request('set_faults', { rules }),
    // Sets how far the plan is used at its source: on the cloud itself, or through the runtime's
    // practice plan.
    async use(percent: number): Promise<void> {
      if (backend === 'cloud') cloud.setPlan(PLAN, { primary: percent, secondary: 0 })
      else await live.control.request('set_practice_plan', { plan: { usedPercent: percent } })
    },
  }
}

const used = ({ usage }: GptUsageView) => usage?.windows[0]?.usedPercent
/**
 * The recorded percentages of one window, oldest first, which shows exactly which reads entered
 * the history.
 */
const course = ({ readings }: GptUsageView) =>
  readings.filter(({ label }) => label === '5-hour window').map(({ usedPercent }) => usedPercent)

test.each([
  ['local', 'connected on this computer', 'openai-codex-oauth'],
  ['remote', 'connected on the server Tallowmere is using', 'openai-codex-oauth'],
  ['cloud', 'connected to your Ruror Oviva account', 'codex'],
] as const)(
  'on %s a plan is read, a reset spent once, and the next plan begins anew',
  async (backend, where, providerId) => {
    const { read, spend, use, providers, signIn } = await planOn(backend)
    expect(await read(false)).toMatchObject({
      connected: true,
      source: { providerName: PLAN, where },
      usageError: null,
    })
    await use(100)
    const limited = await read()
    expect(limited).toMatchObject({ usage: { limitReached: true }, resets: { availableCount: 2 } })

    // Both presses start from the same view before either has finished. Which of them wins is left
    // open, so the result is looked up by status and not by position.
    const presses = await Promise.allSettled([spend(limited), spend(limited, 'reset-2')])
    expect(presses.flatMap(press => (press.status === 'rejected' ? press.reason.message : []))).toEqual([
      'A reset for this plan is already being used. Wait for it to finish.',
    ])
    const { outcome, tone, view } = presses.find(press => press.status === 'fulfilled')!.value
    // 62 comes from the first read, 100 from the one after the plan was used up, and 0 from the
    // view that the spend recorded.
    expect([outcome, tone, view.resets?.availableCount, course(view)]).toEqual(['reset', 'success', 1, [62, 100, 0]])
    const idOf = (status: string) => view.resets!.credits.find(credit => credit.status === status)!.id
    // The token of this older view is still good; it is the freshly read list, where the reset is
    // now redeemed, that refuses it.
    await expect(spend(limited, idOf('redeemed'))).rejects.toThrow('That reset is no longer available.')
    // The plan stands at 0 percent after the first spend, so the second reset is kept and the
    // count stays at 1.
    expect(await spend(view, idOf('available'))).toMatchObject({
      outcome: 'nothing_to_reset',
      tone: 'info',
      view: { resets: { availableCount: 1 }, usageError: null },
    })

    await providers.disconnectProvider({ providerId, providerName: PLAN })
    // This read matters for the end of the test: finding no plan is what retires the old history.
    expect(await read()).toMatchObject({ connected: false, token: null, usageError: null, readings: [] })
    await signIn()
    await use(5)
    // The plan has the same name as before, yet the old token is refused, and the new history
    // holds nothing but the 5.
    await expect(spend(view, idOf('available'))).rejects.toThrow(STALE)
    expect(course(await read(false))).toEqual([5])
  },
)

test('a reconnection at any step shows nothing and spends nothing', async () => {
  const { read, spend, live, providers, planUsage } = await planOn('local')
  // Lets one call of the method finish and then reconnects before its result is handed over, so
  // the change falls exactly within the caller's wait. The real method is put back first, so later
  // calls run undisturbed.
  function reconnectAfter<Name extends string>(
    owner: Record<Name, (...args: never[]) => Promise<unknown>>,
    name: Name,
  ) {
    const real = owner[name]
    owner[name] = async (...args) => {
      owner[name] = real
      const result = await real.apply(owner, args)
      await live.connection.reconnect()
      return result
    }
  }
  // The two waits that both a read and a spend go through: listing the connections and reading the
  // resets.
  for (const disturb of [
    () => reconnectAfter(providers, 'listProviders'),
    () => reconnectAfter(planUsage, 'readCredits'),
  ]) {
    disturb()
    expect(await read()).toMatchObject({ connected: false, usage: null, usageError: { code: 'connection_changed' } })
    // An undisturbed read in between gives a token that is valid when the spend begins, so the
    // refusal comes from the later check.
    const view = await read()
    disturb()
    await expect(spend(view)).rejects.toThrow(STALE)
  }
  const view = await read()
  // Three undisturbed reads left three readings. The two disturbed ones left none, and both resets
  // are still there.
  expect([view.resets?.availableCount, course(view)]).toEqual([2, [62, 62, 62]])
})

test('what the runtime refuses or leaves open costs only its half, and no reset is claimed for it', async () => {
  const { read, spend, faults, live } = await planOn('local')
  const refused = { success: false, error: { code: 'rate_limited', message: 'No, token=abc', retryAfterMs: 1500 } }
  // A rule ending in *1 is meant for a single call, so the next read isn't affected by it.
  await faults(`chatgpt_usage_read answer ${JSON.stringify(refused)} *1`)
  const view = await read()
  expect(view).toMatchObject({
    usageError: { code: 'rate_limited', message: 'No, token=[redacted]', retryAfterMs: 1500 },
    resets: { availableCount: 2 },
  })
  // A count sent as text isn't accepted, which costs the resets but not the usage read beside
  // them.
  await faults('chatgpt_rate_limit_reset_credits_list answer {"credits":{"availableCount":"2"}} *1')
  expect(await read()).toMatchObject({ usage: { planType: 'practice' }, resetsError: { code: 'bad_response' } })

  // The same view and reset serve three times: the planted answers stand in for the runtime's own,
  // so the reset isn't used up between them.
  await faults(`${CONSUME} answer {"outcome":"nothingToReset"} *1`)
  await expect(spend(view)).rejects.toThrow("The runtime didn't say what happened to the reset")
  await faults(`${CONSUME} refuse-bare *1`)
  await expect(spend(view)).rejects.toThrow("The reset couldn't be applied.")
  // An empty refresh_error still means that the figures failed. Both halves are then missing with
  // code "unknown", while the spend itself counts as done.
  await faults(`${CONSUME} answer {"outcome":"reset","refresh_error":{}} *1`)
  expect(await spend(view)).toMatchObject({
    message: expect.stringContaining(
      "carry on. (Fresh figures couldn't be read: Usage couldn't be re-read after the reset.)",
    ),
    view: { usage: null, resets: null, usageError: { code: 'unknown' }, resetsError: { code: 'unknown' } },
  })

  // The client's own time limit, only sooner.
  await faults('chatgpt_usage_read never')
  // Bound before the spy is set, or the replacement would call itself. It shortens the wait for
  // usage reads alone, from 25 seconds to 50 ms.
  const ask = live.control.requestAllowingFailure.bind(live.control)
  vi.spyOn(live.control, 'requestAllowingFailure').mockImplementation((type, body, ms) =>
    ask(type, body, type === 'chatgpt_usage_read' ? 50 : ms),
  )
  expect((await read()).usageError?.message).toMatch(/^The Letta runtime didn't answer the ChatGPT usage request\./)
})

test("on the account a reset whose answer was lost isn't offered again, and one without fresh figures still counts", async () => {
  const { read, spend, cloud, use, planUsage } = await planOn('cloud')
  const view = await read()
  // Unlike the runtime's, the cloud's other spellings are understood. Nothing was spent, so the
  // two resets from before stay in view.
  cloud.fail('POST */consume', { text: '{"code":"noCredit"}' })
  expect(await spend(view)).toMatchObject({ tone: 'warning', view: { usage: null, resets: { availableCount: 2 } } })
  cloud.fail('POST */consume', { text: '{"outcome":"maybe"}' })
  await expect(spend(view)).rejects.toThrow("Ruror Oviva didn't say what happened to the reset")

  cloud.fail('POST */consume', 'drop reply')
  await expect(spend(view)).rejects.toThrow("Tallowmere couldn't reach Ruror Oviva.")
  // Not a forced read: 0 percent and one reset left show that the lost reply still cleared the
  // held figures.
  const after = await read(false)
  expect([used(after), after.resets?.availableCount]).toEqual([0, 1])

  // Uses the plan up again so that the second reset has something to do. The fault then hits the
  // read after the spend, because a spend reads no usage beforehand.
  await use(100)
  cloud.fail('GET */chatgpt-usage', { status: 500, detail: 'Down' })
  expect(await spend(view, 'reset-2')).toMatchObject({
    outcome: 'reset',
    message: expect.stringMatching(/\(Fresh figures couldn't be read: Down\)$/),
    view: { usage: null, resets: { availableCount: 0 }, resetsError: null },
  })

  cloud.fail('GET /v1/providers', { status: 500, detail: 'Down' })
  // Resolves even when the listing fails, with the reason in the view.
  expect((await planUsage.getGptUsage(false)).usageError).toMatchObject({ code: 'providers_unavailable' })
})
