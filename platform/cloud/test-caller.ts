// Calls the service as tests do: JSON both ways, the status beside the body.
import type { Cloud } from './index.ts'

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
