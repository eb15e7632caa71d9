import { wordCounter, wordsOf } from '../../../ground/search-words.ts'

export interface Line {
  line: string
  /** What stands above it or names its file: it counts too, and less than the line itself. */
  about?: string
}

/** Whether the text names nothing that could be looked for, as "everything" and "that" do. */
export const isVague = (text: string) => wordsOf(text).length === 0

/** The lines with the most words of the query, the best first. One of common words alone ("What do you know?") finds all. */
export function closestLines<T extends Line>(lines: T[], query: string): T[] {
  const wanted = wordsOf(query)
  if (wanted.length === 0) return lines
  const count = wordCounter(wanted)
  const scored = lines.map(hit => {
    const own = count(hit.line)
    return { hit, own, score: hit.about && own < wanted.length ? count(`${hit.line}\n${hit.about}`) : own }
  })
  const best = scored.reduce((most, { score }) => Math.max(most, score), 0)
  return scored
    .filter(({ score }) => score > 0 && score >= best - 1)
    .sort((one, other) => other.score - one.score || other.own - one.own)
    .map(({ hit }) => hit)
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
