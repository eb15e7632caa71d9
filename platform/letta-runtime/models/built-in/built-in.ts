// The model that needs nothing: no language model, but it says so, answers at once and keeps facts in the memory.
import { estimateMessages, estimateTokens } from '../../store/message-size.ts'
import type { StoredMessage, ToolResultMessage } from '../../store/store.ts'
import { IN_LONGER_WORDS, noSuchFile } from '../../tools/memory.ts'
import { type Model, type ModelEvent, type ModelRequest, plainText } from '../model.ts'
import { answerWhereAsked } from './channel-answer.ts'
import { dataAnswer } from './data-answers.ts'
import { fulfil, wishIn } from './fact-keeper.ts'
import { ownWords } from './own-words.ts'
import { hasScript, playScript, type Stage } from './script.ts'

export const BUILT_IN = 'built-in'

const WHAT_IT_IS =
  'I’m the small built-in model, not a language model: I can’t really converse. ' +
  'I can keep what you tell me in English (“Remember that my sister is called Ana”) and find it again (“What is my sister called?”). ' +
  'To talk with a real one, connect a model provider or a model server in the settings and choose its model.'

const MORE_BRIEFLY =
  'That is beyond me. Tell me something to keep, or ask me for it; for more, choose a language model in the settings.'
const NO_PASSWORDS =
  'I don’t keep passwords: my memory is no safe place for them. I kept nothing of this message; tell me the rest again.'
const CANNOT = 'I’m the built-in model and can’t do that. Choose a language model for it.'

export function builtInModel(stage: Stage, env: NodeJS.ProcessEnv = process.env): Model {
  const scripts = env.BUILT_IN_SCRIPTS === '1'
  return {
    handle: `${BUILT_IN}/companion`,
    api: BUILT_IN,
    provider: BUILT_IN,
    name: 'companion',
    title: 'companion',
    contextWindow: 32_000,
    async *answer(request) {
      const { messages } = request
      const from = messages.findLastIndex(startsTurn)
      let input = estimateTokens(request.system) + estimateMessages(messages)
      let output = 0
      const data = dataAnswer(messages[from], scripts)
      const events =
        data !== undefined
          ? [{ type: 'text', text: data } as const]
          : scripts && hasScript(messages[from])
            ? playScript(request, from, stage)
            : answerWhereAsked(converse, request, from)
      for await (const event of events) {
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

const ABOUT_ITSELF = /^(?:who|what|how) are you\b|^what can you\b|\bhelp\b|\bmodels?\b/i
const FACTS = 'facts.md'
const NEW_FILE = '---\nname: facts\ndescription: What the person told me, in their own words\n---\n\n'

async function* converse(request: ModelRequest, from: number): AsyncGenerator<ModelEvent> {
  const asked = request.messages[from]
  const said = asked ? plainText(asked) : ''
  const text = ownWords(said).trim()
  const results = request.messages.slice(from + 1).filter(message => message.role === 'toolResult')
  const wish = wishIn(text)
  const isKnown = request.messages.slice(0, from).some(saidIt)

  if (!request.tools.some(({ name }) => name === 'Memory')) yield* speak(text === '' ? CANNOT : WHAT_IT_IS)
  else if (text === '') yield* results.length === 0 ? [callTo('Memory', {})] : speak(listed(results[0]!))
  else if (wish.kind === 'keep' || wish.kind === 'forget') yield* keepFacts(wish, results)
  else if (wish.kind === 'find' && !ABOUT_ITSELF.test(text))
    yield* results.length === 0 ? [callTo('Memory', { query: text })] : speak(found(results[0]!, isKnown))
  else if (wish.kind === 'secret') yield* speak(NO_PASSWORDS)
  else if (wish.kind === 'thanks') yield* speak('You’re welcome.')
  else yield* speak(isKnown && wish.kind === 'other' ? MORE_BRIEFLY : WHAT_IT_IS)
}

const saidIt = (message: StoredMessage) => message.role === 'assistant' && plainText(message).includes(WHAT_IT_IS)

/** First it looks at what it knows, then it writes, then it says what it did. */
function* keepFacts(wish: Parameters<typeof fulfil>[0], [look, write]: ToolResultMessage[]): Generator<ModelEvent> {
  if (!look) {
    yield callTo('Memory', { path: FACTS })
    return
  }
  const refused = [write, look].find(result => result?.isError)
  if (refused) return yield* speak(failed(refused))
  const old = plainText(look).startsWith(noSuchFile(FACTS)) ? NEW_FILE : plainText(look)
  const { file, reply } = fulfil(wish, old)
  if (write || file === old) yield* speak(reply)
  else yield callTo('memory_rethink', { path: FACTS, content: file, reason: `I was asked to ${wish.kind} this` })
}

const failed = (result: ToolResultMessage) => `That didn’t work: ${plainText(result)}`

function listed(files: ToolResultMessage): string {
  if (files.isError) return failed(files)
  return `I looked through my memory. It can be read, and these files are in it:\n\n${plainText(files)}`
}

function found(lines: ToolResultMessage, isKnown: boolean): string {
  if (lines.isError) return failed(lines)
  const [meant] = plainText(lines).split(IN_LONGER_WORDS)
  const all = [...meant!.matchAll(/^(.+?\.(?:md|txt)):\d+: (?:- )?(.+)$/gim)]
  // An index only says what other files are for.
  const facts = all.filter(([, path]) => !/(?:^|\/)MEMORY\.md$/.test(path!))
  const hits = facts.length > 0 ? facts : all
  if (hits.length === 0) return `I found nothing about that in my memory.${isKnown ? '' : ` ${WHAT_IT_IS}`}`
  const toldBy = hits.every(([, path]) => path === FACTS) ? 'You told me' : 'In my memory I found'
  return hits.length === 1
    ? `${toldBy}: “${hits[0]![2]}”.`
    : `${toldBy}:\n\n${hits.map(hit => `- ${hit[2]}`).join('\n')}`
}

function* speak(text: string): Generator<ModelEvent> {
  for (const [piece] of text.trimEnd().matchAll(/\s*\S+/g)) yield { type: 'text', text: piece }
}

const callTo = (name: string, input: Record<string, unknown>): ModelEvent => ({
  type: 'toolCall',
  id: `call-${crypto.randomUUID()}`,
  name,
  arguments: input,
})

/** What stays of a conversation when no language model can put it into words: what the person said, shortened. */
export function plainSummary(messages: StoredMessage[]): string {
  const earlier = messages.find(message => message.metadata?.compaction)?.metadata?.compaction?.summary
  const said = messages
    .filter(startsTurn)
    .map(message => plainText(message).replace(/\s+/g, ' ').trim())
    .filter(text => text !== '')
    .map(text => `- ${text.length > 200 ? `${text.slice(0, 200)}…` : text}`)
  return [...(earlier ? [earlier] : []), 'The person wrote:', ...said].join('\n')
}
