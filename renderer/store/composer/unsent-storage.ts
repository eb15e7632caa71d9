// What the person wrote and nobody has got yet outlives the window: the main process keeps the words in a file, and the
// window's own storage the files that go with them.
import type { Clock } from '../../../bridge/clock.ts'
import type { Attachment } from '../../../bridge/records/chat.ts'
import type { AppState, QueuedMessage } from '../state.ts'
import type { KeptFiles } from './kept-files.ts'
import type { KeptWords, UnsentWords } from './unsent-words.ts'

export interface WindowStorage {
  words: {
    read(): Promise<string | null>
    keep(text: string): Promise<void>
  }
  files: KeptFiles
}

/** Beside the words, a file is named by its id alone. */
type Named = { id: string }
type Stored<Words> = { [Field in keyof Words]: Words[Field] extends Attachment[] ? Named[] : Words[Field] }
type StoredWords = Omit<KeptWords, 'attachments' | 'queues'> & {
  attachments: Record<string, Named[]>
  queues: Record<string, Stored<QueuedMessage>[]>
}

const SAVE_PAUSE_MS = 300
/** After a refusal, as of a full disk. */
const RETRY_PAUSE_MS = 5000

export function keepUnsent(
  { words, files }: WindowStorage,
  clock: Clock,
  unsent: UnsentWords,
  get: () => AppState,
  onChange: (listener: (now: AppState, before: AppState) => void) => void,
): void {
  const ids = new WeakMap<Attachment, string>()
  let isRead = false
  let waits = false
  let written = ''
  /** The ids of the files that are in their storage. */
  let stored = new Set<string>()
  let isTidy = false

  const fault = (error: unknown) =>
    console.warn('What was written and not sent could not be kept for the next window.', error)

  function saveAfter(ms: number) {
    if (waits) return
    waits = true
    clock.after(ms, save)
  }

  function tryAgain(error: unknown) {
    fault(error)
    saveAfter(RETRY_PAUSE_MS)
  }

  /** A file is written once, as soon as it is chosen: a window that closes has no time left for that. */
  function idOf(file: Attachment): string {
    const id = ids.get(file) ?? crypto.randomUUID()
    if (stored.has(id)) return id
    ids.set(file, id)
    stored.add(id)
    files.write(id, file).catch(error => {
      stored.delete(id)
      tryAgain(error)
    })
    return id
  }

  async function save() {
    waits = false
    if (!isRead) return
    const inUse = new Set<string>()
    const name = (chosen: Attachment[]) =>
      chosen.map(file => {
        const id = idOf(file)
        inUse.add(id)
        return { id }
      })
    const text = JSON.stringify(unsent.all(get()).map(kept => withFiles(kept, name)))
    if (text !== written) {
      written = text
      try {
        await words.keep(text)
      } catch (error) {
        written = ''
        return tryAgain(error)
      }
      // More has changed meanwhile and may use other files. It is saved soon, and the files are tidied then.
      if (waits) return
    }
    if (isTidy && stored.size === inUse.size) return
    isTidy = true
    stored = inUse
    files.keepOnly(inUse).catch(fault)
  }

  async function read() {
    const all: StoredWords[] = JSON.parse((await words.read()) ?? '[]')
    const wanted = new Set<string>()
    const note = (chosen: Named[]) => {
      for (const { id } of chosen) wanted.add(id)
      return chosen
    }
    for (const kept of all) withFiles(kept, note)
    const none = new Map<string, Attachment>()
    const lost = (error: unknown) => {
      fault(error)
      return none
    }
    const found = wanted.size === 0 ? none : await files.read([...wanted]).catch(lost)
    for (const [id, file] of found) ids.set(file, id)
    stored = new Set([...stored, ...found.keys()])
    return all.map(kept => withFoundFiles(kept, found))
  }

  unsent.restored = read()
    .then(kept => unsent.restore(kept))
    .catch(fault)
    .finally(() => {
      isRead = true
      save()
    })
  onChange((now, before) => {
    if (now.attachments !== before.attachments) Object.values(now.attachments).flat().forEach(idOf)
    saveAfter(SAVE_PAUSE_MS)
  })
  window.addEventListener('pagehide', save)
}

type WithFiles<File> = {
  attachments: Record<string, File[]>
  queues: Record<string, (Omit<QueuedMessage, 'attachments'> & { attachments: File[] })[]>
}

/** The same words with each list of files in another form. */
function withFiles<From, To, Words extends WithFiles<From>>(words: Words, change: (files: From[]) => To[]) {
  const { attachments, queues } = words
  return {
    ...words,
    attachments: mapped(attachments, change),
    queues: mapped(queues, queue => queue.map(message => ({ ...message, attachments: change(message.attachments) }))),
  }
}

/** A message without its files would be another one: when one is lost, the words wait in the composer again. */
function withFoundFiles(stored: StoredWords, found: Map<string, Attachment>): KeptWords {
  const fileOf = ({ id }: Named) => found.get(id)
  const isWhole = ({ attachments }: { attachments: Named[] }) => attachments.every(fileOf)
  const drafts = { ...stored.drafts }
  for (const [key, queue] of Object.entries(stored.queues)) {
    const torn = queue.filter(message => !isWhole(message)).map(({ text }) => text)
    if (torn.length > 0) drafts[key] = [...torn, drafts[key]].filter(Boolean).join('\n\n')
  }
  const queues = mapped(stored.queues, queue => queue.filter(isWhole))
  return withFiles({ ...stored, drafts, queues }, (named: Named[]) => named.flatMap(file => fileOf(file) ?? []))
}

const mapped = <From, To>(record: Record<string, From>, change: (value: From) => To): Record<string, To> =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]))
