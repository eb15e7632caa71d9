/*
 * Runs a whole cloud against a small model server on loopback, and follows one provider from a
 * refused key through listing, a changed key and a streamed chat to its removal. Each test gets a
 * new cloud, with `call` bound to it.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { serveOnLoopback } from '../../loopback.fixture.ts'
import { callerOf } from '../fixture/caller.ts'
import { type Cloud, startCloud } from '../index.ts'

let cloud: Cloud
let base_url: string
let call: ReturnType<typeof callerOf>
/** A model server that takes one key, and streams the name of the model that was asked. */
beforeEach(async () => {
  const provider = await serveOnLoopback(async (request, response) => {
    // Checked before the path, so a wrong key is refused for the listing and for chats alike.
    const good = request.headers.authorization === 'Bearer good'
    if (!good) response.writeHead(401).end('{}')
    else if (request.url === '/v1/models') response.end(JSON.stringify({ data: [{ id: 'big' }, { id: 'org/small' }] }))
    else {
      const pieces: Buffer[] = []
      for await (const piece of request) pieces.push(piece as Buffer)
      response.writeHead(200, { 'content-type': 'text/event-stream' })
      // Echoing the model shows which name arrived, and so that the provider's prefix was cut off.
      response.write(`data: ${JSON.parse(Buffer.concat(pieces).toString()).model}\n\n`)
      response.end('data: [DONE]\n\n')
    }
  })
  base_url = `${provider.url}/v1`
  cloud = await startCloud()
  call = callerOf(cloud)
})
afterEach(() => cloud.close())

test('a provider is connected with a key that works, and brings its models', async () => {
  const endpoint = { provider_type: 'openai', base_url }
  const refused = { status: 400, body: { detail: 'Invalid API key' } }
  expect(await call('POST /v1/providers/check', { ...endpoint, api_key: 'bad' })).toMatchObject(refused)
  expect(await call('POST /v1/providers', { name: 'lc-openai', ...endpoint, api_key: 'bad' })).toMatchObject(refused)
  expect((await call('POST /v1/providers', { name: 'lc-openai', ...endpoint, api_key: 'good' })).status).toBe(200)
  const [listed] = (await call('GET /v1/providers')).body
  // `toEqual` allows no further field with a value, so this also proves that the key is not
  // listed.
  expect(listed).toEqual({ id: expect.any(String), name: 'lc-openai', ...endpoint })
  // The second model has a slash in its own id: only the part up to the first slash belongs to the
  // provider here.
  expect((await call('GET /v1/models/')).body[1]).toEqual({
    handle: 'lc-openai/org/small',
    provider_name: 'lc-openai',
    provider_type: 'openai',
    provider_category: 'byok',
  })
  // The refused key must not replace the stored one. The chat below proves it, since it succeeds
  // only with "good".
  expect(await call(`PATCH /v1/providers/${listed.id}`, { api_key: 'bad' })).toMatchObject(refused)

  const answer = await fetch(`${cloud.apiUrl}/v1/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${cloud.createApiKey()}` },
    body: JSON.stringify({ model: 'lc-openai/org/small', messages: [] }),
  })
  expect(await answer.text()).toBe('data: org/small\n\ndata: [DONE]\n\n')

  await call(`DELETE /v1/providers/${listed.id}`)
  expect((await call('GET /v1/models/')).body).toEqual([])
})
