import type { Attachment } from '../../../bridge/records/chat.ts'

/** Files are too large for the storage that holds the words, so they have one of their own. */
export interface KeptFiles {
  write(id: string, file: Attachment): Promise<void>
  /** Those that are there. */
  read(ids: string[]): Promise<Map<string, Attachment>>
  /** Drops every other one. */
  keepOnly(ids: ReadonlySet<string>): Promise<void>
}

const FILES = 'files'

export function filesOfThisWindow(): KeptFiles {
  let opened: Promise<IDBDatabase> | undefined

  async function open(): Promise<IDBDatabase> {
    const request = indexedDB.open('tallowmere', 1)
    request.onupgradeneeded = () => request.result.createObjectStore(FILES)
    const database = await answerTo(request)
    // The browser closes it by itself, as on a full disk: then it has to be opened again.
    database.onclose = closed
    return database
  }

  const closed = () => {
    opened = undefined
  }

  async function files(mode: IDBTransactionMode): Promise<IDBObjectStore> {
    opened ??= open()
    opened.catch(closed)
    return (await opened).transaction(FILES, mode).objectStore(FILES)
  }

  return {
    async write(id, file) {
      await answerTo((await files('readwrite')).put(file, id))
    },
    async read(ids) {
      const stored = await files('readonly')
      const found = await Promise.all(ids.map(async id => [id, await answerTo<Attachment>(stored.get(id))] as const))
      return new Map(found.filter(([, file]) => file !== undefined))
    },
    async keepOnly(ids) {
      const stored = await files('readwrite')
      const all = await answerTo(stored.getAllKeys())
      await Promise.all(all.filter(id => !ids.has(String(id))).map(id => answerTo(stored.delete(id))))
    },
  }
}

const answerTo = <Value>(request: IDBRequest<Value>) =>
  new Promise<Value>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
