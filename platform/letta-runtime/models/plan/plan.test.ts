/*
 * Plays OpenAI and ChatGPT on a local provider and drives the program against it, from the sign-in
 * by code through turns to the reading and spending of a plan's usage. `signedIn` runs the connect
 * command as a process to its end and then hands back `runtime`, which starts servers on the same
 * home, so they find the connection that the command has saved there. The played routes and the
 * tests share one `state` object: a test flips its flags between turns, and the next request is
 * answered accordingly. What was sent is checked afterwards in `asked`.
 */
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import { start, TestServer, textOf } from '../../server.fixture.ts'
import { inTurn, listed, playProvider, type Routes } from '../fixture/played-provider.ts'
import { json, refusal, responsesStream } from '../fixture/wire-formats.ts'

/**
 * The account id appears nowhere else in what the provider hands out, so the `chatgpt-account-id`
 * header that the routes check can come only from inside the access token.
 */
const claims = { 'https://api.openai.com/auth': { chatgpt_account_id: 'account-1' } }
/**
 * Three parts with dots between them, of which the middle one holds the claims. The number at the
 * end tells one renewal's token from the next.
 */
const token = (number: number) => `eyJhbGc.${btoa(JSON.stringify(claims))}.number${number}`

/** OpenAI, where each refresh token is good once, and only the newest access token at all. */
async function signedIn(firstLastsSeconds: number, routes: Routes = {}) {
  // `number` counts the newest pair of tokens. `isRevoked` refuses any renewal, while
  // `isAccessRevoked` turns down the current access token until a renewal clears it.
  const state = { number: 1, isRevoked: false, isAccessRevoked: false }
  // Reads `state.number` when called, so a renewal has to raise it first or it would hand out the
  // old pair again.
  const tokens = (expires_in: number) =>
    json({ access_token: token(state.number), refresh_token: `refresh-${state.number}`, expires_in })
  // The routes of a test are spread in last, so one with the same path replaces the answer given
  // here.
  const provider = await playProvider({
    '/auth.openai.com/api/accounts/deviceauth/usercode': () =>
      json({ device_auth_id: 'device', user_code: 'ABCD-12345', interval: '0' }),
    '/deviceauth/token': inTurn(json({}, 403), json({ authorization_code: 'granted', code_verifier: 'verifier' })),
    // Serves both the exchange of the code and the renewals. With `number` at 1, a renewal by
    // `refresh-1` gives pair 2, and a second one by `refresh-1` is refused with 401.
    async '/auth.openai.com/oauth/token'({ body }) {
      if (body.code === 'granted') return tokens(firstLastsSeconds)
      if (state.isRevoked || body.refresh_token !== `refresh-${state.number}`) {
        return refusal(401, 'Your refresh token has already been used.')
      }
      // Raised before the wait and not after it: whoever comes with the same refresh token during
      // that half second must already be refused, or a double renewal would go unnoticed.
      state.number++
      state.isAccessRevoked = false
      // Long enough for another process to want the same.
      await new Promise(resolve => setTimeout(resolve, 500))
      return tokens(3_600)
    },
    '/chatgpt.com/backend-api/codex/responses': ({ headers }) =>
      headers.authorization === `Bearer ${token(state.number)}` &&
      headers['chatgpt-account-id'] === 'account-1' &&
      !state.isAccessRevoked
        ? responsesStream({ text: 'Hello.' })
        : refusal(401, 'Your authentication token has been invalidated.'),
    ...routes,
  })
  const home = temporaryFolder()
  const signIn = start(home, ['--backend', 'local', 'connect', 'codex', '--method', 'device-code'], provider.env)
  // Awaited together, since the output has to be drained while the process runs, and a listener
  // for `exit` that is added only after the output has ended could miss it.
  const [printed, errors, [status]] = await Promise.all([
    signIn.stdout!.toArray(),
    signIn.stderr!.toArray(),
    once(signIn, 'exit'),
  ])
  // Servers with different stores keep their chats apart but share the home, and with it the one
  // sign-in. That makes two of them rivals for the same refresh token.
  const runtime = async (store = 'store') => {
    const env = { ...provider.env, LETTA_LOCAL_BACKEND_DIR: join(home, store) }
    const client = await (await TestServer.start({ home, env })).connect()
    const chat = () => client.newChat({ execution_settings: { model: 'chatgpt-plus-pro/gpt-6.2-sol' } })
    return { client, chat }
  }
  return { ...provider, state, home, status, output: [...printed, ...errors].join(''), runtime }
}

