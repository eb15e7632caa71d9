// What the built-in model understands: facts that a person tells it, corrects or takes back, and questions. It knows plain
// English sentences and nothing more.
import { WordWeights, wordsOf } from '../../../../ground/search-words.ts'
import { closestLines, isVague } from '../../tools/closest-lines.ts'

export type Wish =
  /** `corrects`: what is known about it is wrong. */
  | { kind: 'keep'; facts: string[]; corrects: boolean }
  /** `isAll`: not one fact, but whatever is known about it. */
  | { kind: 'forget'; about: string; isAll: boolean }
  | { kind: 'find' | 'secret' | 'thanks' | 'other' }

const LEAD_IN =
  /^(?:(?:hi|hello|hey|ok|okay|oh|and|but|also|well|please|by the way|(?:just )?so you know|you should know(?: that)?|actually|no|sorry|wait)\b[\s,.!:–-]*)+/i
/** "Hey Ada, …" */
const SPOKEN_TO = /^(?:(?:[Hh]ey|[Hh]i|[Hh]ello) )?\p{Lu}\p{L}*,\s+/u
const CORRECTS = /\b(?:actually|no|sorry|wait)\b/i
const KEEP =
  /^(?:remember|don[’']t forget|keep in mind|note(?: down)?|write down)\b[\s:,]*(?:that\b\s*|this\b:?\s*)?(.+)$/is
const FORGET = /^(?:forget|delete|remove)\b\s*(?:about\b\s*|that\b\s*)?(.+)$/is
const ASKS =
  /\?$|^(?:who|what|where|when|which|how|why|tell me|show me)\b|^(?:am|are|is|was|do|does|did|have|has|can|could|should) (?:i|we|you|my|our|your|the)\b/i
const ABOUT_THE_PERSON = /^(?:i|we|my|our)\b/i
/** "I think", "I want to" and the like are talk. */
const TALK =
  /^(?:i|we)(?:[’'](?:d|ll)|(?: really| just)? (?:think|thought|guess|hope|mean|meant|want|need|wonder|see|know|don[’']t|can|can[’']t|could|would|will|have a question))\b/i
/** A letter or an essay isn't meant as a list of facts. */
const LONG = 500
/** The dot of "Dr. Weber", "9 a.m." and "Dec. 5" ends no sentence. */
const BETWEEN_SENTENCES = /(?<=[.!?])(?<!\b(?:[A-HJ-Z]|Dr|Mrs?|Ms|Prof)\.)\s+(?![\s\d])|\n+/i
/** "My sister is called Ana. She lives in Graz." */
const GOES_ON = /^(?:he|she|it|they|his|her|its|their)\b/i
const SECRET = /\bpass(?:word|code|phrase)s?\b|\bPIN\b/

export function wishIn(text: string): Wish {
  const facts: string[] = []
  let wish: Wish = { kind: 'other' }
  let asked = false
  const corrects = CORRECTS.test(LEAD_IN.exec(text)?.[0] ?? '') || /, not \S+\W*$/i.test(text)
  for (const sentence of text.split(BETWEEN_SENTENCES)) {
    const said = sentence
      .replace(SPOKEN_TO, '')
      .replace(LEAD_IN, '')
      .replace(/^(?:can|could|will|would) you (?:please )?(?=remember|forget)/i, '')
    const keep = KEEP.exec(said)?.[1]
    const about = FORGET.exec(said)?.[1]
    // After "remember that …" the following sentences are taken for facts too.
    if (keep && !(said.endsWith('?') && !/\bthat\b/i.test(said))) {
      asked = true
      facts.push(...factsIn(keep))
    } else if (about) wish = { kind: 'forget', about: withoutStop(about), isAll: /\babout\b/i.test(said) }
    else if (ASKS.test(said)) wish = { kind: 'find' }
    else if (facts.length > 0 && GOES_ON.test(said)) facts.push(`${facts.pop()}. ${withoutStop(said)}`)
    else if (asked || (text.length < LONG && ABOUT_THE_PERSON.test(said) && !TALK.test(said)))
      facts.push(...factsIn(said))
    else if (/^(?:thanks|thank you|great|perfect|bye|goodbye)\b/i.test(said)) wish = { kind: 'thanks' }
  }
  if (facts.length === 0) return wish
  return facts.some(fact => SECRET.test(fact)) ? { kind: 'secret' } : { kind: 'keep', facts, corrects }
}

const withoutStop = (text: string) => text.trim().replace(/[.!?]+$/, '')

/** "My sister is called Anna, not Ana, and I live in Graz" tells two things. */
const factsIn = (text: string) =>
  text
    .split(/,? and (?:that )?(?=(?:i|we|my|our)\b)/i)
    .map(fact =>
      withoutStop(fact)
        .replace(/, not .+$/i, '')
        .replace(/\s+/g, ' '),
    )
    .filter(fact => fact !== '')

/** What a person has one of: said anew, it takes the place of the old. */
const ONE_OF =
  /^.*?\b(?:(?:is|are) called|names? (?:is|are)|birthday is|address is|number is|(?:i|we) (?:now )?live (?:in|at))\b/i
/** Of other things only a correction does, and only when both begin alike. */
const BEGINNING = /^.*?\b(?:is|are|am|was|were|has|have|likes?|loves?|hates?|works?)\b/i

const beginningOf = (fact: string, corrects: boolean) =>
  (ONE_OF.exec(fact) ?? (corrects ? BEGINNING.exec(fact) : null))?.[0].toLowerCase().replace('now ', '')

/** The text of the file with the facts after the wish, and what to say about it. */
export function fulfil(
  wish: Extract<Wish, { kind: 'keep' | 'forget' }>,
  file: string,
): { file: string; reply: string } {
  const lines = file.split('\n')
  const known = () => lines.flatMap((line, at) => (line.startsWith('- ') ? [{ at, line: line.slice(2) }] : []))
  if (wish.kind === 'forget') {
    if (isVague(wish.about)) return { file, reply: 'Tell me what it is about, and I’ll forget it.' }
    const sought = wordsOf(wish.about)
    const words = new WordWeights(sought)
    const names = wordsOf(wish.about.match(/\p{Lu}\p{L}+/gu)?.join(' ') ?? '')
    const namesIn = new WordWeights(names)
    // What only begins alike may be about something else, and "Ana’s birthday" isn't mine.
    const named = known().filter(
      ({ line }) => words.find(line).some(({ share }) => share === 1) && namesIn.find(line).length === names.length,
    )
    const all = named.filter(({ line }) => wish.isAll && words.find(line).length === sought.length)
    const found = all.length > 0 ? all : closestLines(named, wish.about).slice(0, 1)
    if (found.length === 0) return { file, reply: 'I found nothing about that in my memory.' }
    const left = lines.filter((_, at) => !found.some(fact => fact.at === at))
    return { file: left.join('\n'), reply: `I’ve forgotten ${found.map(({ line }) => `“${line}”`).join(' and ')}.` }
  }
  const replaced: string[] = []
  let isNew = false
  for (const fact of wish.facts) {
    if (known().some(({ line }) => line.toLowerCase() === fact.toLowerCase())) continue
    const beginning = beginningOf(fact, wish.corrects)
    const alike = known().filter(({ line }) => beginning && beginningOf(line, wish.corrects) === beginning)
    // "I am" begins much. What is corrected has more in common with it, or was said last.
    const [old = alike.at(-1)] = closestLines(alike.toReversed(), fact)
    isNew = true
    if (old) {
      lines[old.at] = `- ${fact}`
      replaced.push(`“${old.line}”`)
    } else {
      while (lines.at(-1) === '') lines.pop()
      if (lines.at(-1) === '---') lines.push('')
      lines.push(`- ${fact}`, '')
    }
  }
  if (!isNew) return { file, reply: 'I know that already.' }
  const before = replaced.length > 0 ? ` Before, I had ${replaced.join(' and ')}.` : ''
  return { file: lines.join('\n'), reply: `I’ll remember that. It’s in my memory now.${before}` }
}
