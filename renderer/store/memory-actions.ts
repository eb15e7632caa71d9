/*
 * Keeps the selected companion's memory files in the store, and saves or deletes them over the
 * bridge. A shared count of reads orders everything: each load raises it, and loads, status checks
 * and finished reviews apply their result only if it hasn't moved since. While sync is paused the
 * files stay readable, but saving and deleting are refused until a read or check brings an
 * overview without the pause. A save checks its destination, writes, clears up a lost answer and
 * then reloads.
 */
import type { MemoryFile, MemoryOverview, MemoryStatus } from '../../bridge/requests/memory.ts'
import type { MemoryActions, MemorySaveTarget } from './actions.ts'
import { refusalOf, requestFailure } from './request-failure.ts'
import { isReady } from './sending/queue-holds.ts'
import type { ShownMemory } from './state.ts'
import type { StoreTools } from './store-tools.ts'

const STATUS_UNAVAILABLE =
  'Safe local status is unavailable. Check the connection and try again; memory remains read-only.'

/**
 * A status that is missing here is told as DIRTY, except `clean`, which is handled before the
 * lookup.
 */
const LOCAL_STATUS: Partial<Record<MemoryStatus['status'], string>> = {
  review_blocked:
    'A reviewed save has an unresolved or unreadable receipt. Check its outcome and Git history; memory remains read-only. Do not repeat the save.',
  conflict:
    'A Git conflict or unfinished operation needs review. Resolve it while preserving existing work, then check again.',
  busy: 'Memory is in use or a Git lock remains. Wait for active work to finish, then check again.',
}
const DIRTY =
  'Local memory has uncommitted changes. Their ownership cannot be assumed; review and commit only owned work with validation and hooks, then check again.'

/** For how long a save that was cut off is looked for. */
const LOOK_AGAIN_MS = 500
/**
 * With 500 ms after each look, 30 looks take about 15 seconds, plus the time the reads need.
 */
const LOOKS = 30

const READ_ONLY = 'Memory is read-only while sync is paused.'
const GONE = 'This memory file no longer exists. Your edit has not been saved.'

const notSaved = (failure: unknown) => new Error(`${requestFailure(failure)} Your edit has not been saved.`)

/**
 * Without a target only the pause is checked, since the path may be a new file. With one, a memory
 * that is null counts as a file that is gone.
 */
function checkWritable(memory: MemoryOverview | null, target: MemorySaveTarget | undefined) {
  if (memory?.syncPaused) throw new Error(READ_ONLY)
  if (target && !memory?.files.some(({ path }) => path === target.file.path)) throw new Error(GONE)
}

const sameFile = (a: MemoryFile, b: MemoryFile) =>
  (['path', 'system', 'description', 'content', 'size', 'kind'] as const).every(field => a[field] === b[field]) &&
  a.references.join('\n') === b.references.join('\n')

/** The list that is shown already when nothing in it has changed: a new one has the globe built anew. */
function keptIfSame(shown: MemoryFile[] | undefined, read: MemoryFile[]): MemoryFile[] {
  // Compares by position, so the same files in another order give the new list.
  return shown?.length === read.length && read.every((file, index) => sameFile(file, shown[index]!)) ? shown : read
}

