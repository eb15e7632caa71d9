// A computer as the service sees one: it registers, and answers every message with "Done: " and its text.
import { once } from 'node:events'
import { WebSocket } from 'ws'
import type { Cloud } from './index.ts'
import type { callerOf } from './test-caller.ts'

// biome-ignore lint/suspicious/noExplicitAny: frames are what the other side sends.
type Frame = any

export async function connectComputer(cloud: Cloud, call: ReturnType<typeof callerOf>, deviceId: string) {
  const socket = new WebSocket(`${cloud.apiUrl.replace('http', 'ws')}/v1/environments/listen`, {
    headers: { authorization: `Bearer ${cloud.createApiKey()}` },
  })
  await once(socket, 'open')
  const seen: Frame[] = []
  // JSON within JSON: the inner frame travels as a string in its envelope, so the listener below
  // also has to parse twice.
  const send = (session: string, frame: object) =>
    socket.send(JSON.stringify({ type: 'session_frame', session, frame: JSON.stringify(frame) }))
  const { promise: registered, resolve } = Promise.withResolvers<string>()
  // Plays a whole turn. The person's message and the reply are stored through the API first, and
  // only then is the turn reported as finished, so whoever waits for that frame finds both
  // messages there. Only the first part of the content is read.
  const answer = async (session: string, { runtime, payload }: Frame) => {
    const [{ text }] = payload.content
    const message = (role: string, content: string) => ({
      id: `message-${role}-${payload.otid}`,
      role,
      content,
      timestamp: 1,
    })
    // The spread's empty string is replaced by a list of parts; "Hi" is answered with "Done: Hi".
    const reply = { ...message('assistant', ''), content: [{ type: 'text', text: `Done: ${text}` }] }
    const messages = [{ ...message('user', text), otid: payload.otid }, reply]
    await call(`POST /v1/conversations/${runtime.conversation_id}/messages`, { agent_id: runtime.agent_id, messages })
    send(session, { type: 'turn_finished', runtime, stop_reason: 'end_turn', otids: [payload.otid] })
  }
  socket.on('message', data => {
    const { type, session, frame, connection_id } = JSON.parse(String(data))
    if (type === 'registered') resolve(connection_id)
    if (type !== 'session_frame') return
    const said: Frame = JSON.parse(frame)
    seen.push(said)
    // Not awaited, so further frames are heard while the messages are still being stored.
    if (said.type === 'input') void answer(session, said)
    else send(session, { type: `${said.type}_response`, request_id: said.request_id, success: true })
    // After its response, a started runtime also reports a helper, then sends one delta in that
    // helper's name and one without any.
    if (said.type === 'runtime_start') {
      const state = { type: 'update_subagent_state', subagents: [{ subagent_id: 'helper-1' }] }
      send(session, state)
      send(session, { type: 'stream_delta', subagent_id: 'helper-1', delta: { message_type: 'ping' } })
      send(session, { type: 'stream_delta', delta: { message_type: 'ping' } })
    }
  })
  const registration = { device_id: deviceId, name: `The ${deviceId}`, working_directory: '/home', version: '0.34.36' }
  // Sent only once the listener is in place, so that the `registered` answer can't be missed.
  socket.send(JSON.stringify({ type: 'register', ...registration }))
  // Returns only after the service has confirmed the registration. `seen` is the live list: frames
  // that arrive later show up in it.
  return { connectionId: await registered, seen, end: () => socket.close() }
}
