// What the person wrote and nobody has got yet outlives the window: it is kept in the window's own storage too.
import type { Clock } from '../../../bridge/clock.ts'
import type { AppState } from '../state.ts'
import type { KeptWords, UnsentWords } from './unsent-words.ts'

export type WindowStorage = Pick<Storage, 'getItem' | 'setItem'>

const STORAGE_KEY = 'tallowmere.unsentWords'
const SAVE_PAUSE_MS = 300
/** Characters of files that are written while the person goes on typing. The storage itself holds some megabytes. */
const FILES_LIMIT = 1_000_000

export function keepUnsent(
  storage: WindowStorage,
  clock: Clock,
  unsent: UnsentWords,
  get: () => AppState,
  onChange: (listener: () => void) => void,
): void {
  unsent.restore(readKept(storage))
  let waits = false
  let written = ''
  function save() {
    waits = false
    const all = unsent.all(get())
    const text = JSON.stringify(filesOf(all) > FILES_LIMIT ? all.map(withoutFiles) : all)
    if (text === written) return
    written = text
    try {
      storage.setItem(STORAGE_KEY, text)
    } catch (error) {
      console.warn('What was written and not sent could not be kept for the next window.', error)
    }
  }
  onChange(() => {
    if (waits) return
    waits = true
    clock.after(SAVE_PAUSE_MS, save)
  })
  window.addEventListener('pagehide', save)
}

function filesOf(kept: KeptWords[]): number {
  const files = kept.flatMap(({ attachments, queues }) => [
    ...Object.values(attachments).flat(),
    ...Object.values(queues).flatMap(queue => queue.flatMap(message => message.attachments)),
  ])
  return files.reduce((total, file) => total + (file.kind === 'text' ? file.text : file.data).length, 0)
}

/** A message without its files would be another one. */
const withoutFiles = ({ queues, ...kept }: KeptWords): KeptWords => ({
  ...kept,
  attachments: {},
  queues: Object.fromEntries(
    Object.entries(queues).map(([key, queue]) => [key, queue.filter(({ attachments }) => attachments.length === 0)]),
  ),
})

function readKept(storage: WindowStorage): KeptWords[] {
  try {
    const kept = JSON.parse(storage.getItem(STORAGE_KEY) ?? '[]')
    return Array.isArray(kept) ? kept : []
  } catch {
    return []
  }
}
