// A failure in the log names the lines of the source in place of the bundle's.
import { readFileSync } from 'node:fs'
import { SourceMap } from 'node:module'
import { fileURLToPath } from 'node:url'

const BUNDLED = /(file:\/\/\S{1,1000}?\.js):(\d+):(\d+)/g

/** Read with the first failure: a start needs none of them. */
const maps = new Map<string, SourceMap | undefined>()

function mapOf(bundle: string): SourceMap | undefined {
  if (!maps.has(bundle)) {
    try {
      maps.set(bundle, new SourceMap(JSON.parse(readFileSync(`${fileURLToPath(bundle)}.map`, 'utf8'))))
    } catch {
      // Installed packages come without a source map.
      maps.set(bundle, undefined)
    }
  }
  return maps.get(bundle)
}

export const withSourceLines = (text: string): string =>
  text.replace(BUNDLED, (place, bundle: string, line, column) => {
    const origin = mapOf(bundle)?.findOrigin(Number(line), Number(column))
    if (!origin || !('fileName' in origin)) return place
    return `${origin.fileName.replace(/^(\.\.\/)+/, '')}:${origin.lineNumber}:${origin.columnNumber}`
  })
