/*
 * Runs CloudUsage against a cloud started for each account, with a clock that moves when a test
 * advances it. The tests change the plan on the cloud or plant a fault on a route, then check what
 * a read gives back: a held answer, a fresh one or a failure in words. The last test needs no
 * server and passes a hand-written answer straight through cloudUsageWire and readSnapshot.
 */
import { expect, onTestFinished, test } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { callerOf } from '../../../platform/cloud/fixture/caller.ts'
import type { Fault } from '../../../platform/cloud/http/faults.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { cloudUsageWire } from './cloud-answers.ts'
import { CloudUsage } from './cloud-usage.ts'
import { readSnapshot } from './usage-wire.ts'

const PLAN = 'chatgpt-plus-pro'
/**
 * Method and path together, which is how cloud.fail is told the route to disturb.
 */
const RESETS = 'GET /v1/providers/chatgpt-rate-limit-reset-credits'

/**
 * Connects a plan first, because an account without one answers reads with not_connected.
 */
async function account() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const auth = { baseUrl: cloud.apiUrl, token: cloud.createApiKey() }
  const plan = { name: PLAN, provider_type: 'chatgpt_oauth', api_key: 'token', signed_in: true }
  await callerOf(cloud, auth.token)('POST /v1/providers', plan)
  const clock = new ManualClock()
  // Each access copies auth as it is at that moment. A test can therefore change auth.token
  // between two reads without touching the one under way.
  const usage = new CloudUsage(async () => ({ ...auth }), clock)
  // Goes through the held answers like any other read, so its figure shows whether the cloud was
  // asked again.
  const used = async (refresh = false) =>
    readSnapshot((await usage.readCloudUsage(PLAN, refresh)).value, PLAN, 0)?.windows[0]?.usedPercent
  return { cloud, auth, clock, usage, used }
}

test('an answer is held for 30 s, and not over a spend, even one whose answer is lost', async () => {
  const { cloud, auth, clock, usage, used } = await account()
  expect(await used()).toBe(62)
  cloud.setPlan(PLAN, { primary: 70 })
  // The answer expires 30,000 ms after it was stored and is used while that moment is still ahead.
  // At 29,999 it is held; one millisecond later it no longer counts and the new 70 is read.
  clock.advance(29_999)
  expect(await used()).toBe(62)
  clock.advance(1)
  expect(await used()).toBe(70)
  cloud.setPlan(PLAN, { primary: 80 })
  // The forced read passes over the held 70 and stores 80 in its place, which the unforced read
  // after it then finds.
  expect([await used(true), await used()]).toEqual([80, 80])

  cloud.fail('POST */consume', 'drop reply')
  expect((await usage.consumeCloudReset(auth, PLAN, 'reset-1', 'key')).error?.code).toBe('network_error')
  // The cloud did apply the reset although its reply was dropped. Had the failed call kept the
  // held answer, this would still say 80.
  expect(await used()).toBe(0)
})

test("an answer that comes after another account was read is nobody's", async () => {
  const { cloud, auth, usage } = await account()
  // Not awaited on purpose: the access has already copied the first token by the time the next
  // line replaces it.
  const first = usage.readCloudUsage(PLAN, false)
  auth.token = cloud.createApiKey('other')
  expect((await usage.readCloudUsage(PLAN, false)).error?.code).toBe('not_connected')
  // The second read put a new cache in place before it failed, so the first finds that its cache
  // is no longer the current one and discards its answer.
  expect(await first).toMatchObject({ value: null, error: { code: 'account_changed' } })
})

test('an answer whose body stalls ends with the time limit', async () => {
  const { cloud, auth, clock, usage, used } = await account()
  cloud.fail('POST */consume', 'stall body')
  const spend = usage.consumeCloudReset(auth, PLAN, 'reset-1', 'key')
  // Usage at 0 proves that the spend has reached the cloud and been applied, so the clock is moved
  // while the call is waiting for its body.
  await expect.poll(() => used(true)).toBe(0)
  clock.advance(20_000)
  expect((await spend).error?.message).toBe("Ruror Oviva didn't answer the ChatGPT usage request in time.")
})

