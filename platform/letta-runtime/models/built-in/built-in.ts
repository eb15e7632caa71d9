// The model that needs nothing: no language model, but it says so, answers at once and keeps facts in the memory.
import { INSTRUCTIONS, MAY_STAY_QUIET } from '../../../../ground/marks/schedule-message.ts'
import { writtenAt } from '../../store/message-records.ts'
import { estimateMessages, estimateTokens } from '../../store/message-size.ts'
import type { StoredMessage, ToolResultMessage } from '../../store/store.ts'
import { IN_LONGER_WORDS, MORE_STANDS_IN, noSuchFile } from '../../tools/memory.ts'
import { localTime } from '../local-time.ts'
import { type Model, type ModelEvent, type ModelRequest, plainText } from '../model.ts'
import { answerWhereAsked, isFromSchedule, sentIn } from './channel-answer.ts'
import { dataAnswer } from './data-answers.ts'
import { asksToForget, type Change, fulfil, HOW_TO_ASK, wishIn } from './fact-keeper.ts'
import { ownWords } from './own-words.ts'
import { hasScript, playScript, type Stage } from './script.ts'

export const BUILT_IN = 'built-in'

const CONNECT =
  'To talk with a language model, connect a model provider or a model server in the settings and choose its model.'
const WHAT_IT_IS =
  'I’m the small built-in model, not a language model: I can’t really converse. ' +
  'In English, I keep what you ask me to (“Remember that my sister is called Ana”). Then you can ask me for it (“What is my sister called?”). ' +
  CONNECT

/** In a copy that the person restored and opened by hand. */
const NO_MEMORY = `I’m the small built-in model and can’t reach my memory here, so I keep nothing that you tell me. ${CONNECT}`

/** Also the answer to "Don't keep that!": what was kept before is still there. */
const MORE_BRIEFLY = `That is beyond me, and I left my memory as it is. ${HOW_TO_ASK} ${CONNECT}`
const NO_SECRETS =
  'I don’t keep passwords, PINs, API keys or card numbers: my memory is no safe place for them. I kept nothing of this message; tell me the rest again.'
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

const ABOUT_ITSELF = /^(?:who|(?:what|which)(?: model)?|why|how)(?: are you\b|\W*$)|^what can you do\b/i
const FACTS = 'facts.md'
const NEW_FILE = '---\nname: facts\ndescription: What the person told me, in their own words\n---\n\n'

async function* converse(request: ModelRequest, from: number): AsyncGenerator<ModelEvent> {
  const asked = request.messages[from]
  const said = asked ? plainText(asked) : ''
  // Of a heartbeat, what the person wrote.
  const text = ownWords(said).split(MAY_STAY_QUIET).at(-1)!.replace(INSTRUCTIONS, '').trim()
  const results = request.messages.slice(from + 1).filter(message => message.role === 'toolResult')
  const before = lastAnswer(request.messages.slice(0, from))
  const wish = wishIn(text, before)
  const isKnown = request.messages.slice(0, from).some(saidIt)
  /** "What is this?" asks about a picture, and not about them. */
  const hasFiles = said.includes('<attached-')

  if (!request.tools.some(({ name }) => name === 'Memory')) yield* speak(text === '' ? CANNOT : NO_MEMORY)
  else if (isFromSchedule(asked)) yield* remind(text, wish.kind === 'find', results)
  else if (text === '' && !hasFiles) yield* results.length === 0 ? [callTo('Memory', {})] : speak(listed(results[0]!))
  else if (wish.kind === 'change') yield* changeFacts(wish, asked!, results)
  else if (wish.kind === 'find' && !hasFiles && !ABOUT_ITSELF.test(text)) yield* findFacts(text, results, isKnown)
  else if (wish.kind === 'secret') yield* speak(NO_SECRETS)
  else if (asksToForget(before)) yield* speak(`I’ve forgotten nothing. ${HOW_TO_ASK}`)
  else if (wish.kind === 'thanks') yield* speak('You’re welcome.')
  else yield* speak(isKnown && wish.kind === 'other' ? MORE_BRIEFLY : WHAT_IT_IS)
}

/** The message of a schedule is for the person. To a question belongs what the memory has of it. */
function* remind(text: string, asks: boolean, [known]: ToolResultMessage[]): Generator<ModelEvent> {
  const words = text.replace(/^(?:please )?(?:remind me|remember)(?: (?:to|that|about|of))?:? /i, '').replace(/\.$/, '')
  if (words === '') yield { type: 'thinking', text: 'Nothing to say.' }
  else if (asks && !known) yield callTo('Memory', { query: text })
  else yield* speak(`A reminder: “${words}”.${known && hitsIn(known).length > 0 ? ` ${found(known)}` : ''}`)
}

