// Going through the whole vault. It waits for the disk at every step, so it belongs in a thread of its own.
import { lstatSync, readdirSync, readFileSync } from 'node:fs'
import { basename } from 'node:path/posix'
import { onTheClock } from '../../../ground/computers-zone.ts'
import { oneLine } from '../../../ground/cut-text.ts'
import { comparable, matchFor } from '../../../ground/search-words.ts'
import { isNoteName, isSkipped, MAX_NOTE_BYTES } from './note-path.ts'

const MAX_FILES = 20_000
const MAX_DEPTH = 20
const LISTED = 15
/** For a word in a note's name; as often as this, a word counts in its text. */
const FULL_SCORE = 5

interface Note {
  /** From the vault, with "/" between its parts. */
  path: string
  mtime: number
  size: number
}

interface Found {
  note: Note
  score: number
}

function orNothing<Result>(read: () => Result): Result | undefined {
  try {
    return read()
  } catch {
    return undefined
  }
}

function listNotes(vault: string): Note[] {
  const notes: Note[] = []
  function enter(folder: string, depth: number): void {
    if (depth > MAX_DEPTH || notes.length >= MAX_FILES) return
    for (const entry of orNothing(() => readdirSync(`${vault}/${folder}`, { withFileTypes: true })) ?? []) {
      if (entry.name.startsWith('.') || isSkipped(entry.name)) continue
      const path = `${folder}${entry.name}`
      if (entry.isDirectory()) enter(`${path}/`, depth + 1)
      else if (isNoteName(entry.name)) {
        const found = orNothing(() => lstatSync(`${vault}/${path}`))
        if (found?.isFile()) notes.push({ path, mtime: found.mtimeMs, size: found.size })
      }
    }
  }
  enter('', 0)
  return notes
}

export function searchVault(vault: string, query: string): string {
  // What no name can hold stands between words: “Soup: leek” is the note "Soup- leek.md".
  const words = comparable(query)
    .split(/[\s"*:<>?|]+/)
    .filter(Boolean)
  if (words.length === 0) return 'Give some words to search for.'
  const matches: Found[] = []
  for (const { note, text } of notesWithText(vault)) {
    const [name, plain] = [comparable(note.path), comparable(text)]
    const scores = words.map(word => (name.includes(word) ? FULL_SCORE : 0) + occurrences(plain, word))
    if (!scores.includes(0)) matches.push({ note, score: scores.reduce((sum, score) => sum + score) })
  }
  // Else a companion takes these for all of them.
  const more = matches.length > LISTED ? `\n(And ${matches.length - LISTED} more. Further words find fewer.)` : ''
  if (matches.length > 0) return listed(vault, matches, query) + more
  const closest = closestNotes(vault, query)
  return `No notes match "${query}".${closest.length > 0 ? ` These have some of it:\n${listed(vault, closest, query)}` : ''}`
}

/** A companion often asks with more words than the note has. */
function closestNotes(vault: string, query: string): Found[] {
  const match = matchFor(query)
  const looks = [...notesWithText(vault)].flatMap(({ note, text }) => {
    const look = match.look(`${note.path}\n${text}`)
    return look ? { note, look } : []
  })
  return looks.map(({ note, look }) => ({ note, score: match.weigh(look) }))
}

function* notesWithText(vault: string) {
  for (const note of listNotes(vault)) {
    const text = textOf(vault, note)
    if (text !== undefined) yield { note, text }
  }
}

const textOf = (vault: string, { path, size }: Note) =>
  size > MAX_NOTE_BYTES ? '' : orNothing(() => readFileSync(`${vault}/${path}`, 'utf8'))

const partAt = (text: string, at: number) => text.slice(Math.max(0, at - 60), at + 140)

/** Each with the place where most of the query stands together: a small model doesn't get the whole of a long note. */
function listed(vault: string, notes: Found[], query: string): string {
  const { placeIn } = matchFor(query)
  const best = notes.sort((a, b) => b.score - a.score).slice(0, LISTED)
  const lines = best.map(({ note }) => {
    const text = textOf(vault, note) ?? ''
    const at = placeIn(text)
    return at < 0 ? `- ${note.path}` : `- ${note.path}\n  …${snippetOf(partAt(text, at))}…`
  })
  return lines.join('\n')
}

/** Its ends may have cut through a character that takes two. */
const snippetOf = (around: string) => oneLine(around.toWellFormed())

function occurrences(text: string, word: string): number {
  let count = 0
  for (let at = text.indexOf(word); at >= 0 && count < FULL_SCORE; at = text.indexOf(word, at + word.length)) count++
  return count
}

/** Of "Lists/shopping" and "[[Shopping]]". */
const nameIn = (path: string) =>
  comparable(basename(path).replace(/\.md$/i, '')).replace(/[^\p{L}\p{M}\p{N}]/gu, '') || basename(path)

/** Links name a note without its folder, and so do companions. */
export function namesakesOf(vault: string, missing: string): string {
  const others = listNotes(vault).filter(({ path }) => nameIn(path) === nameIn(missing))
  const places = others.slice(0, LISTED).map(({ path }) => path)
  return places.length > 0 ? ` There is ${places.join(', ')}.` : ''
}

export function recentNotes(vault: string): string {
  const newest = listNotes(vault)
    .sort((a, b) => b.mtime - a.mtime)
    .slice(0, LISTED)
  return (
    newest.map(({ path, mtime }) => `- ${path} (changed ${onTheClock(mtime)})`).join('\n') ||
    'The vault has no notes yet.'
  )
}
