// What the way through Telegram adds to a turn: the built gateway against the played platform, beside a bare socket that
// gives the runtime the same messages and takes its answers.
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { WebSocket } from 'ws'
import { createAgentClient } from '#letta-client'
import { startGateway } from '../../platform/letta-runtime/gateway/fixture/built-gateway.ts'
import { answeredWith, startMessengers } from '../../platform/messengers/fixture/messengers.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'
import { startRuntime } from './runtime.ts'

/**
 * Two ways of bringing messages to a runtime are driven by the same code: a way gets a stage and a
 * callback for answers, and gives back how to send and how to end. The words of each message are a
 * running number and come back as its answer, so answers can be counted and told apart. Single
 * messages are timed first, then a burst over all chats. Each way has a runtime, an agent and
 * chats of its own, and the second starts when the first is over.
 */
const SINGLE = 31
const CHATS = 20
const AT_ONCE = 200
/** Lets the turn before end, so that the next doesn't wait behind it. */
const REST_MS = 100

type Stage = Awaited<ReturnType<typeof newStage>>

/** Sends `words` into the chat with that number, to be answered with the same words. */
type Way = (
  stage: Stage,
  answered: (words: string) => void,
) => Promise<{ send(chat: number, words: string): void; end(): unknown }>

const overBareSocket: Way = async ({ runtime, chats }, answered) => {
  const socket = new WebSocket(runtime.url, { headers: { Authorization: `Bearer ${runtime.authToken}` } })
  const send = (frame: object) => socket.send(JSON.stringify(frame))
  // A socket of ws throws when something is sent before it is open, and the offer below goes out
  // right away.
  await once(socket, 'open')
  socket.on('message', data => {
    const { type, request_id, input, only_look } = JSON.parse(String(data))
    if (type !== 'channel_call') return
    // Before each message it asks where that would go.
    if (!only_look) answered(input.message)
    // A mere look gets its result too, under the request_id it came with. It just doesn't count as
    // an answer.
    send({ type: 'channel_call_result', request_id, outcome: 'done', text: 'Taken.' })
  })
  send({
    type: 'channel_offer',
    bots: [{ agent_id: chats[0]!.agent_id, channel: 'telegram', account_id: 'a', name: 'a' }],
  })
  const guest = { mode: 'standard', origin: {} }
  return {
    send(chat, words) {
      // The words differ for every message of a stage, which lets them serve as its otid as well.
      const payload = { kind: 'message', content: answeredWith('telegram', words), otid: words, guest }
      send({ type: 'input', runtime: chats[chat], payload })
    },
    end: () => socket.terminate(),
  }
}

const overTelegram: Way = async ({ home, runtime, chats }, answered) => {
  const { telegram, env, close } = await startMessengers()
  const bot = telegram.newBot()
  // This is set before the gateway starts, so no answer can come before someone listens.
  bot.onSent = ({ text }) => answered(text)
  const gateway = await startGateway({ home, runtime: { url: runtime.url, token: runtime.authToken }, env })
  const named = await gateway.addBot('telegram', bot.token, chats[0]!)
  // Chat ids on the platform begin at 1 and the list at 0: the chat at index 0 is routed as 1.
  // Sending below adds the same 1, and the two must agree, or messages arrive in a chat without a
  // route.
  for (const [index, chat] of chats.entries()) {
    await gateway.ask('channel_route_update', { ...named, chat_id: `${index + 1}`, runtime: chat })
  }
  return {
    send: (chat, words) => bot.write({ id: chat + 1, name: 'Ana' }, answeredWith('telegram', words)),
    // The platform closes only after the gateway has ended, so the gateway still has it while
    // shutting down.
    end: () => gateway.end().then(close),
  }
}

export const measure: Measure = async () => {
  // The bare times come first because they are the reference for both figures. A bare turn of 40
  // ms would allow 90 ms through Telegram.
  const bare = await timesOf(overBareSocket)
  const through = await timesOf(overTelegram)
  return [
    {
      what: 'a Telegram message until its answer is there',
      ms: through.single,
      reference: { what: 'the same turn over a bare socket', ms: bare.single },
      goal: { ms: bare.single + 50 },
    },
    {
      what: `${AT_ONCE} messages in ${CHATS} chats at once, each answered once`,
      ms: through.all,
      reference: { what: 'the same turns over a bare socket', ms: bare.all },
      goal: { timesReference: 2 },
    },
  ]
}

async function newStage() {
  const home = mkdtempSync(join(tmpdir(), 'bench-'))
  const runtime = await startRuntime(home)
  const client = createAgentClient({ backend: 'remote', url: runtime.url, authToken: runtime.authToken })
  const agent_id = await client.createAgent({ name: 'Wren', model: 'built-in/companion' })
  const made = await Promise.all(Array.from({ length: CHATS }, () => client.conversations.create(agent_id, {})))
  // The client was needed only for the agent and its conversations, and is gone before a way
  // connects to the runtime.
  await client.close()
  return { home, runtime, chats: made.map(({ id }) => ({ agent_id, conversation_id: id })) }
}

async function timesOf(way: Way) {
  const stage = await newStage()
  const answers: string[] = []
  // Each timing puts its own check here. Until the first one does, an answer is merely noted.
  let look = () => {}
  const { send, end } = await way(stage, words => {
    answers.push(words)
    look()
  })
  let sent = 0
  // Answers are counted over the whole stage, not per call. After the 31 single messages `sent` is
  // 31; the burst sends 31 to 230 and is over once 231 answers are there.
  async function timeOf(count: number): Promise<number> {
    const { promise, resolve, reject } = Promise.withResolvers<void>()
    const limit = setTimeout(() => reject(new Error(`${sent - answers.length} messages were lost.`)), 120_000)
    look = () => answers.length >= sent && resolve()
    const began = performance.now()
    // A single message always goes to the first chat. The burst goes round the 20 chats and leaves
    // ten messages in each.
    for (let index = 0; index < count; index++) send(index % CHATS, `${sent++}`)
    // A timer left running would keep the process alive for up to two minutes after the last
    // answer.
    await promise.finally(() => clearTimeout(limit))
    const ms = performance.now() - began
    await new Promise(resolve => setTimeout(resolve, REST_MS))
    return ms
  }
  try {
    const singles: number[] = []
    for (let round = 0; round < SINGLE; round++) singles.push(await timeOf(1))
    const all = await timeOf(AT_ONCE)
    // Both checks are needed: the length shows an answer too many, including one that came during
    // the rest, and the set shows a repeated one that took the place of another.
    if (answers.length !== sent || new Set(answers).size !== sent) throw new Error('A message was answered twice.')
    return { single: median(singles), all }
  } finally {
    // The way lets go of the runtime before the runtime itself ends, also after a failure.
    await end()
    await stage.runtime.end()
  }
}
