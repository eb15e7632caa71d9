// What the built-in model understands: what it is asked to remember or to forget, and questions. It knows a few English
// words and nothing more. So it keeps a message as it stands, beside what it has, and forgets one thing at a time: what is
// named word for word, or what it has asked about.
import { REMEMBER_THIS } from '../../../../ground/marks/remember-this.ts'
import { closestLines, isVague } from '../../tools/closest-lines.ts'

export interface Change {
  keep?: string
  forget?: string
}

export type Wish = ({ kind: 'change' } & Change) | { kind: 'find' | 'secret' | 'thanks' | 'other' }

const LEAD_IN = /^(?:(?:hi|hello|hey|ok|okay|please|and|also|actually|(?:can|could|will|would) you)\b[\s,.!:–-]*)+/i
const REMEMBER = String.raw`(?:remember|(?:don[’']?t|do not|never) forget|keep in mind|note(?: down)?)\b`
const KEEP = RegExp(String.raw`^${REMEMBER}[\s:,]*(?:(?:that\b|this\s*[:\n])[\s:,]*)?(.+)$`, 'is')
/** "Leo is allergic to nuts. Please remember that." No other word for it: letters and tasks end in "Don’t forget …". */
const KEEP_BELOW = /[.!?,;\n] *(?:(?:and|but|so|also|please)\s+)*remember\b/i
const FORGET = /^forget\b\s*(?:(?:that|about)\b\s*)?(.+)$/is
const ASKS =
  /\?|^(?:(?:who|what|where|how)s?|whens?(?!.*,)|which|why|tell me|show me|remind me (?:who|what|where|when|how))\b|^(?:am|are|is|was|do|does|did|have|has|should) (?:i|we|you|my|our|your|the)\b/i
const THANKS = /^(?:thanks|thank you)(?:\W+\w+){0,3}\W*$/i
/** Behind their names, what looks like a key, and the number of a card or an account. */
const SECRET =
  /\b(?:pass(?:word|code|phrase)|pwd?|pin|log-?in|(?:api|secret)[ -]?key|token)s?\b|\b(?=[a-z_-]{0,29}\d)[\w-]{30}|(?:\d[ -]?){15}/i
/** Its words and numbers are no key. */
const LINK = /https?:[^\s?#]+/g
/** "Ok" may only mean that the answer was read. */
const YES = /^(?:yes|yeah|yep)(?:,? (?:please|thanks|thank you|do|forget|it|that|this))*\W*$/i
const MAY_I = 'Shall I forget it? Then say “Yes”.'

export const HOW_TO_ASK = 'Say “Remember that …” with what I shall keep, and “Forget …” with what I shall forget.'

export const asksToForget = (answer: string) => answer.includes(MAY_I)

/** `before` is what was answered last. */
export function wishIn(text: string, before = ''): Wish {
  if (asksToForget(before) && YES.test(text)) return { kind: 'change', forget: factsIn(before)[0] }
  const said = text.trim().replace(REMEMBER_THIS, 'Remember this:').replace(LEAD_IN, '')
  // "Remember my birthday?" asks, "Remember that tea is at five?" tells.
  const told = KEEP.exec(said)?.[1] ?? (KEEP_BELOW.test(text) ? text : '')
  const keep = !told.endsWith('?') || /\bthat\b|:/i.test(said) ? told : ''
  const forget = FORGET.exec(said)?.[1]
  if (forget) return { kind: 'change', forget: withoutStop(forget) }
  // "Remember that" alone means something said before.
  if (keep && !isVague(keep))
    return SECRET.test(keep.replace(LINK, '')) ? { kind: 'secret' } : { kind: 'change', keep: inOneLine(keep) }
  return { kind: ASKS.test(said) ? 'find' : THANKS.test(said) ? 'thanks' : 'other' }
}

const withoutStop = (text: string) => text.trim().replace(/(?<=[^.!?])[.!?]+$/, '')

/** Lines without a stop get a comma, and lose the sign of a list. */
const inOneLine = (text: string) =>
  withoutStop(text.trim().replace(/([.!?,;:]?)\s*\n\s*(?:[-*•]\s+)?/g, (_, stop) => `${stop || ','} `))

const listOf = (facts: string[]) => facts.map(fact => `- ${fact}`).join('\n')

/** Without those that go on below: what is left would belong to the fact above. */
const factsIn = (text: string) => [...text.matchAll(/^- (\S[^\n]*)$(?!\s*\n[ \t]+\S)/gm)].map(([, fact]) => fact!)

const plain = (text: string) => withoutStop(text.replace(/[“”"]/g, '')).toLowerCase().replaceAll('’', "'")

/**
 * The text of the file after the change, and what to say about it. A fact stands below the day on which it was told: who
 * reads “tomorrow” later has to know.
 */
export function fulfil({ keep, forget = '' }: Change, file: string, today: string): { file: string; reply: string } {
  if (keep) {
    const before = file.trimEnd()
    const heading = `## Told on ${today}`
    const isBelow = before.match(/^#+ .*/gm)?.at(-1) === heading
    // Not "I'll remember": they may have asked to be reminded, or mean a file or what was said before.
    const reply = `These words are in my memory now: “${keep}”.`
    return { file: `${before}\n${isBelow ? '' : `\n${heading}\n\n`}- ${keep}\n`, reply }
  }
  // "I parked on level 3" may have been told on several days.
  const known = [...new Set(factsIn(file))]
  const gone = known.filter(fact => plain(fact) === plain(forget))
  if (gone.length > 0) {
    const lines = file.split('\n').filter(line => !gone.some(fact => line === `- ${fact}`))
    // Something new may have been told in the same breath.
    return { file: lines.join('\n'), reply: `I’ve forgotten “${gone[0]}”, and changed nothing else.` }
  }
  return { file, reply: askedBack(forget, known) }
}

function askedBack(forget: string, known: string[]): string {
  if (isVague(forget))
    return 'Tell me what it is about, and I’ll forget it. For everything, delete facts.md under “Memory”.'
  const [first, ...more] = closestLines(
    known.map(line => ({ line })),
    forget,
  ).map(({ line }) => line)
  if (!first)
    return 'Nothing that I can take out has these words, and I changed nothing. What else I know you can change under “Memory”.'
  return more.length === 0
    ? `I have this:\n\n- ${first}\n\n${MAY_I}`
    : `Which of these do you mean?\n\n${listOf([first, ...more])}\n\nSay “Forget” and its words.`
}
