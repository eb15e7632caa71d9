// Finds what can be played in the text that a tool gave back.
export interface AudioSource {
  kind: 'data' | 'url' | 'file'
  value: string
}

const MOST_SOURCES = 6

const EXTENSION = '(?:mp3|wav|ogg|oga|opus|m4a|aac|flac|webm)'
const DELIMITER = `[\\s"'<>),.]|$`
const DATA = /data:audio\/[a-z0-9.+-]+;base64,[a-z0-9+/=]+/gi
const URL = /https?:\/\/[^\s"'<>)\]]+/gi
const URL_AUDIO = new RegExp(`^.+?\\.${EXTENSION}(?:\\?.*)?(?=${DELIMITER})`, 'i')
/** Where a path from the root of a disk begins: never inside a word, a web address or a relative path. */
const DRIVE = String.raw`(?<![a-z0-9_~])[a-z]:[\\/]`
const TOP = String.raw`(?<![a-z0-9_:/\\.~])/(?![/\\])`
const ENDING = String.raw`\.${EXTENSION}(?=[;:]|${DELIMITER})`
/** Not the one in "l'été". */
const QUOTE = String.raw`(?<=^|[\s"(:=])'|'(?=$|[\s").,;:])`
const BREAK = String.raw`[\n\t"<>|*?:;,]| (?=[/\\])|${QUOTE}`
const PATH_PIECE = new RegExp(`(${DRIVE})|(${TOP})|(${ENDING})|${BREAK}`, 'gi')
const QUOTED_AUDIO = new RegExp(String.raw`(["'])((?:${DRIVE}|${TOP})(?:(?!\1)[^\n])*\.${EXTENSION})\1`, 'gi')
const SAVED_MARKER = /\b(?:audio|voice|speech|sound|file|output)\s+saved\s+(?:to|as|at)\s*:?\s*/gi
const MARK = '\0'
const MENTIONS_AUDIO = new RegExp(`data:audio/|\\.${EXTENSION}`, 'i')

export function findAudio(text: string | null | undefined): AudioSource[] {
  // Most results have none, and the patterns for paths are slow.
  if (!text || !MENTIONS_AUDIO.test(text)) return []
  const found = new Map<string, AudioSource>()
  const add = (kind: AudioSource['kind'], value: string) => found.has(value) || found.set(value, { kind, value })
  for (const [value] of text.matchAll(DATA)) add('data', value)
  for (const [address] of text.matchAll(URL)) {
    // Several may stand together with only a comma between them.
    for (const piece of address.split(/,(?=https?:\/\/)/i)) {
      const [value] = URL_AUDIO.exec(piece) ?? []
      if (value) add('url', value)
    }
  }
  for (const { 2: path } of text.matchAll(QUOTED_AUDIO)) add('file', path!)
  for (const { path } of barePaths(text.replace(QUOTED_AUDIO, '"'))) add('file', path)
  return [...found.values()].slice(0, MOST_SOURCES)
}

/** In one pass: a pattern for the whole path would look far ahead from each slash of a long text. */
function* barePaths(text: string): Generator<{ path: string; index: number }> {
  let start: number | undefined
  for (const { index, 0: piece, 1: drive, 2: top, 3: ending } of text.matchAll(PATH_PIECE)) {
    if (top) start ??= index
    else {
      if (ending && start !== undefined) yield { path: text.slice(start, index + piece.length), index: start }
      start = drive ? index : undefined
    }
  }
}

/** The one file that a text says was saved. */
export function savedAudio(result: string): string | undefined {
  if (!MENTIONS_AUDIO.test(result)) return
  const marked = result.replace(SAVED_MARKER, `<${MARK}`)
  if (marked !== result) {
    const quoted = [...marked.matchAll(QUOTED_AUDIO)].map(({ 2: path, index }) => ({ path: path!, index }))
    const named = [...quoted, ...barePaths(marked)].filter(({ index }) => marked[index - 1] === MARK)
    return named.sort((a, b) => a.index - b.index)[0]?.path
  }
  const files = findAudio(result).filter(({ kind }) => kind === 'file')
  return files.length === 1 ? files[0]!.value : undefined
}
