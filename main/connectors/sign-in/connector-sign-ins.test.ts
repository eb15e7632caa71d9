/*
 * Plays whole sign-ins against servers on this machine, with the test in the browser's place and a
 * clock that moves only when told to. `withClientId` sets up a connector whose server takes
 * client-ID documents; its `begin` runs a sign-in up to the opened page, and the test then answers
 * by `comeBack` or `agree`. Other tests replace `authorize` to reach the way through the module.
 * What counts in the end is what `stored` holds and which `Authorization` header the server saw.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { serveOnLoopback } from '../../../platform/loopback.fixture.ts'
import type { ConnectorSurroundings } from '../connectors.ts'
import { connectorsFixture, textOf, warnings } from '../fixture/connectors.ts'
import { answerAsToolServer } from '../fixture/played-servers.ts'
import { freePort } from '../fixture/real-servers.ts'
import { serverWithClientIds, serverWithRegistration } from '../fixture/sign-in-servers.ts'
import { isSameSite, regionalUrl, savedSignInKey } from './addresses.ts'

const CLIENT_ID = 'https://makers.example/client.json'

/**
 * Each call takes a free port of its own, so two fixtures don't meet on the fixed one. `changes`
 * come last and may replace the port or the client id.
 */
async function withClientId(changes: Partial<ConnectorSurroundings> = {}) {
  const server = await serverWithClientIds()
  const fixture = connectorsFixture({ clientId: CLIENT_ID, redirectPort: await freePort(), ...changes })
  const id = fixture.add({ url: server.url })

  /** Goes as far as the page that the browser opens; `ended` is the failure's message, if any. */
  async function begin() {
    // Pages of earlier sign-ins stay in `opened`, so the wait is for one more than there were.
    const before = fixture.opened.length
    // The failure is caught right away, because it may come long before a test awaits `ended`;
    // after a success `ended` gives undefined.
    const ended = fixture.connectors.signInConnector(id).catch(error => error.message as string)
    await eventually(() => expect(fixture.opened).toHaveLength(before + 1))
    const page = new URL(fixture.opened.at(-1)!)
    const state = page.searchParams.get('state')!
    // `answer` comes after `state`, so a test can put a forged state in its place.
    const comeBack = (answer: Record<string, string>) =>
      fetch(`${page.searchParams.get('redirect_uri')}?${new URLSearchParams({ state, ...answer })}`)
    // `fetch` follows the redirect back to the listener, as a browser would; the result is that of
    // the whole sign-in, not of the page.
    return { ended, page, comeBack, agree: () => fetch(page).then(() => ended) }
  }
  // Looks the tool up anew each time, so a changed or renewed token is used; the answer is the
  // header that the server got.
  const whoAmI = async () => textOf(await (await fixture.tool('whoami')).call())
  return { ...fixture, server, id, begin, whoAmI }
}

test('sites', () => {
  // Case and the dot at the end don't count: both come to a.example.
  expect(isSameSite('https://mcp.a.example', 'https://EU.A.example./x')).toBe(true)
  // `co` under a two-letter country makes three labels count, so a.co.uk stands against b.co.uk.
  expect(isSameSite('https://a.co.uk', 'https://b.co.uk')).toBe(false)
  // IP addresses are compared whole; by their last two labels both would be 0.1.
  expect(isSameSite('https://10.0.0.1', 'https://192.168.0.1')).toBe(false)
  // Host and port come from the resource, path and query from the address, so 8443 gives way to
  // the default port.
  expect(regionalUrl('https://mcp.a.example:8443/mcp?x', 'https://eu.a.example/other')).toBe(
    'https://eu.a.example/mcp?x',
  )
  expect(regionalUrl('https://a.co.uk/mcp', 'https://b.co.uk/mcp')).toBe('https://a.co.uk/mcp')
  expect(savedSignInKey('A', 'https://a.example/?x')).toBe(savedSignInKey('A', 'https://A.example?x'))
})

