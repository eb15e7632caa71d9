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
const ROOT = String.raw`(?:(?<![a-z0-9_~])[a-z]:[\\/]|(?<![a-z0-9_:/\\.~])/(?![/\\]))`
const BARE_PATH = String.raw`${ROOT}(?:[^\n\t"'<>|*?:;, ]| (?![/\\])){0,4096}?\.${EXTENSION}(?=[;:]|${DELIMITER})`
const QUOTED_PATH = String.raw`["'](${ROOT}[^\n"']{0,4096}\.${EXTENSION})["']`
const FILE_AUDIO = new RegExp(BARE_PATH, 'gi')
const QUOTED_AUDIO = new RegExp(QUOTED_PATH, 'gi')
const SAVED_FILE = new RegExp(`^(?:${QUOTED_PATH}|(${BARE_PATH}))`, 'i')
const SAVED_MARKER = /\b(?:audio|voice|speech|sound|file|output)\s+saved\s+(?:to|as|at)\s*:?\s*/gi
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
  const quoted = [...text.matchAll(QUOTED_AUDIO)]
  for (const [, path] of quoted) add('file', path!)
  for (const { 0: path, index } of text.matchAll(FILE_AUDIO)) {
    if (!quoted.some(({ 0: match, index: from }) => index >= from && index < from + match.length)) {
      add('file', path.trim())
    }
  }
  return [...found.values()].slice(0, MOST_SOURCES)
}

/** The one file that a text says was saved. */
export function savedAudio(result: string): string | undefined {
  if (!MENTIONS_AUDIO.test(result)) return
  const markers = [...result.matchAll(SAVED_MARKER)]
  for (const { 0: marker, index } of markers) {
    const [, quoted, bare] = SAVED_FILE.exec(result.slice(index + marker.length)) ?? []
    const path = quoted ?? bare
    if (path) return path.trim()
  }
  if (markers.length > 0) return
  const files = findAudio(result).filter(({ kind }) => kind === 'file')
  return files.length === 1 ? files[0]!.value : undefined
}
