// The model that needs nothing: no language model, but it says so, answers at once and keeps facts in the memory.
import { estimateMessages, estimateTokens } from '../store/message-size.ts'
import type { StoredMessage } from '../store/store.ts'
import { dataAnswer } from './data-answers.ts'
import { type Model, type ModelEvent, type ModelRequest, plainText } from './model.ts'
import { hasScript, playScript, type Stage } from './script.ts'

export const BUILT_IN = 'built-in'

/**
 * saidIt looks for this whole text in earlier answers to avoid saying it twice. After a change of
 * wording, a conversation that holds the old one hears it once more.
 */
const WHAT_IT_IS =
  'I’m the small built-in model, not a language model: I can’t really converse. ' +
  'I can keep a fact for you (“Remember that my sister is called Ana”) and find it again (“What is my sister called?”). ' +
  'To talk with a real one, connect a model provider or a model server in the settings and choose its model.'

export function builtInModel(stage: Stage, env: NodeJS.ProcessEnv = process.env): Model {
  // Read once, when the model is made: a later change of the variable has no effect, and a value
  // other than "1" leaves scripts off.
  const scripts = env.BUILT_IN_SCRIPTS === '1'
  return {
    handle: `${BUILT_IN}/companion`,
    api: BUILT_IN,
    provider: BUILT_IN,
    name: 'companion',
    contextWindow: 32_000,
    // Passes on the events of one source and closes with a single usage event, which comes last.
    async *answer(request) {
      const { messages } = request
      // This is -1 when no message begins a turn. Then messages[from] is undefined, and converse
      // goes on with an empty text.
      const from = messages.findLastIndex(startsTurn)
      let input = estimateTokens(request.system) + estimateMessages(messages)
      let output = 0
      // Asked first, so it wins over a script. An empty string is an answer too; only undefined
      // lets the others have their turn.
      const data = dataAnswer(messages[from], scripts)
      const events =
        data !== undefined
          ? [{ type: 'text', text: data } as const]
          : scripts && hasScript(messages[from])
            ? playScript(request, from, stage)
            : converse(request, from)
      for await (const event of events) {
        // A usage event from the source replaces both estimates and isn't passed on itself. Text
        // that follows it still adds to output.
        if (event.type === 'usage') ({ input, output } = event)
        else {
          if (event.type === 'text' || event.type === 'thinking') output += estimateTokens(event.text)
          yield event
        }
      }
      yield { type: 'usage', input, output }
    },
  }
}

/** What a tool that outlived its turn reports stands between the messages and begins nothing. */
const startsTurn = (message: StoredMessage) =>
  message.role === 'user' && !message.metadata?.compaction && !plainText(message).startsWith('<task-notification>')

/**
 * Takes one step for each request. “Remember that tea is at five” first yields a memory_insert
 * call; the next request holds its result, and only then are words spoken.
 */
async function* converse(request: ModelRequest, from: number): AsyncGenerator<ModelEvent> {
  const asked = request.messages[from]
  const said = asked ? plainText(asked) : ''
  const text = said.replace(/<(system-reminder|attached-file)\b[\s\S]*?<\/\1>/g, '').trim()
  // Searched only behind the message that began the turn, so that a result from an earlier turn
  // isn't answered again. Of several, the last one counts.
  const result = request.messages.slice(from + 1).findLast(message => message.role === 'toolResult')
  const has = (tool: string) => request.tools.some(({ name }) => name === tool)

  // This has to come first: the question still stands in the messages, and the branches below
  // would call the tool again after each result.
  if (result) yield* speak(afterTool(result.toolName, plainText(result), result.isError))
  else if (text === '') {
    if (has('Memory')) yield callTo('Memory', {})
    else yield* speak('I’m the built-in model and can’t do that. Choose a language model for it.')
  } else if (factIn(text) && has('memory_insert')) {
    // Facts are tried before questions, so “Remember that tea is at five?” is kept and not
    // searched for.
    const fact = factIn(text)!
    yield callTo('memory_insert', {
      path: 'facts.md',
      text: `- ${fact}`,
      description: 'Facts that I was asked to remember',
      reason: 'I was asked to remember this',
    })
  } else if (isQuestion(text) && has('Memory')) yield callTo('Memory', { query: text })
  else
    yield* speak(
      request.messages.slice(0, from).some(saidIt) ? 'I can only keep facts and find them again.' : WHAT_IT_IS,
    )
}

const saidIt = (message: StoredMessage) => message.role === 'assistant' && plainText(message).includes(WHAT_IT_IS)

/**
 * A failure is told whichever tool it was. What tools other than the two for memory return is
 * repeated as it is.
 */
function afterTool(tool: string, result: string, failed: boolean): string {
  if (failed) return `That didn’t work: ${result}`
  if (tool === 'memory_insert') return 'I’ll remember that. It’s in my memory now.'
  if (tool !== 'Memory') return result
  // Takes the line out of a hit: “facts.md:5: - My cat is Moss” becomes “My cat is Moss”. The dash
  // that converse puts before a fact goes too, as the list below sets its own.
  const found = [...result.matchAll(/^\S+\.md:\d+: (?:- )?(.+)$/gm)].map(([, line]) => line!)
  if (found.length > 0) return `In my memory I found:\n\n${found.map(line => `- ${line}`).join('\n')}`
  if (result.startsWith('Nothing')) return `I found nothing about that in my memory. ${WHAT_IT_IS}`
  return `I looked through my memory. It can be read, and these files are in it:\n\n${result}`
}

/**
 * “Please remember that my sister\nis called Ana” gives “my sister is called Ana”. Line breaks
 * become spaces, so a fact fills one list item. The word boundary keeps “Notebook” from passing
 * for “note”.
 */
function factIn(text: string): string | undefined {
  const match = /^(?:please\s+)?(?:remember|don[’']t forget|note)\b[\s:,]*(?:that\s+|this:?\s+)?(.+)$/is.exec(text)
  return match?.[1]?.trim().replace(/\s+/g, ' ')
}

const isQuestion = (text: string) =>
  text.endsWith('?') || /^(?:who|what|where|when|which|how|do you (?:remember|know)|tell me)\b/i.test(text)

/**
 * Each piece is a word with the space before it, so the pieces joined give the text again, save
 * for space at its end.
 */
function* speak(text: string): Generator<ModelEvent> {
  for (const [piece] of text.matchAll(/\s*\S+/g)) yield { type: 'text', text: piece }
}

const callTo = (name: string, input: Record<string, unknown>): ModelEvent => ({
  type: 'toolCall',
  id: `call-${crypto.randomUUID()}`,
  name,
  arguments: input,
})

/** What stays of a conversation when no language model can put it into words: what the person said, shortened. */
export function plainSummary(messages: StoredMessage[]): string {
  // The summary of an earlier compaction is carried on whole. Its message is missing from the list
  // below, since startsTurn rejects it.
  const earlier = messages.find(message => message.metadata?.compaction)?.metadata?.compaction?.summary
  const said = messages
    .filter(startsTurn)
    .map(message => plainText(message).replace(/\s+/g, ' ').trim())
    .filter(text => text !== '')
    .map(text => `- ${text.length > 200 ? `${text.slice(0, 200)}…` : text}`)
  // Only the newest 40 are kept, oldest first.
  return [...(earlier ? [earlier] : []), 'The person wrote:', ...said.slice(-40)].join('\n')
}
