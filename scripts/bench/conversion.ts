// Converting a long chat of Ruror Oviva, beside the reading and writing that it can't do without.
import { convertCloudSteps } from '../../main/recovery/conversion/convert.ts'
import type { Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * The chat is made once as lines of JSON, and every round runs the bare work and the conversion
 * over the same lines. Both results are medians of five rounds. The conversion gets its messages
 * from an iterator that parses as it goes and writes to a sink that does nothing, so no disk is
 * involved.
 */
const LONG = 50_000
const IN_MIND = 200
const ROUNDS = 5

/** The person asks, the companion thinks, uses a tool and answers. */
function messageAt(index: number) {
  const text = `Message ${index}: a few words about the weather, the garden and what to do next.`
  // Five messages in a row share a call id, which ties a tool's return to its call: messages 7 and
  // 8 are the call and the return of call-1.
  const tool_call_id = `call-${Math.floor(index / 5)}`
  const fields = [
    { message_type: 'user_message', content: text },
    { message_type: 'reasoning_message', reasoning: text },
    { message_type: 'tool_call_message', tool_call: { name: 'Weather', tool_call_id, arguments: '{"city":"Oslo"}' } },
    { message_type: 'tool_return_message', tool_call_id, status: 'success', tool_return: text },
    { message_type: 'assistant_message', content: text },
  ]
  // The dates lie one second apart, so they ascend with the index.
  return { id: `message-${index}`, date: new Date(index * 1000).toISOString(), ...fields[index % 5] }
}

export const measure: Measure = async () => {
  const lines = Array.from({ length: LONG }, (_, index) => JSON.stringify(messageAt(index)))
  const times = { conversion: [] as number[], bare: [] as number[] }
  for (let round = 0; round < ROUNDS; round++) {
    times.bare.push(bare(lines))
    times.conversion.push(await convert(lines))
  }
  return [
    {
      what: `converting a chat of ${LONG.toLocaleString('en')} messages into a sink that discards`,
      ms: median(times.conversion),
      reference: { what: 'parsing them twice and writing them once', ms: median(times.bare) },
      goal: { timesReference: 3 },
    },
  ]
}

/**
 * The first pass throws its results away. The second parses again, writes each line and encodes
 * the whole as bytes, as a file would need it.
 */
function bare(lines: string[]): number {
  const began = performance.now()
  for (const line of lines) JSON.parse(line)
  Buffer.from(lines.map(line => JSON.stringify(JSON.parse(line))).join('\n'))
  return performance.now() - began
}

async function convert(lines: string[]): Promise<number> {
  // These are message-49800 to message-49999. As 49,800 is a multiple of five, they begin with a
  // question, and no tool call is cut from its return. Finding them isn't timed.
  const in_context_message_ids = lines.slice(-IN_MIND).map(line => JSON.parse(line).id)
  const messages = {
    // Each pass over the messages starts from the first line and parses anew, so a converter that
    // reads them twice pays for it twice.
    async *[Symbol.asyncIterator]() {
      for (const line of lines) yield JSON.parse(line)
    },
  }
  const began = performance.now()
  const { loss } = await convertCloudSteps(
    {
      agent: { id: 'agent-1', name: 'Wren', model: 'built-in/companion', system: '' },
      localAgentId: 'agent-local-bench',
      sessionCwd: '/',
      conversations: [{ id: 'main:agent-1', main: true, context: { in_context_message_ids }, messages }],
    },
    { file() {}, message() {} },
  )
  // Messages left out would make the conversion look faster than it is.
  if (loss.unconvertedTotal > 0) throw new Error('Messages were lost.')
  return performance.now() - began
}
