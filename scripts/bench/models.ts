// What speaking to providers costs: at the runtime's start, on the way of an answer, and in what their caches can reuse.
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { inflateRawSync } from 'node:zlib'
import { WebSocket } from 'ws'
import { createAgentClient, createTranscript } from '#letta-client'
import { chatStream, says } from '../../platform/letta-runtime/models/fixture/wire-formats.ts'
import { listenOnLoopback } from '../../platform/loopback.fixture.ts'
import type { Figure, Measure } from '../bench.ts'
import { median } from './opening.ts'
import { program, startRuntime } from './runtime.ts'

/**
 * Runs three measurements one after another: starting the runtime, streaming an answer through it,
 * and how much of each request is new. The last two set up a small model server of their own,
 * connect a fresh runtime to it through companionOf, and then chat as a client would. Each keeps
 * its samples in arrays and gives the median, or a share in percent, beside a reference taken
 * under the same conditions. Streaming and repeating also check that everything arrived, since
 * lost work would look like speed.
 */
const STARTS = 15
const PIECES = 1_000
const ROUNDS = 41
const TURNS = 10
const LIST = JSON.stringify({ data: [{ id: 'bench', context_length: 131_072 }] })

/**
 * The awaits in this list run in order, so no measurement competes with another for the processor.
 */
export const measure: Measure = async () => [await start(), await pieces(), await repeated()]

/** Both start in a new home, so with nothing compiled yet. */
async function start(): Promise<Figure> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-'))
  const bare = join(folder, 'letta.mjs')
  writeFileSync(bare, withoutLaterModules(readFileSync(program, 'utf8')))
  // Maps each script to its own samples. The inner loop below starts both scripts in every round,
  // so a slow spell of the computer falls on both medians.
  const times = new Map([program, bare].map(script => [script, [] as number[]]))
  for (let round = 0; round < STARTS; round++) {
    for (const [script, ms] of times) {
      // With undefined, startRuntime falls back to its default and makes a new temporary home for
      // every single start.
      const runtime = await startRuntime(undefined, script)
      ms.push(runtime.readyAfterMs)
      await runtime.end()
    }
  }
  rmSync(folder, { recursive: true })
  const reference = { what: 'with none of them in its script', ms: median(times.get(bare)!) }
  const ms = median(times.get(program)!)
  // The goal is a fixed allowance, not a factor: with a reference of 300 ms the full script may
  // take 350 ms.
  return { what: 'the runtime listens, with its libraries', ms, reference, goal: { ms: reference.ms + 50 } }
}

/** Each module is one line of the script; those stay that the first imports at once. */
function withoutLaterModules(script: string): string {
  const lines = script.split('\n')
  // Gives the module's name for a line such as "main.js": "…", and undefined for lines that hold
  // no module.
  const nameOf = (line: string) => /^"([^"]+\.js)": /.exec(line)?.[1]
  const needed = new Set(['main.js'])
  // A Set that grows while it is iterated also visits what was added, so this loop follows imports
  // of imports until no new name turns up. Names already in the set aren't visited again, so
  // circular imports end too.
  for (const name of needed) {
    // Splitting "main.js": "abc" at the quotes gives an empty string, main.js, a colon with a
    // space, and abc; index 3 is therefore the packed source. Base64 has no quotes that could
    // shift it.
    const packed = lines.find(line => nameOf(line) === name)!.split('"')[3]!
    const source = String(inflateRawSync(Buffer.from(packed, 'base64')))
    // Matches only static imports, where the quoted path follows the keyword directly. A dynamic
    // import("./x.js") has a parenthesis there, so its module isn't added by it.
    for (const [, imported] of source.matchAll(/(?:from|import) "\.\/([^"]+)"/g)) needed.add(imported!)
  }
  // Lines without a module name count as main.js, which is always needed, so the code around the
  // modules stays as it was.
  return lines.filter(line => needed.has(nameOf(line) ?? 'main.js')).join('\n')
}

/** A runtime that is connected to the model server, and a companion there. */
async function companionOf(baseUrl: string) {
  const runtime = await startRuntime()
  const { url, authToken } = runtime
  const socket = new WebSocket(url, { headers: { Authorization: `Bearer ${authToken}` } })
  await once(socket, 'open')
  const request = { type: 'connect_provider', request_id: '1', provider_id: 'openai-compatible', fields: { baseUrl } }
  socket.send(JSON.stringify(request))
  // The socket stays open until a first message has come back, and createAgent follows only then,
  // because the model it names belongs to this provider.
  await once(socket, 'message')
  socket.terminate()
  const client = createAgentClient({ backend: 'remote', url, authToken })
  const agentId = await client.createAgent({ name: 'Bench', model: 'openai-compatible/bench' })
  return {
    // Every call makes a new conversation of the same agent. The streaming rounds take one each,
    // so that no history grows between them; the repeating turns share a single one.
    newChat: async () =>
      client.resumeSession((await client.conversations.create(agentId)).id, { permissionMode: 'standard' }),
    async end() {
      await client.close()
      await runtime.end()
    },
  }
}

/** Writes each piece by itself, and notes when it began; its clock is that of this process. */
const streamingServer = `
  const { parentPort, workerData: { list, pieces, began } } = require('node:worker_threads')
  const server = require('node:http').createServer(async (request, response) => {
    await request.toArray()
    if (request.method === 'GET') return response.end(list)
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    began[0] = process.hrtime.bigint()
    for (const piece of pieces) await new Promise(written => response.write(piece, written))
    response.end()
  })
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port))
`