test("a sign-in with the protocol library's own server is made, used, renewed and forgotten", async () => {
  const server = await serverWithRegistration({ hello: () => 'Hello' })
  // An entry under the old key, which the sign-in has to clear on its way; `written()` shows below
  // that it did.
  const legacy = { connectorOAuthStore: { [savedSignInKey('Notes', server.url)]: 'raw:old' } }
  const { connectors, add, stored, tool, clock, path, written } = connectorsFixture(
    { clientId: CLIENT_ID, openExternal: async address => void (await fetch(address)) },
    legacy,
  )
  const id = add({ url: server.url })
  await expect(connectors.testConnector(id)).rejects.toThrow('It needs you to sign in first. Use Sign in.')
  // Thrown once the browser part is over but before anything is stored, so the connector must
  // still have no sign-in.
  const notNow = () => {
    throw new Error('Not now.')
  }
  await expect(connectors.signInConnector(id, notNow)).rejects.toThrow('Not now.')
  expect(stored(id).oauth).toBeUndefined()
  await connectors.signInConnector(id)
  const first = stored(id).oauth!
  // The module's answer doesn't bring these two; they come from the discovery that follows it.
  expect(first).toMatchObject({ resource: server.url, tokenEndpoint: new URL('/token', server.url).href })
  expect(readFileSync(path, 'utf8')).not.toContain(first.accessToken)
  expect(written().connectorOAuthStore ?? {}).toEqual({})
  const hello = await tool('hello')

  // The server forgets the token while the clock still calls it fresh, so no renewal is tried and
  // the refusal reaches the person.
  server.accessTokens.clear()
  expect(textOf(await hello.call())).toMatch(
    /nothing was done\. It doesn't accept your sign-in any more\. Use Sign out/,
  )
  clock.advance(3_480_000)
  // Both calls find the token due at the same moment and share one renewal, as renewals are kept
  // by connector and refresh token.
  expect((await Promise.all([hello.call(), hello.call()])).map(textOf)).toEqual(['Hello', 'Hello'])
  expect(stored(id).oauth!.refreshToken).not.toBe(first.refreshToken)
  connectors.signOutConnector(id)
  await expect(connectors.testConnector(id)).rejects.toThrow('It needs you to sign in first.')
})

test('a sign-in by client-ID document waits for its own answer', async () => {
  const { begin, server, stored, id, clock, whoAmI } = await withClientId()
  const { page, comeBack, agree } = await begin()
  // `prompt` isn't among the parameters that the sign-in sets: it belongs to the endpoint's own
  // query, which has to survive.
  expect(Object.fromEntries(page.searchParams)).toMatchObject({
    prompt: 'consent',
    client_id: CLIENT_ID,
    scope: 'read write',
    resource: server.url,
  })
  // Neither a wrong state nor another path ends the wait, so the real answer still gets through
  // afterwards.
  expect((await comeBack({ state: 'forged', code: 'x' })).status).toBe(400)
  expect((await fetch(new URL('/favicon.ico', page.searchParams.get('redirect_uri')!))).status).toBe(404)
  expect(await agree()).toBeUndefined()
  expect(stored(id).oauth).toEqual({
    accessToken: 'access-1',
    refreshToken: 'refresh-1',
    expiresAt: clock.now() + 3_600_000,
    clientId: CLIENT_ID,
    issuer: `${server.origin}/tenant`,
    tokenEndpoint: `${server.origin}/token`,
    resource: server.url,
  })
  expect(await whoAmI()).toBe('Bearer access-1')
})

