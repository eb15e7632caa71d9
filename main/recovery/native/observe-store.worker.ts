// A long chat comes back from the runtime as one frame, which would hold up the window while it is parsed.
import { once } from 'node:events'
import { parentPort } from 'node:worker_threads'
import { type Frame, openAppServerClient } from '#letta-client'
import { refuse } from '../../backup/native/native-rules.ts'
import { type Ask, type ObservationOrder, observeStore } from './observe-store.ts'

const [{ url, authToken, timeoutMs, subject }] = (await once(parentPort!, 'message')) as [ObservationOrder]
const client = await openAppServerClient({ url, authToken })
let asked = 0

const ask: Ask = async (type, body) => {
  const request_id = `native-verify-${++asked}`
  const isReply = (frame: Frame) => frame.type === `${type}_response` && frame.request_id === request_id
  const reply = await client.request({ type, request_id, ...body }, isReply, { timeoutMs })
  return reply.success === true ? reply : refuse(`native ${type} failed: ${String(reply.error)}`)
}

parentPort!.postMessage(await observeStore(ask, subject).finally(() => client.close().catch(() => {})))