/** From the server's first piece until the reader has the last word. */
async function pieces(): Promise<Figure> {
  const words = Array.from({ length: PIECES }, (_, index) => `word${index + 1} `)
  // The lookbehind splits after each blank line without removing it, so every piece is one
  // complete event, ready to be written as it is.
  const stream = chatStream(words.map(content => ({ content }))).body.split(/(?<=\n\n)/)
  // Shared memory, because workerData is otherwise cloned and the worker's start time would never
  // be seen here. Eight bytes hold the one 64-bit nanosecond value.
  const began = new BigInt64Array(new SharedArrayBuffer(8))
  // Reads the start of the latest streamed answer, so it must be called before another request to
  // the server overwrites it.
  const since = () => Number(process.hrtime.bigint() - began[0]!) / 1e6
  const server = new Worker(streamingServer, { eval: true, workerData: { list: LIST, pieces: stream, began } })
  const address = `http://127.0.0.1:${(await once(server, 'message'))[0]}/v1`
  const companion = await companionOf(address)
  const times = { runtime: [] as number[], bare: [] as number[] }
  try {
    for (let round = 0; round < ROUNDS; round++) {
      const session = await companion.newChat()
      await session.send('Count', { otid: `round-${round}` })
      const transcript = createTranscript()
      let text = ''
      let ms = 0
      for await (const message of session.stream()) {
        transcript.apply(message)
        if (message.type !== 'assistant') continue
        text += message.text
        // Overwritten with every piece of text, so the last one counts, and what the session still
        // sends after it doesn't. Applying each message to the transcript is part of the time.
        ms = since()
      }
      await session.close()
      times.runtime.push(ms)
      const bare = await readBare(address)
      times.bare.push(since())
      // Compares both readings with the words sent, so that a round which lost pieces fails
      // instead of counting as fast.
      if (text !== words.join('') || bare !== text) throw new Error('Not all pieces came.')
    }
  } finally {
    await companion.end()
    await server.terminate()
  }
  return {
    what: `${PIECES} pieces from a model server to the client`,
    ms: median(times.runtime),
    reference: { what: 'reading that stream bare', ms: median(times.bare) },
    goal: { timesReference: 3 },
  }
}

async function readBare(address: string): Promise<string> {
  const { body } = await fetch(`${address}/chat/completions`, { method: 'POST', body: '{}' })
  const decoder = new TextDecoder()
  let text = ''
  let rest = ''
  for await (const bytes of body!) {
    // A chunk may end inside an event or even inside a character. The decoder holds back the bytes
    // of an unfinished character, and rest carries the unfinished event over to the next chunk.
    const events = (rest + decoder.decode(bytes, { stream: true })).split('\n\n')
    // The last part is what follows the last blank line: an empty string if the chunk ended
    // exactly there, otherwise the beginning of the next event.
    rest = events.pop()!
    for (const event of events) {
      if (event !== 'data: [DONE]') text += JSON.parse(event.slice('data: '.length)).choices[0].delta.content ?? ''
    }
  }
  return text
}

/** Told as what does not repeat, so that less is better, as with every figure. */
async function repeated(): Promise<Figure> {
  const bodies: string[] = []
  const server = await listenOnLoopback(async (request, response) => {
    if (request.method === 'GET') return void response.end(LIST)
    bodies.push(String(Buffer.concat(await request.toArray())))
    // The body has been added already, so the first answer is number 1, and no two answers are
    // alike.
    const { headers, body } = says(`This is my answer number ${bodies.length}.`)
    response.writeHead(200, headers).end(body)
  })
  const companion = await companionOf(server.url)
  try {
    const session = await companion.newChat()
    for (let turn = 1; turn <= TURNS; turn++) {
      await session.send(`This is my question number ${turn}.`, { otid: `turn-${turn}` })
      // Reads the turn to its end before the next question is sent, so that the next request can
      // hold the finished answer.
      await Array.fromAsync(session.stream())
    }
  } finally {
    await companion.end()
    server.close()
  }
  // The comparison below takes neighbouring requests for neighbouring turns, which holds only with
  // exactly one request per turn.
  if (bodies.length !== TURNS) throw new Error(`${TURNS} turns made ${bodies.length} requests.`)
  const bytes = { all: 0, new: 0, ofNewMessages: 0 }
  // The first request has none before it. Because slice drops it, index 0 belongs to the second
  // body, and bodies[index] is the one just before.
  for (const [index, body] of bodies.slice(1).entries()) {
    let same = 0
    // Counts the common beginning, as a cache of prefixes can use nothing after the first
    // difference. For abcX followed by abcYZ, same is 3 and 2 characters are new. Past the end of
    // the earlier body the comparison meets undefined and stops.
    while (same < body.length && body[same] === bodies[index]![same]) same++
    bytes.all += body.length
    bytes.new += body.length - same
    // With the brackets that close the request behind them.
    bytes.ofNewMessages += `${JSON.stringify(JSON.parse(body).messages.slice(-2))}}`.length
  }
  return {
    what: `of ${TURNS} turns' requests, the share that doesn't repeat the one before`,
    ms: (100 * bytes.new) / bytes.all,
    unit: '%',
    reference: { what: 'the new messages', ms: (100 * bytes.ofNewMessages) / bytes.all },
    goal: { timesReference: 1 },
  }
}
