// What the built-in model understands: what it is asked to remember or to forget, and questions. It knows plain English
// sentences and nothing more. So it keeps only what it is asked to, in the person's own words and beside what it has, and
// asks before it forgets anything.
import { REMEMBER_THIS } from '../../../../ground/remember-this.ts'
import { WordWeights, wordsOf } from '../../../../ground/search-words.ts'
import { closestLines, isVague } from '../../tools/closest-lines.ts'

export interface Change {
  keep?: string
  forget?: string
  /** Facts that it asked about, and that may go. */
  agreed?: string[]
  /** Whether a question ends the message. */
  asks?: boolean
  /** Whether something is told beside what is to be forgotten: "Forget my dentist. My new one is Dr. Koch." */
  tells?: boolean
}

/** "Forget my dentist. Remember that my new one is Dr. Koch." asks for two changes. */
export type Wish = ({ kind: 'change' } & Change) | { kind: 'find' | 'secret' | 'thanks' | 'other' }

const LEAD_IN =
  /^(?:(?:hi|hello|hey|ok|okay|oh|and|but|also|well|please|by the way|actually|no|sorry|wait)\b[\s,.!:–-]*)+/i
/** "Ada, …" */
const SPOKEN_TO = /^(?!Remember)\p{Lu}\p{L}*,\s+/u
const KEEP =
  /^(?:remember|(?:don[’']?t|do not|never) forget|keep in mind|note(?: down)?|write down)\b[\s:,]*(?:that\b[\s:]*|this\b:?\s*)?(.+)$/is
/** "Leo is allergic to nuts. Please remember that." */
const KEEP_THAT = /^(?:remember|(?:don[’']?t|do not|never) forget|keep in mind|note)(?: (?:that|this|it))?\W*$/i
const FORGET = /^forget\b\s*(?:that\b\s*)?(.+)$/is
const ASKS =
  /\?$|^(?:(?:who|what|where|how)s?|whens?(?!.*,)|which|why|tell me|show me|remind me (?:who|what|where|when|how))\b|^(?:am|are|is|was|do|does|did|have|has|can|could|should) (?:i|we|you|my|our|your|the)\b/i
/** The dot of "Dr. Weber", "9 a.m.", "Dec. 5" and a list's "2." ends no sentence. */
const BETWEEN_SENTENCES = /(?<=[.!?])(?<!(?:^\s*\d+|\b(?:[A-HJ-Z]|Dr|Mrs?|Ms|Prof|St|Inc|Ltd))\.)\s+(?![\s\d])|\n+/im
const POLITE =
  /^(?:(?:great|perfect)\W*$|(?:thanks|thank you|bye|goodbye|good (?:morning|afternoon|evening|night)|nice to meet)\b(?!.*\b(?:i|my|is|are)\b))/i
/** Behind their names, what looks like a key, and the number of a card or an account. */
const SECRET =
  /\b(?:pass(?:word|code|phrase)|pwd?|pin|log-?in|(?:api|secret)[ -]?key|token)s?\b|\b(?=[a-z_-]{0,29}\d)[\w-]{30}|(?:\d[ -]?){15}/i
/** Its words and numbers are no key. */
const LINK = /https?:[^\s?#]+/g
/** "Ok" may only mean that the answer was read. */
const YES = /^(?:yes|yeah|yep)(?:,? (?:please|thanks|thank you|do|forget|delete|it|that|this|them|all|of))*\W*$/i
const MAY_I = 'Shall I forget all of it?'

export const HOW_TO_ASK = 'What I shall keep begins with “Remember that”, what I shall forget with “Forget”.'

export const asksToForget = (answer: string) => answer.includes(MAY_I)

/** `before` is what was answered last. */
export function wishIn(text: string, before = ''): Wish {
  const [asked = ''] = before.split(MAY_I)
  // What stands right above the question.
  if (asksToForget(before) && YES.test(text))
    return { kind: 'change', agreed: factsIn(asked.trimEnd().split('\n\n').at(-1)!) }
  const parts = text
    .replace(REMEMBER_THIS, 'Remember this:')
    .split(BETWEEN_SENTENCES)
    .map(sentence => partOf(sentence.trim()))
  const has = (kind: string) => parts.some(part => part.kind === kind)
  const forget = parts.flatMap(({ kind, words }) => (kind === 'forget' ? words : [])).join(' and ') || undefined
  const isFrame = ({ kind }: Part) => kind === 'greeting' || kind === 'thanks'
  const from = parts.findIndex(part => !isFrame(part))
  const said = parts.slice(from, parts.findLastIndex(part => !isFrame(part)) + 1)
  const asks = said.at(-1)?.kind === 'find' || undefined
  if (has('keep')) {
    // The whole message: "My son is Leo. Remember that he can't eat nuts."
    const keep = inOneLine(said.flatMap(({ kind, words }) => (kind === 'forget' ? [] : words)))
    if (SECRET.test(keep.replace(LINK, ''))) return { kind: 'secret' }
    if (keep) return { kind: 'change', keep, forget, asks }
  }
  if (forget) return { kind: 'change', forget, asks, tells: has('other') || undefined }
  return { kind: has('find') ? 'find' : has('thanks') ? 'thanks' : 'other' }
}

type Part = ReturnType<typeof partOf>

function partOf(sentence: string) {
  const told = sentence.replace(LEAD_IN, '')
  const said = told
    .replace(SPOKEN_TO, '')
    .replace(LEAD_IN, '')
    .replace(/^(?:can|could|will|would) you (?:please )?(?=remember|forget)/i, '')
  const keep = KEEP.exec(said)?.[1]
  const forget = FORGET.exec(said)?.[1]
  if (KEEP_THAT.test(said)) return { kind: 'keep', words: '' }
  if (keep && !(said.endsWith('?') && !/\bthat\b|:/i.test(said))) return { kind: 'keep', words: keep }
  if (forget) return { kind: 'forget', words: withoutStop(forget) || 'that' }
  const kind = told === '' ? 'greeting' : POLITE.test(told) ? 'thanks' : ASKS.test(said) ? 'find' : 'other'
  return { kind, words: sentence }
}

const withoutStop = (text: string) => text.trim().replace(/[.!?]+$/, '')

/** Lines without a stop get a comma, and lose the sign of a list. */
const inOneLine = (parts: string[]) =>
  withoutStop(
    parts
      .join('\n')
      .trim()
      .replace(/^[-*•]\s+/gm, '')
      .replace(/(?<![.!?,;:\s])\n/g, ', ')
      .replace(/\s+/g, ' '),
  )

const listOf = (facts: string[]) => facts.map(fact => `- ${fact}`).join('\n')

const factsIn = (text: string) => text.split('\n').flatMap(line => (/^- \S/.test(line) ? [line.slice(2)] : []))

/** What a person mostly has one of: with a second one they are asked whether the first may go. */
const ONE_OF =
  /^.*?\b(?:(?:is|are) called|names? (?:is|are)|birthday is|address is|number is|(?:i|we) (?:now )?live (?:in|at))\b/i

/** Such a fact stays, and the person isn't asked. */
const TELLS_MORE = /[.,;!?] |\b(?:and|but|with)\b/i

const beginningOf = (fact: string) => ONE_OF.exec(fact)?.[0].toLowerCase().replace('now ', '')

const plain = (text: string) => withoutStop(text.replace(/[“”"]/g, '')).toLowerCase().replaceAll('’', "'")

/** The text of the file after the change, and what to say about it. */
export function fulfil(
  { keep, forget = '', agreed = [], asks, tells }: Change,
  file: string,
): { file: string; reply: string } {
  const replies: string[] = []
  const gone = factsIn(file).filter(fact => agreed.includes(fact) || plain(fact) === plain(forget))
  const lines = file
    .trimEnd()
    .split('\n')
    .filter(line => !gone.some(fact => line === `- ${fact}`))
  const known = factsIn(lines.join('\n'))
  const perhaps = new Set<string>()
  /** Whoever has "My visit was cancelled" forgotten is told that the visit itself stays. */
  let stays: string[] = []

  if (gone.length > 0) replies.push(`I’ve forgotten ${gone.map(fact => `“${fact}”`).join(' and ')}.`)
  else if (forget && isVague(forget))
    replies.push('Tell me what it is about, and I’ll forget it. For everything, delete facts.md under “Memory”.')
  else if (forget || agreed.length > 0) {
    const { facts, others, isClear } = factsAbout(forget, known)
    stays = others
    if (facts.length === 0)
      replies.push('Nothing that you told me has these words. What else I know you can change under “Memory”.')
    else if (isClear) for (const fact of facts) perhaps.add(fact)
    else replies.push(`Which of these do you mean?\n\n${listOf(facts)}\n\nSay “Forget” and its words.`)
  }
  const isNews = keep && !known.some(fact => plain(fact) === plain(keep))
  if (isNews) {
    const beginning = beginningOf(keep)
    const isAlike = (fact: string) => beginningOf(fact) === beginning && !TELLS_MORE.test(fact)
    if (beginning) for (const fact of known.filter(isAlike)) perhaps.add(fact)
    lines.push(...(lines.at(-1) === '---' ? [''] : []), `- ${keep}`)
    // Not "I'll remember": they may have asked to be reminded.
    replies.push('It’s in my memory now. Ask me for it any time.')
  } else if (keep) replies.push('I know that already.')
  if (tells) replies.push(`I kept nothing new. ${HOW_TO_ASK}`)
  if (asks) replies.push('I haven’t answered your question: ask it by itself.')
  if (perhaps.size > 0) {
    const one = perhaps.size > 1 ? ' For one of them, say “Forget” and its words.' : ''
    const left = stays.filter(fact => !perhaps.has(fact))
    const rest = left.length > 0 ? ` This stays:\n\n${listOf(left)}` : ''
    replies.push(
      `I ${keep ? 'also ' : ''}have this:\n\n${listOf([...perhaps])}\n\n${MAY_I} Then say “Yes”.${one}${rest}`,
    )
  }
  return { file: isNews || gone.length > 0 ? `${lines.join('\n')}\n` : file, reply: replies.join(' ') }
}

const inWords = (text: string) => ` ${text.toLowerCase()} `.replace(/[^\p{L}\p{N}]+/gu, ' ')

/** Those with these very words, or else what comes closest: "my birthday" isn't "my sister's birthday". */
function factsAbout(about: string, known: string[]) {
  const phrase = inWords(about.replace(/^.*\babout\b|^(?:the|an?)\b/i, ''))
  const words = new WordWeights(wordsOf(about))
  const near = known.map(line => ({ line })).filter(({ line }) => words.find(line).some(({ share }) => share === 1))
  const closest = closestLines(near, about).map(({ line }) => line)
  const same = closest.filter(fact => inWords(fact).includes(phrase))
  const facts = same.length > 0 ? same : closest
  return {
    facts,
    others: closest.filter(fact => !facts.includes(fact)),
    isClear: same.length > 0 || facts.length === 1,
  }
}
