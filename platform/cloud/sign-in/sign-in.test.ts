/*
 * Tests the sign-in service of a running cloud over HTTP: exchanging a code, renewing and revoking
 * tokens, asking the person, and planned failures. Each test gets a new cloud whose clock reads
 * the variable `now`, so a test moves time by assigning to it. `address` builds the authorization
 * request, `code` gets a code for it through `cloud.authorize`, and `exchange` and `refresh` post
 * to the token endpoint. All of them share one verifier, whose digest goes into the address as the
 * challenge.
 */
import { createHash, randomBytes } from 'node:crypto'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type Cloud, startCloud } from '../index.ts'

let cloud: Cloud
let now: number
beforeEach(async () => {
  now = Date.now()
  cloud = await startCloud({ now: () => now })
})
afterEach(() => cloud.close())

const verifier = randomBytes(32).toString('base64url')
const REDIRECT_URI = 'letta-mobile://oauth/callback'

function address(state = 'state-1'): string {
  const query = new URLSearchParams({
    response_type: 'code',
    client_id: 'client-1',
    redirect_uri: REDIRECT_URI,
    code_challenge: createHash('sha256').update(verifier).digest('base64url'),
    code_challenge_method: 'S256',
    state,
  })
  return `${cloud.signInUrl}/oauth/authorize?${query}`
}

/**
 * Parses each reply as JSON whatever its status, so a reply that isn't JSON rejects. `client_id`
 * comes before the spread, so a body could replace it.
 */
async function post(path: string, body: Record<string, string>) {
  const reply = await fetch(`${cloud.signInUrl}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ client_id: 'client-1', ...body }),
  })
  return { status: reply.status, body: (await reply.json()) as Record<string, string> }
}

const exchange = (code: string, code_verifier = verifier) =>
  post('/api/oauth/token', { grant_type: 'authorization_code', code, code_verifier, redirect_uri: REDIRECT_URI })
const refresh = (refresh_token: string) => post('/api/oauth/token', { grant_type: 'refresh_token', refresh_token })
const code = () => new URL(cloud.authorize(address())).searchParams.get('code')!

test('an application signs in, renews its token and signs out', async () => {
  // The redirect isn't followed, because it leads to an application's own scheme that `fetch`
  // can't open; the code and state are read from its header.
  const reply = await fetch(address(), { redirect: 'manual' })
  const back = new URL(reply.headers.get('location')!)
  expect(back.href.startsWith(REDIRECT_URI)).toBe(true)
  expect(back.searchParams.get('state')).toBe('state-1')

  const first = await exchange(back.searchParams.get('code')!)
  expect(first).toMatchObject({ status: 200, body: { expires_in: 3600 } })
  // The new lifetime shows in tokens given from now on: the first had 3600 seconds, the renewed
  // one has 301.
  cloud.setExpiresIn(301)
  const second = await refresh(first.body.refresh_token!)
  expect(second).toMatchObject({ status: 200, body: { expires_in: 301 } })
  expect(second.body.access_token).not.toBe(first.body.access_token)
  // The renewal spent the first refresh token, so using it again must fail.
  expect(await refresh(first.body.refresh_token!)).toMatchObject({ status: 400, body: { error: 'invalid_grant' } })

  await post('/api/oauth/revoke', { token: second.body.refresh_token!, token_type_hint: 'refresh_token' })
  expect(await refresh(second.body.refresh_token!)).toMatchObject({ status: 400, body: { error: 'invalid_grant' } })
})

test('a code serves once, only with its verifier, and not for ever', async () => {
  const used = code()
  expect((await exchange(used)).status).toBe(200)
  const late = code()
  now += 600_000
  // Four bad exchanges: a code already used, one that is 600,000 ms (ten minutes) old, a new one
  // with the wrong verifier, and one never given. Where no proof is listed, `exchange` falls back
  // to the right verifier, so only the code is at fault.
  for (const [bad, proof] of [[used], [late], [code(), 'another-verifier'], ['unknown']])
    expect(await exchange(bad!, proof)).toMatchObject({ status: 400, body: { error: 'invalid_grant' } })
})

test('a person is asked in the browser and may say no', async () => {
  // The state holds markup that must reach the page escaped. The Accept header asks for the page,
  // where the first test was redirected straight away.
  const page = await (await fetch(address('"><script>'), { headers: { accept: 'text/html' } })).text()
  expect(page).toContain('Allow')
  expect(page).not.toContain('<script>')

  // Reuses the query of the address as the form body, as the hidden fields of the page would send
  // it.
  const body = new URL(`${address()}&decision=cancel`).searchParams
  const reply = await fetch(`${cloud.signInUrl}/oauth/authorize`, { method: 'POST', body, redirect: 'manual' })
  expect(reply.headers.get('location')).toContain('error=access_denied')
  expect(cloud.authorize(address(), { cancel: true })).toContain('error=access_denied')
})

test('troubles come when they are planned, and end', async () => {
  const { refresh_token = '' } = (await exchange(code())).body
  cloud.fail('POST /api/oauth/token', { status: 503 })
  expect((await refresh(refresh_token)).status).toBe(503)
  cloud.fail('POST /api/oauth/token', { text: '<html>' })
  // The reply isn't JSON, so `post` rejects while parsing it.
  await expect(refresh(refresh_token)).rejects.toThrow()
  cloud.fail('POST /api/oauth/token', 'drop reply')
  await expect(refresh(refresh_token)).rejects.toThrow()
  // The lost answer held the only good token.
  expect((await refresh(refresh_token)).body.error).toBe('invalid_grant')

  cloud.setRotation(false)
  const kept = (await exchange(code())).body.refresh_token!
  // Without rotation a renewal brings no new refresh token, and the old one goes on working.
  expect((await refresh(kept)).body.refresh_token).toBeUndefined()
  cloud.fail('* /api/*', 'silence')
  // Silence never ends by itself, so the request gives up after 100 ms. The refresh after it
  // succeeds, which shows that the trouble is over.
  const reply = fetch(`${cloud.signInUrl}/api/oauth/token`, { method: 'POST', signal: AbortSignal.timeout(100) })
  await expect(reply).rejects.toThrow()
  expect((await refresh(kept)).status).toBe(200)
})
