// The same test on each backend: this computer, a server of the person's own, and Ruror Oviva.
import { onTestFinished } from 'vitest'
import type { SessionOptions, StreamMessage } from '#letta-client'
import { mainChatAgent } from '../../bridge/chat/main-chat.ts'
import type { Backend } from '../../bridge/records/settings.ts'
import { startCloud } from '../../platform/cloud/index.ts'
import { TestServer } from '../../platform/letta-runtime/server.fixture.ts'
import { liveFixture } from '../live/live.fixture.ts'

type Options = NonNullable<Parameters<typeof liveFixture>[0]>

export async function backendFixture(backend: Backend = 'local', options: Options = {}) {
  const fixture = await liveFixture({
    ...options,
    stored: { backend, ...(await addressOf(backend)), ...options.stored },
  })
  const { live } = fixture
  return {
    ...fixture,
    /** Has the companion answer, which may use every tool, and gives what it streamed. */
    async say(chatId: string, text: string, otid = 'sent', options: SessionOptions = {}): Promise<StreamMessage[]> {
      const client = await live.connection.ensureClient()
      const session = client.resumeSession(mainChatAgent(chatId) ?? chatId, {
        canUseTool: async () => ({ behavior: 'allow' }),
        ...options,
      })
      await session.send(text, { otid })
      const streamed = await Array.fromAsync(session.stream())
      await session.close()
      return streamed
    },
    async newChat(agentId: string, summary?: string): Promise<string> {
      const client = await live.connection.ensureClient()
      return (await client.conversations.create(agentId, { summary })).id
    },
  }
}

/** Stored secrets of an older version are read as they stand. */
async function addressOf(backend: Backend): Promise<object> {
  if (backend === 'local') return {}
  if (backend === 'remote') {
    const { url, token } = await TestServer.start()
    return { serverUrl: url, serverToken: `raw:${token}` }
  }
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  return { apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
}
