import { type Match, WordWeights, wordsOf } from '../../../ground/search-words.ts'

export interface Line {
  line: string
  /** What stands above it or names its file: it counts too, and less than the line itself. */
  about?: string
  /** What its file is called, and the headings above it. Of lines that have as much, those come first that are about it. */
  title?: string
}

/** Whether the text names nothing that could be looked for, as "everything" and "that" do. */
export const isVague = (text: string) => wordsOf(text).length === 0

/** The lines that have most of the query, the best first. One of common words alone ("What do you know?") finds all. */
export function closestLines<T extends Line>(lines: T[], query: string): T[] {
  const wanted = wordsOf(query)
  if (wanted.length === 0) return lines
  const weights = new WordWeights(wanted)
  const found = lines.map(hit => ({ hit, all: weights.count(`${hit.line}\n${hit.about ?? ''}`) }))
  const scored = found.map(({ hit, all }) => ({ hit, score: weights.weigh(all) }))
  const weightOf = (text: string) => weights.weigh(weights.find(text))
  const best = scored.reduce((most, { score }) => Math.max(most, score), 0)
  // One word may be missing.
  return scored
    .filter(({ score }) => score > 0 && score >= best - weights.heaviest)
    .map(({ hit, score }) => ({ hit, score, title: weightOf(hit.title ?? ''), own: weightOf(hit.line) }))
    .sort((one, other) => other.score - one.score || other.title - one.title || other.own - one.own)
    .map(({ hit }) => hit)
}

/** As in a diary, or of an imported conversation. Ids have such numbers, too, but hardly those of a month. */
const dayIn = (path: string) => /(?:19|20)\d\d-[01]\d(?:[-/]\d\d)?(?!\d)/.exec(path)?.[0]

/**
 * Of lines that are as close the latest count: how somebody's knee is, the first talk about it doesn't tell. What has no day
 * holds at any time, and comes before them.
 */
export const latestFirst = (path: string, other: string) =>
  (dayIn(other) ?? '9999').localeCompare(dayIn(path) ?? '9999')

/** Of a long text, what stands around what was found. */
export function partAround(text: string, { placeIn }: Match, size: number): string {
  if (text.length <= size) return text
  const start = Math.max(0, Math.min(placeIn(text) - size / 4, text.length - size))
  const end = start + size
  return `${start > 0 ? '…' : ''}${text.slice(start, end).toWellFormed()}${end < text.length ? '…' : ''}`
}

export interface PlacedLine extends Line {
  /** The file, a colon and the line's number. */
  place: string
}

/** The lines of a file that say something: neither empty nor headings. */
export const writtenLines = (path: string, text: string): PlacedLine[] =>
  text
    .split('\n')
    .map((line, index) => ({ place: `${path}:${index + 1}`, line: line.trim() }))
    .filter(({ line }) => line !== '' && !line.startsWith('#'))