test('a sign-in that fails says why, and the next one has the port', async () => {
  const { begin, server, clock, stored, id, connectors } = await withClientId()
  // All four use the same port, so each also shows that the one before has let go of it.
  for (const [answer, failure] of [
    [{ error: 'access_denied' }, 'Sign-in was cancelled.'],
    [{ error: 'odd', error_description: '<b>secret=abc' }, 'Sign-in failed: <b>secret=[redacted]'],
    [{ code: 'x', iss: 'https://evil.example' }, 'The sign-in came back from an unexpected server.'],
    [{}, "The sign-in didn't include a code."],
  ] as const) {
    const { comeBack, ended } = await begin()
    // The page shows the reason with its markup escaped, while the error keeps the plain text; the
    // secret is redacted in both.
    expect(await (await comeBack(answer)).text()).toContain(failure.replace('<b>', '&#60;b&#62;'))
    expect(await ended).toBe(failure)
  }
  // The second `begin` gives up the first sign-in, and its page opens only once the first has
  // closed its listener.
  const [replaced, slow] = [await begin(), await begin()]
  expect(await replaced.ended).toBe('Sign-in was replaced by a new one.')
  // 300,000 ms is the whole five-minute limit.
  clock.advance(300_000)
  expect(await slow.ended).toBe('Sign-in timed out. Try again.')

  // A 307 asks for the same form, code and verifier included, at another address. The sign-ins
  // above never got as far as a token request, so this one is the first and only.
  server.answerToken = () => ({ status: 307, location: `${server.origin}/token-elsewhere` })
  expect(await (await begin()).agree()).toMatch(/^Sign-in failed: /)
  expect(server.tokenRequests).toHaveLength(1)
  expect(stored(id).oauth).toBeUndefined()
  const waiting = await begin()
  await connectors.closeConnectorsForQuit()
  expect(await waiting.ended).toBe('Tallowmere is closing.')

  // `begin` would wait in vain here: with the port taken, no page is ever opened.
  const busy = await withClientId({ redirectPort: (await serveOnLoopback(() => {})).port })
  await expect(busy.connectors.signInConnector(busy.id)).rejects.toThrow('Another sign-in is already waiting.')
})

test.each(['signed out', 'moved', 'removed'])(
  'a sign-in is not kept for a connector that was %s meanwhile',
  async what => {
    const { begin, connectors, add, id, settings } = await withClientId()
    const { agree } = await begin()
    // Each change fails `watch` differently: a sign-out raises the count, even with nothing stored
    // yet, a move changes the address, and a removal leaves nothing to find.
    if (what === 'signed out') connectors.signOutConnector(id)
    else if (what === 'moved') add({ id, url: 'https://elsewhere.example' })
    else connectors.removeConnector(id)
    expect(await agree()).toBe(
      "This connector changed while you were signing in, so the sign-in wasn't kept. Try again.",
    )
    expect(settings.loadConnector(id)?.oauth).toBeUndefined()
  },
)

test.each(['signed in', 'signed in as somebody else', 'another key'])(
  'whoever comes after a change (%s) is connected with it, though an earlier connect still waits',
  async change => {
    const late = Promise.withResolvers<void>()
    let asked = 0
    const { url } = await serveOnLoopback(async (request, response) => {
      const { authorization } = request.headers
      // Only the first request without ben's token is held; later ones, discovery's among them, go
      // straight on.
      if (authorization !== 'Bearer ben' && ++asked === 1) await late.promise
      if (authorization) return answerAsToolServer({ send: () => `Sent by ${authorization}` }, request, response)
      response.writeHead(401).end()
    })
    // The server has no documents to discover, so the sign-in takes the module's way and gets this
    // answer without a browser.
    const authorize = async () => ({ access_token: 'ben', client_id: 'c' })
    const { connectors, add, tool } = connectorsFixture({ authorize })
    const before = change === 'signed in' ? {} : { headersText: 'Authorization: Bearer anna' }
    const id = add({ url, ...before })
    const early = connectors.testConnector(id).catch(error => error.message)
    // The change must come while the first connect is under way, so wait until its request is
    // held.
    await eventually(() => expect(asked).toBe(1))
    if (change === 'another key') add({ id, url, headersText: 'Authorization: Bearer ben' })
    else await connectors.signInConnector(id)
    // The release is only scheduled, so the call below starts while the first request is still
    // held.
    setTimeout(late.resolve, 200)
    expect(textOf(await (await tool('send')).call())).toBe('Sent by Bearer ben')
    expect(await early).toBe('This connector has changed since. Try again.')
  },
)