test('failures come in words, without secrets', async () => {
  const { cloud, auth, usage } = await account()
  const incomplete = { available_count: 1, credits: [{ id: 'a', reset_type: 'b', granted_at: '2026-01-01' }] }
  // Each case holds the fault, the expected code, a pattern for the message and, where one is
  // advised, the wait in milliseconds. In the 500 case, 95 times "so " is 285 characters,
  // "[redacted]" makes 295 and " and " fills it to 300, so the token is replaced before the text
  // is cut.
  const cases: [Fault, string, RegExp, number?][] = [
    [{ status: 401 }, 'unauthorized', /^Your Letta sign-in isn't working, so ChatGPT resets couldn't/],
    [{ status: 403, detail: ' ', error: `Not for ${auth.token}` }, 'forbidden', /^Not for \[redacted\]$/],
    [{ status: 400, detail: '' }, 'bad_request', /^Ruror Oviva rejected the ChatGPT resets request\.$/],
    [{ status: 429, retry_after_ms: 5000 }, 'rate_limited', /^Planned/, 5000],
    [{ status: 429, detail: '', headers: { 'retry-after': '30' } }, 'rate_limited', /rate limited/, 30_000],
    [{ status: 429, headers: { 'retry-after': '' } }, 'rate_limited', /^Planned/],
    [
      { status: 500, detail: `${'so '.repeat(95)}${auth.token} and more` },
      'network_error',
      /^(so ){95}\[redacted\] and $/,
    ],
    [{ text: '<html>' }, 'bad_response', /invalid JSON/],
    [{ text: '[]' }, 'bad_response', /wasn't a reading/],
    [{ text: JSON.stringify(incomplete) }, 'bad_response', /so none are offered/],
  ]
  for (const [fault, code, message, retryAfterMs = null] of cases) {
    cloud.fail(RESETS, fault)
    // No forced refresh is needed, as failures are never held and each case reaches the cloud.
    const { error } = await usage.readCloudResets(PLAN, false)
    expect(error).toEqual({ code, message: expect.stringMatching(message), retryAfterMs })
  }
})

test('other spellings are read, and what is out of range is brought into it', () => {
  const now = 1_700_000_000_000
  // The empty first extra limit yields no window but still counts, so the next one is "limit 2".
  // The primary window of 18,000 seconds comes out as 300 minutes, and 130 and -5 percent as 100
  // and 0. The unreadable used_percent gives null although usedPercent has a number: the second
  // spelling isn't tried. One reset time is in milliseconds and one in seconds, and both must land
  // on now.
  const answer = {
    planType: ' pro ',
    limit_reached: 'yes',
    primaryWindow: { percent_used: '130', resets_at: '2026-01-01T00:00:00.500Z', limit_window_seconds: 18_000 },
    secondary_window: { used_percent: 'much', usedPercent: 4, reset_after_seconds: 90, window_minutes: 0 },
    additional_rate_limits: [{}, { usedPercentage: -5, resetAt: now }],
    spend_control: { individualLimit: { limit: 50, used: '12.5', remainingPercent: 75, reset_at: now / 1000 } },
  }
  const iso = (ms: number) => new Date(now + ms).toISOString()
  expect(readSnapshot(cloudUsageWire(answer, PLAN, now), PLAN, 0)).toEqual({
    providerName: PLAN,
    fetchedAt: iso(0),
    planType: 'pro',
    limitReached: null,
    limitReachedType: null,
    windows: [
      { label: 'primary', usedPercent: 100, windowMinutes: 300, resetsAt: '2026-01-01T00:00:00.000Z' },
      { label: 'secondary', usedPercent: null, windowMinutes: null, resetsAt: iso(90_000) },
      { label: 'limit 2', usedPercent: 0, windowMinutes: null, resetsAt: iso(0) },
    ],
    spendLimit: { limit: '50', used: '12.5', remainingPercent: 75, resetsAt: iso(0) },
    summary: '',
  })
})