export function memoryActions({ bridge, clock, get, set, sameCompanion }: StoreTools): MemoryActions {
  let reads = 0
  /** The newest read, while it runs. */
  let reading: { isCurrent(): boolean; again?: true } | null = null
  const checks = new Map<string, Promise<void>>()

  const empty = (agentId: string): ShownMemory => ({
    agentId,
    enabled: true,
    files: [],
    loading: false,
    error: null,
  })

  const change = (fields: Partial<ShownMemory>) =>
    set(({ memory }) => (memory ? { memory: { ...memory, ...fields } } : {}))

  // Notes the count without raising it: a load that starts meanwhile outdates this check, but a
  // check never outdates a load.
  async function check(agentId: string) {
    const sameOne = sameCompanion()
    const read = reads
    const current = () => sameOne() && reads === read
    change({ checking: true, localStatus: 'Checking local Git state…' })
    try {
      const { status, overview } = await bridge.checkMemoryStatus(agentId)
      if (!current()) return
      // Clean counts only together with an overview that isn't paused itself. Otherwise the throw
      // leads to the catch below, and memory stays read-only.
      if (status !== 'clean') change({ checking: false, localStatus: LOCAL_STATUS[status] ?? DIRTY })
      else if (overview && !overview.syncPaused) set({ memory: { ...empty(agentId), ...overview } })
      else throw new Error(STATUS_UNAVAILABLE)
    } catch {
      if (current()) change({ checking: false, localStatus: STATUS_UNAVAILABLE })
    }
  }

  /** A runtime that dies may have written the file all the same, which shows once it is back. */
  async function settleDoubt(failure: unknown, isWritten: () => Promise<boolean>): Promise<void> {
    // Returns only if the file turns out to be written; every other end throws. A failure whose
    // outcome is known is passed on at once.
    const { outcome, message } = refusalOf(failure)
    if (outcome !== 'unknown') throw failure
    for (let look = 0; look < LOOKS; look++) {
      // Null means that it can't be told yet, because the runtime isn't ready or the read failed,
      // and leads to another look. True and false both settle it.
      const written = isReady(get()) ? await isWritten().catch(() => null) : null
      if (written) return
      if (written === false) throw notSaved(failure)
      await new Promise<void>(resolve => void clock.after(LOOK_AGAIN_MS, resolve))
    }
    throw new Error(`${message} It isn't known whether your edit has been saved.`)
  }

  return {
    async loadMemory() {
      const { agentId, memory } = get()
      if (!agentId) return
      // Another companion's files are never shown while this one's load.
      const previous = memory?.agentId === agentId ? memory : null
      const sameOne = sameCompanion()
      const read = ++reads
      const current = () => sameOne() && reads === read
      const own: typeof reading = { isCurrent: current }
      reading = own
      set({ memory: { ...(previous ?? empty(agentId)), loading: true, error: null } })
      try {
        const overview = await bridge.listMemory(agentId)
        const files = keptIfSame(previous?.files, overview.files)
        // Starting from `empty` drops what the last state had beyond the overview, such as
        // `localStatus`.
        if (current()) set({ memory: { ...empty(agentId), ...overview, files } })
      } catch {
        if (!current()) return
        const unavailable = { ...empty(agentId), error: 'Memory is unavailable right now. Try refreshing.' }
        // Built from the state before this read, so a paused copy keeps its files when the read
        // fails. Any other memory is emptied.
        const paused = previous?.syncPaused && {
          ...previous,
          loading: false,
          checking: false,
          error: null,
          localStatus: STATUS_UNAVAILABLE,
        }
        set({ memory: paused || unavailable })
      } finally {
        // A newer read may have taken this place already, and its entry must stay.
        if (reading === own) reading = null
        if (own.again && current()) void get().loadMemory()
      }
    },

    reloadMemory() {
      // Only sets a flag on the running read. However many news come, one more read follows, and
      // it starts after the last of them.
      if (reading?.isCurrent()) reading.again = true
      else void get().loadMemory()
    },

    async recheckMemory() {
      const { agentId, backendEpoch, memory } = get()
      if (!agentId || !memory?.syncPaused || memory.loading) return
      // The epoch is part of the key, so a check begun on an earlier backend isn't reused for the
      // same companion.
      const key = `${backendEpoch}:${agentId}`
      const running = checks.get(key) ?? check(agentId).finally(() => checks.delete(key))
      checks.set(key, running)
      await running
    },

    async saveMemoryFile(path, content, target) {
      const { agentId } = get()
      if (!agentId) throw new Error('No agent is selected.')
      const current = sameCompanion()
      // Runs before and after the fresh read, because the companion or the pause may change during
      // the wait.
      const checkTarget = () => {
        const here = !target || (target.agentId === agentId && target.file.path === path)
        if (!current() || !here) throw new Error('The memory destination changed. Your edit has not been saved.')
        checkWritable(get().memory, target)
      }
      checkTarget()
      if (target) {
        // The list in the store may be out of date, so the target is looked for in a new one
        // before anything is written.
        const fresh = await bridge.listMemory(agentId).catch(failure => {
          throw notSaved(failure)
        })
        checkTarget()
        checkWritable(fresh, target)
      }
      try {
        await bridge.writeMemoryFile(agentId, path, content, ...(target ? [target.original] : [null]))
      } catch (failure) {
        // The file counts as written only if it now holds exactly the text that was sent.
        await settleDoubt(failure, async () => (await bridge.readMemoryFile(agentId, path)) === content)
      }
      // If another companion was chosen meanwhile, the save still stands and only the reload is
      // left out.
      if (current()) await get().loadMemory()
    },

    async deleteMemoryFile(path) {
      const { agentId, memory } = get()
      if (!agentId) return
      if (memory?.syncPaused) throw new Error(READ_ONLY)
      const current = sameCompanion()
      await bridge.deleteMemoryFile(agentId, path)
      if (current()) await get().loadMemory()
    },

    memoryRequestRevision: () => reads,

    acceptMemorySave({ state, clean, overview, message }, { revision, memory }) {
      // Applies only if neither the memory object nor the count has changed since the caller noted
      // them; otherwise newer state would be overwritten.
      if (!memory || memory !== get().memory || revision !== reads) return
      if (state === 'local_saved' && overview) set({ memory: { ...empty(memory.agentId), ...overview } })
      // Other notes that are still to be saved lock no memory that was open before.
      else if (state === 'local_saved' && !clean && !memory.syncPaused) get().reloadMemory()
      else change({ syncPaused: true, localStatus: message })
    },
  }
}
