/*
 * Runs the whole sign-in against a loopback server, with a callback in place of the browser.
 * Before each test a new server starts and sets `origin` and `resource`, which its handler reads
 * only when a request comes in. `signIn` then starts the flow, which hands the sign-in address to
 * the test's `openBrowser`, and `comeBack` plays the browser's return to the waiting listener.
 * `tokenRequest` keeps the last form sent for tokens, so that a test can look at it afterwards.
 */
import { text } from 'node:stream/consumers'
import { beforeEach, expect, test } from 'vitest'
import { authorizeMcpServerWithStorage } from '#letta-client'
import { serveOnLoopback } from '../loopback.fixture.ts'

let origin: string
let resource: string
let tokenRequest: URLSearchParams

/** A tool server and its sign-in server in one; where it is described stands only in the refusal. */
beforeEach(async () => {
  const server = await serveOnLoopback(async (request, response) => {
    // `request.url` is only a path, so it needs a base. `origin` is set by the time a request
    // arrives, though this handler is made before the port is known.
    const { pathname } = new URL(request.url!, origin)
    const body = await text(request)
    const answer = (value: object) => response.setHeader('content-type', 'application/json').end(JSON.stringify(value))
    if (pathname === '/mcp') {
      response.writeHead(401, { 'www-authenticate': `Bearer resource_metadata="${origin}/about", scope="read"` }).end()
    } else if (pathname === '/about') answer({ resource, authorization_servers: [origin] })
    else if (pathname === '/.well-known/oauth-authorization-server') {
      answer({
        issuer: origin,
        authorization_endpoint: `${origin}/authorize`,
        token_endpoint: `${origin}/token`,
        registration_endpoint: `${origin}/register`,
        response_types_supported: ['code'],
        code_challenge_methods_supported: ['S256'],
      })
    } else if (pathname === '/register') answer({ ...JSON.parse(body), client_id: 'client-1' })
    else if (pathname === '/token') {
      tokenRequest = new URLSearchParams(body)
      answer({ access_token: 'access', refresh_token: 'refresh', token_type: 'Bearer', expires_in: 60 })
    } else response.writeHead(404).end()
  })
  origin = server.url
  resource = `${origin}/mcp`
})

function signIn(openBrowser: (address: string) => Promise<void>, signal?: AbortSignal, serverUrl = `${origin}/mcp`) {
  // New for each call, so no sign-in finds a registration or token that an earlier one in the same
  // test has left.
  const kept = new Map<string, string>()
  const storage = {
    get: async (key: string) => kept.get(key) ?? null,
    set: async (key: string, value: string) => void kept.set(key, value),
    delete: async (key: string) => void kept.delete(key),
  }
  const about = { agentId: 'tallowmere', storageNamespace: 'settings', serverName: 'Notes', serverUrl }
  return authorizeMcpServerWithStorage({ ...about, storage, openBrowser, signal })
}

/** The browser comes back to the address that the sign-in named. */
async function comeBack(address: string, answer: Record<string, string>): Promise<number> {
  const asked = new URL(address).searchParams
  const back = new URL(asked.get('redirect_uri')!)
  // `answer` is spread last, so a `state` of its own replaces the right one: `{ code: 'forged',
  // state: 'other' }` comes back with "other".
  back.search = new URLSearchParams({ state: asked.get('state')!, ...answer }).toString()
  return (await fetch(back)).status
}

test('the person signs in through the browser', async () => {
  const asked: string[] = []
  const tokens = await signIn(async address => {
    asked.push(address)
    // Any page in the browser can ask for this, which is no address.
    const listener = new URL(new URL(address).searchParams.get('redirect_uri')!)
    expect((await fetch(`${listener.origin}//`)).status).toBe(404)
    // A wrong state is turned away without ending the sign-in: the same listener still takes the
    // next return.
    expect(await comeBack(address, { code: 'forged', state: 'other' })).toBe(400)
    expect(await comeBack(address, { code: 'code-1' })).toBe(200)
  })
  // `toEqual` allows no further field: the server's `token_type` is dropped, and `client_id` comes
  // from the registration.
  expect(tokens).toEqual({ access_token: 'access', refresh_token: 'refresh', client_id: 'client-1', expires_in: 60 })
  expect(Object.fromEntries(new URL(asked[0]!).searchParams)).toMatchObject({
    scope: 'read',
    resource,
    code_challenge_method: 'S256',
  })
  expect(Object.fromEntries(tokenRequest)).toMatchObject({ code: 'code-1', resource, client_id: 'client-1' })
})

test('a sign-in that is refused, given up or meant for another server fails', async () => {
  const refused = signIn(async address => void (await comeBack(address, { error: 'access_denied' })))
  await expect(refused).rejects.toThrow('Sign-in was cancelled.')

  const cancel = new AbortController()
  // Nobody comes back here, so only the signal can end the wait, and its reason becomes the
  // failure.
  const givenUp = signIn(async () => cancel.abort(new Error('Too late')), cancel.signal)
  await expect(givenUp).rejects.toThrow('Too late')

  // `fetch` refuses port 9 before it connects, so this needs no network and fails alike
  // everywhere.
  const nobody = signIn(() => expect.unreachable('No browser'), undefined, 'http://127.0.0.1:9/mcp')
  await expect(nobody).rejects.toThrow("The server couldn't be reached (bad port).")

  // Takes effect although the server already runs, and lasts until the next `beforeEach`.
  resource = 'https://eu.example.com/mcp'
  const elsewhere = signIn(() => expect.unreachable('No browser'))
  await expect(elsewhere).rejects.toThrow('Protected resource https://eu.example.com/mcp does not match')
})

test.each([
  [
    'nothing but a refusal',
    404,
    'Not found',
    /^This server has no sign-in for applications\. If it gave you an access token/,
  ],
  ['an error without words', 401, '{"error":"Unauthorized"}', /^This server has no sign-in/],
  ['words of its own', 400, '{"error":"invalid_client_metadata","error_description":"Ask Ana."}', /^Ask Ana\.$/],
])('a server that answers a sign-in with %s', async (_what, status, body, told) => {
  // Every path gets the same answer, the lookups before a registration included.
  const { url } = await serveOnLoopback((_request, response) => void response.writeHead(status).end(body))
  await expect(signIn(() => expect.unreachable('No browser'), undefined, url)).rejects.toThrow(told)
})