test('a plan is signed in to by a code through failures that pass, kept sealed, and renewed once for two processes', async () => {
  // The 403 means that the code hasn't been entered yet, and goes on to the library. The answer
  // that is cut off and the 502 are held back by `patient`, which asks again after its pause, so
  // the fourth answer still grants the sign-in.
  const { status, output, home, runtime, asked } = await signedIn(10, {
    '/deviceauth/token': inTurn(
      json({}, 403),
      { body: '{', end: 'cut' },
      { status: 502, body: '<html>Bad gateway</html>' },
      json({ authorization_code: 'granted', code_verifier: 'verifier' }),
    ),
  })
  expect([status, output]).toEqual([
    0,
    'Open https://auth.openai.com/codex/device\nand enter code: ABCD-12345\nConnected.\n',
  ])
  const both = [await runtime('one'), await runtime('two')]
  expect((await listed(both[0]!.client))[0]).toBe('gpt-6.2-sol 500000 low medium* high xhigh')
  const chats = await Promise.all(both.map(({ chat }) => chat()))
  // Both turns start at once while the first token is good for ten seconds, so both processes want
  // a renewal. Were each to send `refresh-1`, the later one would be refused and its turn would
  // lack the greeting.
  const turns = await Promise.all(both.map(({ client }, index) => client.say(chats[index]!, 'Hi')))
  expect(turns.map(frames => textOf(frames))).toEqual(['Hello.', 'Hello.'])
  expect(asked.filter(({ body }) => body.grant_type === 'refresh_token')).toHaveLength(1)
  // A renewal is no change of the connections, after which models would have to settle.
  expect(await both[0]!.client.request('list_models')).not.toHaveProperty('available_handles')
  // Looks through whatever either process or the sign-in has left under the home, for the start of
  // an access token as well as for a refresh token.
  for (const file of readdirSync(home, { recursive: true, withFileTypes: true }).filter(entry => entry.isFile())) {
    expect(readFileSync(join(file.parentPath, file.name), 'utf8')).not.toMatch(/refresh-\d|eyJhbGc/)
  }
})

test('a token that is turned down is renewed, and a sign-in that has ended says so', async () => {
  // With an hour to go, no renewal is due by the clock, so what follows comes from the 401 alone.
  const { state, runtime } = await signedIn(3_600)
  const { client, chat: newChat } = await runtime()
  const chat = await newChat()
  // The turn is first answered with 401. The renewal raises `number` to 2 and clears the flag, and
  // the same turn then succeeds with the new token.
  state.isAccessRevoked = true
  expect(textOf(await client.say(chat, 'Hi'))).toBe('Hello.')
  // Now the renewal is refused too, so the turn ends in an error that joins the advice to the
  // provider's own reason.
  Object.assign(state, { isAccessRevoked: true, isRevoked: true })
  expect((await client.say(chat, 'Hi')).at(-1)!.error).toBe(
    'The sign-in to ChatGPT has ended, so disconnect it in the settings and sign in again: Your refresh token has already been used.',
  )
})

test('a sign-in that is refused saves nothing', async () => {
  const { status, output, runtime } = await signedIn(10, {
    '/deviceauth/token': () => refusal(400, 'The code was denied.'),
  })
  // The output ends with a line break, which leaves an empty last piece after the split. The last
  // printed line is therefore the one before it.
  expect([status, output.split('\n').at(-2)]).toEqual([1, 'Sign-in failed: The code was denied.'])
  expect(await listed((await runtime()).client)).toEqual([])
  const body = '<!DOCTYPE html><html><head><title>Just a moment...</title></head><body>Are you human?</body></html>'
  // Here even the request for a code is turned away, so no link is printed. Of the HTML page, the
  // message keeps just the title.
  const turnedAway = await signedIn(10, {
    '/auth.openai.com/api/accounts/deviceauth/usercode': () => ({ status: 403, body }),
  })
  expect(turnedAway.output).toBe(
    'Sign-in failed: OpenAI Codex device code request failed with status 403: Just a moment...\n',
  )
})

