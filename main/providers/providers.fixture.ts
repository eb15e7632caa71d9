// This room with a real runtime behind it, and a model server to connect.
import { join } from 'node:path'
import { serveOnLoopback } from '../../platform/loopback.fixture.ts'
import { liveFixture } from '../live/live.fixture.ts'
import { createProviders } from './create-providers.ts'

export async function providersFixture(options: Parameters<typeof liveFixture>[0] = {}) {
  const fixture = await liveFixture({ ...options, stored: { backend: 'local', ...options.stored } })
  const { live, program, settings } = fixture
  await live.connection.ensureClient()
  const cloudAccess = async () => {
    const { apiBaseUrl, apiKey } = settings.getConnectionConfig()
    return { baseUrl: apiBaseUrl, token: apiKey }
  }
  return {
    ...fixture,
    cloudAccess,
    ...createProviders({ live, program, cloudAccess }, join(fixture.folder, 'readings.json')),
  }
}

type Mood = 'well' | 'silent' | 'gibberish' | 'broken' | 'web page'

/** A server with the OpenAI interface and one model, which says hello. With a `key` it answers nobody else. */
export async function modelServer({ key }: { key?: string } = {}) {
  let mood: Mood = 'well'
  const asked: string[] = []
  const { url, close } = await serveOnLoopback((request, response) => {
    asked.push(`${request.method} ${request.url}`)
    if (mood === 'silent') return
    if (mood === 'gibberish') return void request.socket.end('What?\r\n\r\n')
    if (mood === 'broken') return void response.writeHead(500).end('<html>Oops')
    if (mood === 'web page') return void response.writeHead(200, { 'Content-Type': 'text/html' }).end('<html>Hi')
    if (key && request.headers.authorization !== `Bearer ${key}`) return void response.writeHead(401).end('{}')
    if (request.url === '/v1/models') return void response.end('{"data":[{"id":"small","context_length":9000}]}')
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.end('data: {"choices":[{"delta":{"content":"Hello!"},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n')
  })
  return {
    baseUrl: `${url}/v1`,
    asked,
    close,
    is(next: Mood): void {
      mood = next
    },
  }
}