function lastAnswer(messages: StoredMessage[]): string {
  const answers = messages.slice(messages.findLastIndex(startsTurn) + 1).filter(({ role }) => role === 'assistant')
  return answers.map(wordsOf).join('\n')
}

/** Also what it sent through a channel. */
const wordsOf = (answer: StoredMessage) => `${plainText(answer)}${sentIn(answer)}`

const saidIt = (message: StoredMessage) => message.role === 'assistant' && wordsOf(message).includes(WHAT_IT_IS)

/** First it looks at what it knows, then it writes, then it says what it did. */
function* changeFacts(change: Change, asked: StoredMessage, [look, write]: ToolResultMessage[]): Generator<ModelEvent> {
  if (!look) {
    yield callTo('Memory', { path: FACTS })
    return
  }
  const refused = [write, look].find(result => result?.isError)
  if (refused) return yield* speak(failed(refused))
  const old = plainText(look).startsWith(noSuchFile(FACTS)) ? NEW_FILE : plainText(look)
  const { file, reply } = fulfil(change, old, localTime(writtenAt(asked)).split(' ')[1]!)
  if (write || file === old) yield* speak(reply)
  else {
    const reason = `I was asked to ${change.keep ? 'keep' : 'forget'} this`
    // Only added: another chat may add something at the same moment. And what the person has deleted is begun again.
    const added = old === NEW_FILE ? file : file.slice(old.trimEnd().length + 1)
    yield change.keep
      ? callTo('memory_insert', { path: FACTS, text: added.trimEnd(), reason })
      : callTo('memory_rethink', { path: FACTS, content: file, reason })
  }
}

/** Of what the memory's rules refuse, the reason: the words before it are for companions. */
const failed = (result: ToolResultMessage) =>
  `That didn’t work: ${plainText(result).split('Fix these problems:\n- ').at(-1)}`

function listed(files: ToolResultMessage): string {
  if (files.isError) return failed(files)
  return `I looked through my memory. It can be read, and these files are in it:\n\n${plainText(files)}`
}

/** "What is my name?" and "What’s in your memory?", but neither "How do I cook rice?" nor "What should I wear?" */
const ABOUT_THEM = /^(?!how do\b)(?!.*\b(?:can|could|should|would)\b).*\b(?:i|my|we|our|memory|remember(?:ed)?)\b/i

/** "I’m Sarah" tells a name without that word: when it finds nothing about the person, it shows all that it has. */
function* findFacts(question: string, [first, all]: ToolResultMessage[], isKnown: boolean): Generator<ModelEvent> {
  const refused = [first, all].find(result => result?.isError)
  if (refused) yield* speak(failed(refused))
  else if (!first)
    // They may have told that they moved to Graz, or what their job is.
    yield callTo('Memory', { query: question.replace(/\blive\b/i, '$& moved').replace(/\bwork\b/i, '$& job') })
  else if (hitsIn(first).length > 0) yield* speak(found(first))
  else if (!all && ABOUT_THEM.test(question)) yield callTo('Memory', { query: 'What do you know about me?' })
  else if (all && hitsIn(all).length > 0) yield* speak(`Nothing in my memory has these words. ${found(all)}`)
  else yield* speak(`Nothing in my memory has these words. ${isKnown ? CONNECT : WHAT_IT_IS}`)
}

function hitsIn(lines: ToolResultMessage) {
  const [meant] = plainText(lines).split(IN_LONGER_WORDS)
  // Of a day whose facts are forgotten, the heading stays.
  const all = [
    ...meant!.matchAll(/^(.+?\.(?:md|txt)):\d+: (?!Told on \S+$)(?:- )?(.+?)(?: \(under “Told (on \S+)”\))?$/gim),
  ]
  // An index only says what other files are for.
  const facts = all.filter(([, path]) => !/(?:^|\/)MEMORY\.md$/.test(path!))
  return facts.length > 0 ? facts : all
}

function found(lines: ToolResultMessage): string {
  const hits = hitsIn(lines)
  const toldBy = hits.every(([, path]) => path === FACTS) ? 'You told me' : 'In my memory I found'
  const more = plainText(lines).split(MORE_STANDS_IN)[1]?.split(':')[0]
  const rest = more ? `\n\nThere is more in ${more}: you can read it under “Memory”.` : ''
  const [, , fact, day] = hits[0]!
  return hits.length === 1
    ? `${toldBy}${day ? ` ${day}` : ''}: “${fact}”.${rest}`
    : `${toldBy}:\n\n${hits.map(([, , fact, day]) => `- ${fact}${day ? ` (${day})` : ''}`).join('\n')}${rest}`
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
