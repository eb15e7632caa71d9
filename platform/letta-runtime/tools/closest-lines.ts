/** Say nothing about what somebody looks for. */
const COMMON = new Set(
  'a about all am an and any anything are as at be been but by call called can could did do does everything for from had has have he how if in is it its just know ll me my no not of on or our re remember say she so something still tell that the their them there they thing this to told us ve was we were what when where which who why will with would you your'.split(
    ' ',
  ),
)

/** In these scripts nothing marks where a word ends, so one is looked for anywhere in a line. */
const WITHOUT_SPACES = /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Thai}]/u

/** The words that count, each by its stem. */
export const wordsOf = (text: string) =>
  (text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [])
    .filter(word => !COMMON.has(word) && !/^[a-z]$/.test(word))
    .map(word => word.replace(/s$/, ''))

/** Whether the text names nothing that could be looked for, as "everything" and "that" do. */
export const isVague = (text: string) => wordsOf(text).length === 0

/** The lines with the most words of the query, the best first. One of common words alone ("What do you know?") finds all. */
export function closestLines<T extends { line: string }>(lines: T[], query: string): T[] {
  const wanted = new Set(wordsOf(query))
  if (wanted.size === 0) return lines
  const unspaced = [...wanted].filter(word => WITHOUT_SPACES.test(word))
  const wordsIn = (line: string) => new Set([...wordsOf(line), ...unspaced.filter(word => line.includes(word))])
  const scored = lines.map(hit => ({ hit, score: wordsIn(hit.line).intersection(wanted).size }))
  const best = scored.reduce((most, { score }) => Math.max(most, score), 0)
  return scored
    .filter(({ score }) => score > 0 && score >= best - 1)
    .sort((one, other) => other.score - one.score)
    .map(({ hit }) => hit)
}

export interface PlacedLine {
  /** The file, a colon and the line's number. */
  place: string
  line: string
}

/** The lines of a file that say something: neither empty nor headings. */
export const writtenLines = (path: string, text: string): PlacedLine[] =>
  text
    .split('\n')
    .map((line, index) => ({ place: `${path}:${index + 1}`, line: line.trim() }))
    .filter(({ line }) => line !== '' && !line.startsWith('#'))
