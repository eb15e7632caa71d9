// What the person wrote and nobody has got yet outlives the window: it is kept in the window's own storage too.
import type { Clock } from '../../bridge/clock.ts'
import type { AppState } from './state.ts'
import type { KeptWords, UnsentWords } from './unsent-words.ts'

export type WindowStorage = Pick<Storage, 'getItem' | 'setItem'>

const STORAGE_KEY = 'tallowmere.unsentWords'
const SAVE_PAUSE_MS = 300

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
    const kept = unsent.all(get())
    const text = JSON.stringify(kept)
    if (text === written) return
    written = text
    write(storage, text) || write(storage, JSON.stringify(kept.map(withoutFiles)))
  }
  onChange(() => {
    if (waits) return
    waits = true
    clock.after(SAVE_PAUSE_MS, save)
  })
  window.addEventListener('pagehide', save)
}

function write(storage: WindowStorage, text: string): boolean {
  try {
    storage.setItem(STORAGE_KEY, text)
    return true
  } catch {
    return false
  }
}

/** The storage holds some megabytes. A message without its files would be another one. */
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
