// Calls the service as tests do: JSON both ways, the status beside the body.
import { type Cloud, type CloudOptions, startCloud } from './index.ts'

// biome-ignore lint/suspicious/noExplicitAny: a test says by its expectations what it gets.
export type Answer = { status: number; headers: Headers; body: any }

export function callerOf(cloud: Cloud, token = cloud.createApiKey()) {
  return async (route: string, body?: unknown): Promise<Answer> => {
    const [method = '', path = ''] = route.split(' ')
    const reply = await fetch(`${cloud.apiUrl}${path}`, {
      method,
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      ...(body !== undefined && { body: JSON.stringify(body) }),
    })
    return { status: reply.status, headers: reply.headers, body: await reply.json() }
  }
}

/** A service with an account that has one agent. */
export async function startWithAgent(options?: CloudOptions) {
  const cloud = await startCloud(options)
  const token = cloud.createApiKey()
  const call = callerOf(cloud, token)
  const agent: string = (await call('POST /v1/agents', { name: 'Fern', systemPrompt: 'Be kind.', tags: ['a'] })).body.id
  return { cloud, token, call, agent }
}
