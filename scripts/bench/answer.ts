// How soon the window shows an answer, beside the same runtime asked without the application, and how often it is told
// while a long one streams.
import { type AgentClient, createAgentClient, createTranscript } from '#letta-client'
import { Application } from '../../e2e/fixture/application.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'
import { startRuntime } from './runtime.ts'

const ROUNDS = 15
/**
 * Added to the runtime's own median to make the goal: with 20 ms there, the window may take 80 ms.
 */
const ADDED_MS = 60
const PIECES = 1000

/**
 * Lets the application and a bare client ask the same runtime, so that the difference between them
 * is what the application adds.
 */
export const measure: Measure = async () => {
  const runtime = await startRuntime()
  const { url, authToken } = runtime
  const env = { LETTA_BACKEND: 'remote', LETTA_SERVER_URL: url, LETTA_SERVER_TOKEN: authToken }
  const application = new Application({ env })
  const client = createAgentClient({ backend: 'remote', url, authToken })
  try {
    await application.start()
    const agentId = await client.createAgent({ name: 'Bench', model: 'built-in/companion' })
    const times = { ours: [] as number[], bare: [] as number[] }
    // The two take turns as whole blocks, each in its own chat, and every question waits for the
    // reply before it to end.
    for (const who of ['ours', 'bare'] as const) {
      const { id } = await client.conversations.create(agentId, { summary: 'Bench' })
      const ask =
        who === 'ours' ? () => askInWindow(application, agentId, id, '!say Hello.') : () => askRuntime(client, id)
      // The first message of a chat opens it.
      await ask()
      for (let round = 0; round < ROUNDS; round++) times[who].push((await ask()).ms)
    }
    // A new chat keeps the long reply apart from the short ones. The figures below are scaled to 2
    // s: 100 pushes in 2,500 ms count as 80, beside 800 pieces.
    const { id } = await client.conversations.create(agentId, { summary: 'Long' })
    // Pauses of 2 ms take a little longer than that, so the reply doesn't last 2 s exactly.
    const { pushes, lastedMs } = await askInWindow(application, agentId, id, `!stream ${PIECES} 2`)
    const bare = median(times.bare)
    return [
      {
        what: 'from sending a message to its first row',
        ms: median(times.ours),
        reference: { what: 'the runtime alone', ms: bare },
        goal: { ms: bare + ADDED_MS },
      },
      {
        what: `pushes for 2 s of a reply of ${PIECES} pieces`,
        ms: (pushes * 2000) / lastedMs,
        unit: 'pushes',
        reference: { what: 'one for each piece', ms: (PIECES * 2000) / lastedMs },
        goal: { ms: 50 },
      },
    ]
  } finally {
    // Both the client and the application talk to the runtime, so it ends last.
    await client.close()
    await application.end()
    await runtime.end()
  }
}

/** Sends from the page and follows the events until the reply has ended. */
export function askInWindow({ page }: Application, agentId: string, conversationId: string, text: string) {
  // The function runs inside the page and sees nothing of this module, which is why the values are
  // handed over as an argument and come back as plain data.
  return page.evaluate(
    async ({ agentId, conversationId, text }) => {
      const began = performance.now()
      const shown = new Map<string, string>()
      // Settled by the events, as the answer to `sendMessage` doesn't mean that the reply has
      // ended.
      const end = Promise.withResolvers<void>()
      let ms = 0
      let pushes = 0
      // Listening starts before sending, so that no early event is missed. Events aren't told
      // apart by chat, so only one reply may run at a time.
      const stop = bridge.onEvent(event => {
        if (event.type === 'turn.finished') end.resolve()
        if (event.type !== 'turn.rows') return
        // Only the first push sets the time, and later ones keep it.
        ms ||= performance.now() - began
        pushes += 1
        for (const row of event.rows) {
          const content = JSON.stringify(row)
          // Compares each row with what was last sent under its key. The same content twice means
          // a needless push, and the whole measurement fails.
          if (shown.get(row.key) === content) end.reject(new Error(`An unchanged row came again: ${row.key}`))
          shown.set(row.key, content)
        }
      })
      const otid = crypto.randomUUID()
      const reply = await bridge.sendMessage({ agentId, conversationId, text, otid, cwd: '/tmp' })
      if ('kind' in reply) throw new Error(reply.error)
      await end.promise
      stop()
      // The duration counts from the first rows, not from sending: a first push at 40 ms and an
      // end at 2,540 ms give 2,500.
      return { ms, pushes, lastedMs: performance.now() - began - ms }
    },
    { agentId, conversationId, text },
  )
}

/**
 * The clock includes resuming the session, and stops at the first message that yields a row. The
 * stream is still read to its end, so that the next round doesn't meet a reply in progress.
 */
async function askRuntime(client: AgentClient, conversationId: string): Promise<{ ms: number }> {
  const began = performance.now()
  const session = client.resumeSession(conversationId, { cwd: '/tmp', permissionMode: 'standard' })
  const transcript = createTranscript()
  let ms = 0
  await session.send('!say Hello.', { otid: crypto.randomUUID() })
  for await (const message of session.stream()) {
    transcript.apply(message)
    if (transcript.rows().length > 0) ms ||= performance.now() - began
  }
  await session.close()
  return { ms }
}
