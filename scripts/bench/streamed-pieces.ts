// What a reply of 1,000 pieces costs on its way through runtime and client into rows, beside the same frames over a
// bare pair of sockets. The server runs beside this process in both cases.
import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import { WebSocket } from 'ws'
import { createAgentClient, createTranscript } from '#letta-client'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'
import { startRuntime } from './runtime.ts'

const PIECES = 1_000
const ROUNDS = 41

export const measure: Measure = async () => {
  // The order matters: the bare run sends the very frames that the first run collects, so it can't
  // begin before that one has returned.
  const { frames, ms } = await throughRuntime()
  return [
    {
      what: `${PIECES} pieces through runtime and client`,
      ms,
      reference: { what: 'over a bare pair of sockets', ms: await overBareSockets(frames) },
      goal: { timesReference: 2 },
    },
  ]
}

async function throughRuntime(): Promise<{ frames: string[]; ms: number }> {
  const runtime = await startRuntime()
  const { url, authToken } = runtime
  try {
    const frames: string[] = []
    const client = createAgentClient({ backend: 'remote', url, authToken })
    const agentId = await client.createAgent({ name: 'Bench', model: 'built-in/companion' })
    const times: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // A chat of its own for each reply: the history isn't what is measured.
      const { id } = await client.conversations.create(agentId)
      const session = client.resumeSession(id, { permissionMode: 'standard' })
      await session.send(`!stream ${PIECES} 0`, { otid: `round-${round}` })
      const transcript = createTranscript()
      let began = 0
      let ended = 0
      for await (const message of session.stream()) {
        transcript.apply(message)
        if (message.type !== 'assistant') continue
        // The clock starts once the first piece has been applied and stops after the last one has,
        // so the wait for the reply to begin is left out. Since `transcript.apply` runs before
        // `ended` is set, the making of rows counts for every piece but the first.
        began ||= performance.now()
        ended = performance.now()
        // Writing the frames down falls between `began` and `ended` and so adds to round 0, but
        // that is one of 41 times and hardly moves the median.
        if (round === 0) {
          const delta = { id: message.id, message_type: 'assistant_message', date: new Date(), content: message.text }
          const runtime = { agent_id: agentId, conversation_id: id }
          frames.push(JSON.stringify({ type: 'stream_delta', runtime, delta }))
        }
      }
      times.push(ended - began)
      await session.close()
    }
    await client.close()
    return { frames, ms: median(times) }
  } finally {
    await runtime.end()
  }
}

/**
 * A worker started with `eval: true` runs this text as a CommonJS script, hence `require`. Port 0
 * lets the system choose a free port, which the parent learns from the first message.
 */
const bareServer = `
  const { parentPort, workerData } = require('node:worker_threads')
  const { WebSocketServer } = require('ws')
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  server.on('listening', () => parentPort.postMessage(server.address().port))
  server.on('connection', socket => socket.on('message', () => {
    for (const frame of workerData) socket.send(frame)
  }))
`

async function overBareSockets(frames: string[]): Promise<number> {
  const server = new Worker(bareServer, { eval: true, workerData: frames })
  const [port] = await once(server, 'message')
  const socket = new WebSocket(`ws://127.0.0.1:${port}`)
  await once(socket, 'open')
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    let count = 0
    let began = 0
    const all = Promise.withResolvers<void>()
    // The round ends at `frames.length` messages, so the list mustn't be empty, or the promise
    // would never resolve. The listener is on before `go` is sent and comes off afterwards, or the
    // old ones would run along in all later rounds.
    const hear = () => {
      began ||= performance.now()
      if (++count === frames.length) all.resolve()
    }
    socket.on('message', hear)
    socket.send('go')
    await all.promise
    times.push(performance.now() - began)
    socket.off('message', hear)
  }
  socket.terminate()
  await server.terminate()
  return median(times)
}