test('the module decides where discovery gives no safe answer, or the build has no client id', async () => {
  const authorize = () => Promise.reject(new Error('The module, with Bearer abc'))
  const cases = [
    await withClientId({ authorize }),
    await withClientId({ authorize }),
    await withClientId({ authorize, clientId: '' }),
  ]
  // Discovery reads these at sign-in, so they can still be changed here: a resource on another
  // site, then a plain http endpoint off this machine. Both make it give null; the third case
  // skips it, having no client id.
  cases[0]!.server.about.resource = 'https://evil.example/mcp'
  cases[1]!.server.metadata.token_endpoint = 'http://plain.example/token'
  for (const { connectors, id } of cases) {
    await expect(connectors.signInConnector(id)).rejects.toThrow('The module, with Bearer [redacted]')
  }
})

test('the module is followed to another host of the same site only, and opens only web pages', async () => {
  // Another IP address is another site, so the first sign-in must fail without a second try.
  let named = 'https://127.0.0.2:9/mcp'
  const { connectors, add, stored } = connectorsFixture({
    async authorize({ serverUrl, openBrowser }) {
      // Worded like the module's own error, because the address to move to is read out of this
      // message.
      if (serverUrl !== named) throw new Error(`Protected resource ${named} does not match expected ${serverUrl}`)
      await expect(openBrowser('file:///bin/sh')).rejects.toThrow("The sign-in page isn't a web address")
      return { access_token: 'a', client_id: 'c' }
    },
  })
  const id = add({ url: 'https://127.0.0.1:9/mcp' })
  await expect(connectors.signInConnector(id)).rejects.toThrow('does not match')
  named = 'https://127.0.0.1:9/eu/mcp'
  await connectors.signInConnector(id)
  expect(stored(id)).toMatchObject({ url: named, oauth: { accessToken: 'a', clientId: 'c' } })
})

test('a token is renewed two minutes before its end; a refusal keeps it, and a sign-out wins', async () => {
  const { begin, server, clock, whoAmI, connectors, id, stored } = await withClientId()
  const logged = warnings()
  await (await begin()).agree()
  // Leaves 121,000 ms of the hour, just over the margin of 120,000; the next second reaches it,
  // and the token is renewed.
  clock.advance(3_479_000)
  expect(await whoAmI()).toBe('Bearer access-1')
  clock.advance(1000)
  expect(await whoAmI()).toBe('Bearer access-2')
  // Request 0 was the exchange of the code.
  expect(server.tokenRequests[1]).toEqual({
    grant_type: 'refresh_token',
    refresh_token: 'refresh-1',
    client_id: CLIENT_ID,
    resource: server.url,
  })

  clock.advance(3_600_000)
  // The answer repeats the refresh token, so the warning may give the status but not the text.
  server.answerToken = () => ({ status: 400, body: { error: 'refresh-2 is spent' } })
  await connectors.testConnector(id)
  expect(logged()).toContain('[connectors] Notes: renewing its sign-in was refused (400); using the current one')
  expect(logged().join()).not.toContain('refresh-2')
  // Signs out while the renewal is waiting for its answer, so the token that arrives must not be
  // stored.
  server.answerToken = () => {
    connectors.signOutConnector(id)
    return { body: { access_token: 'late' } }
  }
  await expect(connectors.testConnector(id)).rejects.toThrow('This connector has changed since.')
  expect(stored(id).oauth).toBeUndefined()
})

test('a sign-in that knows no server of its own is renewed on its own site only', async () => {
  const { server, change, id, whoAmI, stored } = await withClientId()
  const logged = warnings()
  // With no `tokenEndpoint` the renewal has to discover one, and `expiresAt: 0` makes it due at
  // once.
  change(id, { oauth: { accessToken: 'old', refreshToken: 'r', clientId: 'c', expiresAt: 0 } })
  const own = server.metadata.token_endpoint
  server.metadata.token_endpoint = own.replace('127.0.0.1', 'localhost')
  expect(await whoAmI()).toBe('Bearer old')
  expect(logged()[0]).toContain('its sign-in server is on another site')
  server.metadata.token_endpoint = own
  expect(await whoAmI()).toBe('Bearer access-1')
  // The discovered server is now kept with the sign-in, so the next renewal needs no discovery.
  expect(stored(id).oauth).toMatchObject({ tokenEndpoint: own })
})
