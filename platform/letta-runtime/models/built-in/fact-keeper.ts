// What the built-in model understands: facts that a person tells it, corrects or takes back, and questions. It knows plain
// English sentences and nothing more.
import { WordWeights, wordsOf } from '../../../../ground/search-words.ts'
import { closestLines, isVague } from '../../tools/closest-lines.ts'

/** `isAll`: not one fact, but whatever is known about it. */
type Forget = { kind: 'forget'; about: string; isAll: boolean }

export type Wish =
  /** `corrects`: what is known about it is wrong. `first`: "Forget my dentist. My new one is Dr. Koch." */
  | { kind: 'keep'; facts: string[]; corrects: boolean; first?: Forget }
  | Forget
  | { kind: 'find' | 'secret' | 'thanks' | 'other' }

const LEAD_IN =
  /^(?:(?:hi|hello|hey|ok|okay|oh|and|but|also|well|please|by the way|(?:just )?so you know|you should know(?: that)?|actually|no|sorry|wait)\b[\s,.!:–-]*)+/i
const GREETING = /^(?:[Hh]ey|[Hh]i|[Hh]ello) \p{Lu}\p{L}*,\s+/u
/** "Ada, …", but also "Tomorrow, …" and "Milk, eggs, …". */
const SPOKEN_TO = /^\p{Lu}\p{L}*,\s+/u
const CORRECTS = /\b(?:actually|no|sorry|wait)\b/i
const KEEP =
  /^(?:remember|(?:don[’']t|do not|never) forget|keep in mind|note(?: down)?|write down)\b[\s:,]*(?:that\b\s*|this\b:?\s*)?(.+)$/is
/** "Leo is allergic to nuts. Please remember that." */
const KEEP_THAT = /^(?:remember|(?:don[’']t|do not|never) forget|keep in mind|note)(?: (?:that|this|it))?\W*$/i
const FORGET = /^(?:forget|delete|remove)\b\s*(?:that\b\s*)?(.+)$/is
/** "Forget about Karl", "delete what you know about Karl" */
const ALL_ABOUT = /^(?:(?:all|everything|anything|what)\b.*?\b)?about\b(.+)$/is
const ASKS =
  /\?$|^(?:who|what|where|when(?!.*,)|which|how|why|tell me|show me)\b|^(?:am|are|is|was|do|does|did|have|has|can|could|should) (?:i|we|you|my|our|your|the)\b/i
const ABOUT_THE_PERSON = /^(?:i|we|my|our)\b/i
/** "I think", "I want to" and the like are talk. */
const TALK =
  /^(?:i|we)(?:[’'](?:d|ll)|(?: really| just)? (?:don[’']t |can[’']t )?(?:think|thought|guess|hope|mean|meant|want|need|wonder|see|know|understand|believe|can(?![’'])|could|would|will|have a question))\b/i
/** A letter or an essay isn't meant as a list of facts. */
const LONG = 500
/** The dot of "Dr. Weber", "9 a.m." and "Dec. 5" ends no sentence. */
const BETWEEN_SENTENCES = /(?<=[.!?])(?<!\b(?:[A-HJ-Z]|Dr|Mrs?|Ms|Prof|St|Inc|Ltd)\.)\s+(?![\s\d])|\n+/i
/** "My sister is called Ana. She lives in Graz.", "My insurance no. is 4455" */
const GOES_ON = /^(?:he|she|it|they|his|her|its|their|is|at|on|from)\b/i
const POLITE =
  /^(?:thanks|thank you|great|perfect|bye|goodbye|good (?:morning|afternoon|evening|night)|nice to meet)\b/i
const SECRET = /\bpass(?:word|code|phrase)s?\b|\bPIN\b/

export function wishIn(text: string): Wish {
  const facts: string[] = []
  let wish: Wish = { kind: 'other' }
  const corrects = CORRECTS.test(LEAD_IN.exec(text)?.[0] ?? '')
  const sentences = text.split(BETWEEN_SENTENCES).map(sentence => {
    const told = sentence.replace(GREETING, '').replace(LEAD_IN, '')
    const said = told
      .replace(SPOKEN_TO, '')
      .replace(LEAD_IN, '')
      .replace(/^(?:can|could|will|would) you (?:please )?(?=remember|forget)/i, '')
    // "No nuts for Leo" is told as it stands.
    return { said, told: ABOUT_THE_PERSON.test(told) ? told : sentence }
  })
  // With one fact, and after "remember that …", the other sentences are taken for facts too.
  let tells =
    sentences.some(({ said }) => KEEP_THAT.test(said)) ||
    (text.length < LONG &&
      sentences.some(({ said }) => ABOUT_THE_PERSON.test(said) && !TALK.test(said) && !ASKS.test(said)))
  for (const { said, told } of sentences) {
    if (KEEP_THAT.test(said)) continue
    const keep = KEEP.exec(said)?.[1]
    const about = FORGET.exec(said)?.[1]
    if (keep && !(said.endsWith('?') && !/\bthat\b/i.test(said))) {
      tells = true
      facts.push(...factsIn(keep))
    } else if (about) {
      const all = ALL_ABOUT.exec(about)?.[1]
      wish = { kind: 'forget', about: withoutStop(all ?? about), isAll: all !== undefined }
    } else if (ASKS.test(said)) wish = wish.kind === 'forget' ? wish : { kind: 'find' }
    else if (POLITE.test(said) && !(tells && VERB.test(said))) wish = wish.kind === 'other' ? { kind: 'thanks' } : wish
    else if (facts.length > 0 && GOES_ON.test(said)) facts.push(`${facts.pop()}. ${withoutStop(said)}`)
    else if (tells && said !== '') facts.push(...factsIn(told))
  }
  if (facts.length === 0) return wish
  if (facts.some(fact => SECRET.test(fact))) return { kind: 'secret' }
  return { kind: 'keep', facts, corrects, ...(wish.kind === 'forget' && { first: wish }) }
}

const withoutStop = (text: string) => text.trim().replace(/[.!?]+$/, '')

const VERB = /\b(?:is|are|am|was|were|has|have|likes?|loves?|hates?|lives?|works?)\b|[’'](?:m|re|ve)\b/i

/** "My name is Jonas and I live in Graz" tells two things, "My wife and I are vegetarians" one. */
function factsIn(text: string): string[] {
  const facts: string[] = []
  for (const part of text.split(/,? and (?:that )?(?=(?:i|we|my|our)\b)/i)) {
    const fact = withoutStop(part)
      .replace(/^[-*•]\s+/, '')
      .replace(/\s+/g, ' ')
    const before = facts.at(-1)
    const isWhole = VERB.test(fact) && !/\b(?:too|either|as well)$/i.test(fact)
    if (before && !(isWhole && VERB.test(before))) facts.push(`${facts.pop()} and ${fact}`)
    else if (/[\p{L}\p{N}]/u.test(fact)) facts.push(fact)
  }
  return facts
}

/** What a person mostly has one of: a correction takes the place of the old. */
const ONE_OF =
  /^.*?\b(?:(?:is|are) called|names? (?:is|are)|birthday is|address is|number is|(?:i|we) (?:now )?live (?:in|at))\b(?! not\b)/i
/** Some words, and what is said of somebody in further sentences. */
const SHORTLY_SAID = /^(?:\s*[^\s.,]+){1,3}((?:\. (?:s?he|they|his|her|their)\b.*)?)$/i
/** Of other things both stay: "My son is ill" doesn't correct "My son is allergic to nuts". */
const BEGINNING = /^.*?\b(?:is|are|am|was|were|has|have|likes?|loves?|hates?|works?|(?<=i[’'])m)\b/i

const beginningOf = (fact: string, corrects: boolean) =>
  (ONE_OF.exec(fact) ?? (corrects ? BEGINNING.exec(fact) : null))?.[0].toLowerCase().replace('now ', '')

const inWords = (text: string) => ` ${text.toLowerCase()} `.replace(/[^\p{L}\p{N}]+/gu, ' ')

/** The text of the file with the facts after the wish, and what to say about it. */
export function fulfil(
  wish: Extract<Wish, { kind: 'keep' | 'forget' }>,
  file: string,
): { file: string; reply: string } {
  if (wish.kind === 'keep' && wish.first) {
    const first = fulfil(wish.first, file)
    const then = fulfil({ ...wish, first: undefined }, first.file)
    return { file: then.file, reply: `${first.reply} ${then.reply}` }
  }
  const lines = file.split('\n')
  const known = () => lines.flatMap((line, at) => (line.startsWith('- ') ? [{ at, line: line.slice(2) }] : []))
  if (wish.kind === 'forget') {
    if (isVague(wish.about)) return { file, reply: 'Tell me what it is about, and I’ll forget it.' }
    const words = new WordWeights(wordsOf(wish.about))
    const near = known().filter(({ line }) => words.find(line).some(({ share }) => share === 1))
    if (near.length === 0) return { file, reply: 'I found nothing about that in my memory.' }
    // "My birthday" isn't "my sister's birthday": only what has these very words is forgotten unasked.
    const about = inWords(wish.about.replace(/^(?:the|an?)\b/i, ''))
    const meant = near.filter(({ line }) => inWords(line).includes(about))
    const same = meant.filter(({ line }) => inWords(line) === about)
    const found = same.length > 0 && !wish.isAll ? same : meant
    if (found.length === 0 || (found !== same && found.length > 1 && !wish.isAll)) {
      const perhaps = found.length > 0 ? found : closestLines(near, wish.about).slice(0, 3)
      const which = perhaps.map(({ line }) => `“${line}”`).join(' or ')
      return { file, reply: `I’ve forgotten nothing yet. Do you mean ${which}? Then say “Forget” and those words.` }
    }
    const left = lines.filter((_, at) => !found.some(fact => fact.at === at))
    return { file: left.join('\n'), reply: `I’ve forgotten ${found.map(({ line }) => `“${line}”`).join(' and ')}.` }
  }
  const replaced: string[] = []
  const alsoKnown: string[] = []
  let isNew = false
  for (const fact of wish.facts) {
    if (known().some(({ line }) => line.toLowerCase() === fact.toLowerCase())) continue
    const beginning = beginningOf(fact, wish.corrects)
    const alike = known().filter(({ line }) => beginning && beginningOf(line, wish.corrects) === beginning)
    // "I am" begins much. What is corrected has more in common with it, or was said last.
    const [old = alike.at(-1)] = closestLines(alike.toReversed(), fact)
    isNew = true
    const isCorrected = ONE_OF.test(fact) && (wish.corrects || /\bnow\b|, not\b/i.test(fact))
    // "… is called Ana. She is allergic to nuts" says more than what is corrected.
    const more = isCorrected && old ? SHORTLY_SAID.exec(old.line.replace(ONE_OF, ''))?.[1] : undefined
    if (old && more !== undefined) {
      lines[old.at] = `- ${fact}${more}`
      replaced.push(`“${old.line}”`)
    } else {
      if (old) alsoKnown.push(`“${old.line}”`)
      while (lines.at(-1) === '') lines.pop()
      if (lines.at(-1) === '---') lines.push('')
      lines.push(`- ${fact}`, '')
    }
  }
  if (!isNew) return { file, reply: 'I know that already.' }
  const before = replaced.length > 0 ? ` Before, I had ${replaced.join(' and ')}.` : ''
  const also =
    alsoKnown.length > 0 ? ` I still have ${alsoKnown.join(' and ')}, too. If that’s wrong, tell me to forget it.` : ''
  return { file: lines.join('\n'), reply: `I’ll remember that. It’s in my memory now.${before}${also}` }
}
