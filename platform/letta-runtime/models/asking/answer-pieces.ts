// The library's answer as the events of a turn.
import { setImmediate as nextRound } from 'node:timers/promises'
import type { AssistantMessageEvent, AssistantMessage as LibraryAnswer } from '@earendil-works/pi-ai'
import type { AssistantMessage, StoredMessage } from '../../store/store.ts'
import { type ModelEvent, UNREADABLE } from '../model.ts'
import { plainCallId } from './sent-messages.ts'

export type Piece = Extract<ModelEvent, { type: 'text' | 'thinking' }> & { at: number }

/** The pieces as they come; those that came in one breath go on as one. */
export async function* piecesOf(events: AsyncIterable<AssistantMessageEvent>): AsyncGenerator<Piece> {
  const waiting: Piece[] = []
  let wake = () => {}
  let hasEnded = false
  const reading = (async () => {
    for await (const event of events) {
      if ((event.type !== 'text_delta' && event.type !== 'thinking_delta') || event.delta === '') continue
      const last = waiting.at(-1)
      const type = event.type === 'text_delta' ? 'text' : 'thinking'
      if (last?.at === event.contentIndex) last.text += event.delta
      else waiting.push({ type, text: event.delta, at: event.contentIndex })
      wake()
    }
    hasEnded = true
    wake()
  })()
  // Whoever stops reading has no use for a failure.
  reading.catch(() => {})
  while (!hasEnded || waiting.length > 0) {
    if (waiting.length === 0) {
      await new Promise<void>(woken => {
        wake = woken
      })
    }
    await nextRound()
    yield* waiting.splice(0)
  }
  await reading
}

/** Servers that begin to count anew with each answer. */
const COUNTED = /^(?:call_?|tool_?)?\d{1,3}$/
/** Also those that count the calls they are sent, as in "functions.Read:0": behind a summary they begin anew. */
const HAS_COUNT = /(?<![a-z\d])\d{1,3}(?![a-z\d])/i

/** The parts for the transcript, each in the place that it had in the stream. `earlier`: the chat so far. */
export function storedParts({ content }: LibraryAnswer, earlier: StoredMessage[]): AssistantMessage['content'] {
  const ids = new Set(earlier.flatMap(message => (message.role === 'toolResult' ? [message.toolCallId] : [])))
  const comesAgain = earlier.some(({ metadata }) => metadata?.compaction) ? HAS_COUNT : COUNTED
  return content.map(part => {
    if (part.type !== 'toolCall') return { ...part }
    const { argumentsError, ...call } = part
    // Some servers give no id, or one that comes again; but a call is told apart by it for good.
    const isNew = call.id !== '' && !ids.has(call.id) && !comesAgain.test(call.id)
    const id = isNew ? call.id : plainCallId(crypto.randomUUID())
    ids.add(id)
    const isNone = argumentsError?.endsWith('Received arguments:\nnull')
    const input = argumentsError && !isNone ? { [UNREADABLE]: argumentsError } : call.arguments
    // A mark of the model's template may hang on it.
    const name = call.name.replace(/<\|.*$/s, '') || 'unnamed'
    return { ...call, id, name, arguments: input }
  })
}

/** How much of a call that was cut off says what it was about. */
const SHOWN = 1_000

/** An answer that reached its length in the middle of a call; a model that doesn't see what it tried tries it again. */
export function cutOffCalls(parts: AssistantMessage['content']): AssistantMessage['content'] {
  const last = parts.findLast(part => part.type === 'toolCall')
  return parts.map(part => {
    if (part !== last) return part
    const written = String(last.arguments[UNREADABLE] ?? JSON.stringify(last.arguments))
    const shown = written.replace(/^[\s\S]*?Received arguments:\n/, '').slice(0, SHOWN)
    return { ...last, arguments: { [UNREADABLE]: `${shown.toWellFormed()}…` } }
  })
}

/** What the parts have beyond the streamed pieces: some servers send a text only once it is whole. */
export function untold(parts: AssistantMessage['content'], told: string[]): Piece[] {
  return parts.flatMap((part, at) => {
    if (part.type === 'toolCall') return []
    const whole = part.type === 'text' ? part.text : part.thinking
    const streamed = told[at] ?? ''
    return whole !== streamed && whole.startsWith(streamed)
      ? [{ type: part.type, text: whole.slice(streamed.length), at }]
      : []
  })
}