test("a plan's usage and resets are ChatGPT's own, and a spend counts although the figures after it fail", async () => {
  const window = (used_percent: number, more = {}) => ({ used_percent, limit_window_seconds: 18_000, ...more })
  const usage = json({
    plan_type: 'plus',
    rate_limit: {
      limit_reached: true,
      primary_window: window(100, { reset_at: 1_900_000_000 }),
      secondary_window: null,
    },
    rate_limit_reached_type: { type: 'rate_limit_reached' },
    additional_rate_limits: [
      { limit_name: 'Spark', rate_limit: { primary_window: window(3), secondary_window: window(4) } },
    ],
  })
  const credit = {
    id: 'c1',
    reset_type: 'codex',
    status: 'available',
    granted_at: '2026-12-01T00:00:00Z',
    expires_at: null,
  }
  // The usage answers are used up in order: the 401 forces a renewal, the figures answer the
  // repeated request, the 429 meets the refresh after the first spend, and the broken page meets
  // the last read. The 429 quotes `token(2)`, the one in use by then, to show that it is struck
  // out of the message.
  const { runtime, asked } = await signedIn(3_600, {
    '/chatgpt.com/backend-api/wham/usage': inTurn(
      refusal(401, 'Expired.'),
      usage,
      json({ detail: `Slow down, ${token(2)}` }, 429, { 'retry-after': '7' }),
      { body: '<html>Just a moment' },
    ),
    '/wham/rate-limit-reset-credits': () => json({ available_count: 1, credits: [credit] }),
    '/wham/rate-limit-reset-credits/consume': inTurn(json({ code: 'reset' }), { body: '{', end: 'cut' }),
  })
  const { client } = await runtime()
  // 18,000 seconds come out as 300 minutes. The Spark windows name no reset, so theirs stays null
  // and isn't made up.
  expect((await client.request('chatgpt_usage_read')).usage).toMatchObject({
    planType: 'plus',
    limitReached: true,
    rateLimitReachedType: 'rate_limit_reached',
    primary: { usedPercent: 100, windowDurationMins: 300, resetsAt: 1_900_000_000 },
    secondary: null,
    additional: [
      { label: 'Spark', resetsAt: null },
      { label: 'Spark (secondary)', usedPercent: 4 },
    ],
  })
  expect(asked.at(-1)!.headers).toMatchObject({
    authorization: `Bearer ${token(2)}`,
    'chatgpt-account-id': 'account-1',
  })

  const spend = () => client.ask('chatgpt_rate_limit_reset_credit_consume', { idempotency_key: 'key', reset_id: 'c1' })
  const spent = await spend()
  // The spend keeps its outcome although the usage after it failed. The header's 7 seconds become
  // 7,000 ms.
  expect(spent).toMatchObject({
    outcome: 'reset',
    refreshed_credits: { availableCount: 1, credits: [{ id: 'c1', resetType: 'codex', expiresAt: null }] },
    refresh_error: { code: 'rate_limited', message: 'ChatGPT answered 429: Slow down, [key].', retryAfterMs: 7_000 },
  })
  expect(spent).not.toHaveProperty('refreshed_usage')
  expect(await spend()).toMatchObject({ success: false, error: { code: 'network_error' } })
  // Two requests for two spends: the one whose answer broke off wasn't repeated by itself, and
  // both carried the client's key unchanged, by which ChatGPT can recognise a repetition.
  expect(asked.filter(({ path }) => path.endsWith('/consume')).map(({ body }) => body)).toEqual(
    Array(2).fill({ redeem_request_id: 'key', credit_id: 'c1' }),
  )
  expect(await client.ask('chatgpt_usage_read')).toMatchObject({ success: false, error: { code: 'bad_response' } })
  expect(await client.ask('set_practice_plan', { plan: {} })).toMatchObject({ success: false })
})
