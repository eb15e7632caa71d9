// How the person has arranged the file list.
import { parseJson } from '../../../ground/parse-json.ts'
import { remember, remembered } from '../../ui/remembered.ts'

/**
 * Keeps the width of the file list and its collapsed folders as JSON, each under its own key with
 * a loader and a saver. The loaders test the type of what comes back and fall back to the usual
 * width or an empty set.
 */
const COLLAPSED_KEY = 'tallowmere:memoryCollapsedFolders'
const WIDTH_KEY = 'tallowmere:memoryFilesWidth'

export const NARROWEST = 180
export const WIDEST = 640
const USUAL_WIDTH = 260

const stored = (key: string) => parseJson(remembered(key) ?? '')
const store = (key: string, value: unknown) => remember(key, JSON.stringify(value))

export const clampWidth = (width: number) => Math.min(WIDEST, Math.max(NARROWEST, Math.round(width)))

export function loadWidth(): number {
  const width = stored(WIDTH_KEY)
  // The limits are applied on loading: a stored 900 comes back as 640, but 0 as 260 and not as
  // 180.
  return typeof width === 'number' && width !== 0 ? clampWidth(width) : USUAL_WIDTH
}

export const saveWidth = (width: number) => store(WIDTH_KEY, width)

export function loadCollapsed(): ReadonlySet<string> {
  const folders = stored(COLLAPSED_KEY)
  return new Set(Array.isArray(folders) ? folders.filter(folder => typeof folder === 'string') : [])
}

export const saveCollapsed = (folders: ReadonlySet<string>) => store(COLLAPSED_KEY, [...folders])
