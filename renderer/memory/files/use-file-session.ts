// The state of the "Files" tab and all that can be done in it. It belongs to the screen, so it outlasts a look at the globe.
import { useCallback, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { withBeginning } from '../../../ground/notes/note-beginning.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { isReady } from '../../store/sending/queue-holds.ts'
import type { ShownMemory } from '../../store/state.ts'
import { useAppStore, useBridge, useStoreApi } from '../../store/use-app-store.tsx'
import { useIsShown } from '../../ui/use-is-shown.ts'
import { type FileMode, isUnsaved, isWriting, type NewMode, type Target, targetOf, VIEW } from './file-mode.ts'
import { forgetSavedDraft, keepDraft, keptDraft } from './kept-draft.ts'
import { clashingPath, INDEX, inItsFolder, newFilePath, withHeader } from './memory-paths.ts'

/**
 * Holds the mode, the selection, the open questions and the last error for one companion's files,
 * and offers the actions on them. Editing and history begin without their data; an effect reads it
 * and puts the filled mode in place. Ways out of a mode pass through `leave`, which holds them
 * back while text is unsaved, and writes pass through `run`, which lets one through at a time.
 * Late answers are compared with the present mode, so they don't disturb a person who has moved
 * on.
 */
const NO_FILES: MemoryFile[] = []

export type FileSession = ReturnType<typeof useFileSession>

export function useFileSession(agentId: string | null, memory: ShownMemory | null) {
  const bridge = useBridge()
  const store = useStoreApi()
  const isListed = useAppStore(({ agents }) => agents.some(({ id }) => id === agentId))
  // Read at the first render only: another `agentId` in a later render would not bring in that
  // companion's draft.
  const [mode, setMode] = useState(() => (agentId ? keptDraft(agentId) : VIEW))
  const [selected, setSelected] = useState(targetOf(mode)?.file.path ?? null)
  const isShown = useIsShown()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  /** The file whose deletion waits for a second click. */
  const [doomed, setDoomed] = useState<string | null>(null)
  /** The navigation that waits for "Discard your changes?". */
  const [held, setHeld] = useState<(() => void) | null>(null)

  const files = memory?.files ?? NO_FILES
  const paused = memory?.syncPaused === true
  const ready = useAppStore(isReady)
  // A list that is read again, as after each note the companion takes, leaves the buttons alone: a click would be lost.
  const isRead = !!memory && !(memory.loading && files.length === 0)
  const canWrite = ready && isRead && memory.enabled && !memory.error && !paused && isListed
  const listed = (path: string | null) => files.find(file => file.path === path)
  const target = targetOf(mode)
  const targetMissing = target !== null && !listed(target.file.path)
  // The target of the mode wins, even when its file has gone from the list. After it come the
  // selection, the index at the root and the first file; with an empty list and no target it is
  // undefined.
  const shown = target?.file ?? listed(selected) ?? listed(INDEX) ?? files[0]

  // Set while rendering, so React renders again before anything is painted, and a question about
  // one file never shows beside another. Each condition has to be false after its own change, or
  // the rendering would not end.
  if (doomed !== null && (paused || doomed !== shown?.path)) setDoomed(null)
  if (paused && target && !isWriting(mode)) setMode(VIEW)

  /** For what happens later, and for what must stay the same function while the person types. */
  const latestMode = useRef(mode)
  // A layout effect runs before the browser paints, so whatever is clicked or answered later finds
  // the mode on screen in the ref.
  useLayoutEffect(() => {
    latestMode.current = mode
    if (agentId) keepDraft(agentId, mode)
  }, [agentId, mode])

  /** Every way out of the present mode: with unsaved text the person is asked first. */
  const leave = useCallback((navigation: () => void) => {
    function navigate() {
      setError(null)
      setDoomed(null)
      navigation()
    }
    // React calls a function given to a setter as an updater, so the navigation is wrapped in
    // another function. Without that it would run here, before the person has answered.
    if (isUnsaved(latestMode.current)) setHeld(() => navigate)
    else navigate()
  }, [])

  // Asks nothing and drops the present mode; `choose` is the same step by way of `leave`.
  const open = useCallback((path: string) => {
    setSelected(path)
    setMode(VIEW)
  }, [])
  const choose = useCallback((path: string) => leave(() => open(path)), [leave, open])

  async function filled(waiting: Target): Promise<FileMode> {
    const { path, kind } = waiting.file
    // A picture's bytes are no text to show or compare.
    const text = kind === 'image' ? '' : bridge.readMemoryFile(waiting.agentId, path)
    // Both fields wait for the same promise, so the file is read once and the draft starts out
    // equal to the original.
    if (mode.name === 'edit') return { ...mode, original: await text, draft: await text }
    const [commits, current] = await Promise.all([bridge.listMemoryHistory(waiting.agentId, path), text])
    return { name: 'history', target: waiting, commits, current, sha: null, content: null }
  }

  // Null means not read yet. An empty file gives '', which counts as read.
  const waitsForData = mode.name === 'edit' ? mode.original === null : mode.name === 'history' && !mode.commits
  // The effect depends on this very object. Filling the mode turns it to null and ends the wait;
  // starting again makes a new target, and so a new read.
  const waiting = waitsForData && !paused && !targetMissing ? target : null
  const fill = useEffectEvent(filled)
  useEffect(() => {
    if (!waiting) return
    let wanted = true
    fill(waiting).then(
      next => wanted && setMode(next),
      failure => {
        if (!wanted) return
        setError(requestFailure(failure))
        setMode(VIEW)
      },
    )
    // Runs when the target changes or the screen goes, so a late answer can't put back a mode that
    // was left.
    return () => {
      wanted = false
    }
  }, [waiting])

  async function pickVersion(sha: string) {
    if (mode.name !== 'history' || targetMissing) return
    const { path, kind } = mode.target.file
    // If version A is picked and then B, A's answer finds B's `sha` in the mode and is dropped.
    const isChosen = (now: FileMode) => now.name === 'history' && now.target === target && now.sha === sha
    setError(null)
    setMode({ ...mode, sha, content: kind === 'image' ? '' : null })
    if (kind === 'image') return
    try {
      const content = await bridge.readMemoryFileAt(mode.target.agentId, path, sha)
      setMode(now => (isChosen(now) ? { ...now, content } : now))
    } catch (failure) {
      if (!isChosen(latestMode.current)) return
      setError(requestFailure(failure))
      setMode(now => (isChosen(now) ? { ...now, sha: null } : now))
    }
  }

  /** The follow-up is left out for a person who has gone on to something else meanwhile. */
  async function run(action: () => Promise<void>, followUp: () => void) {
    // `canWrite` and `busy` date from the render that made this function, so the companion and the
    // pause are asked of the store once more.
    const now = store.getState()
    if (!canWrite || busy || now.agentId !== agentId || now.memory?.syncPaused) return
    setBusy(true)
    setError(null)
    try {
      await action()
      if (agentId) forgetSavedDraft(agentId, mode)
      // With a target, that same target must still be at hand. Without one, as for a new file, the
      // mode object itself must be unchanged.
      if (target ? targetOf(latestMode.current) === target : latestMode.current === mode) followUp()
    } catch (failure) {
      setError(requestFailure(failure))
      if (!isShown()) store.getState().setNotice(`That wasn't saved: ${requestFailure(failure)}`)
    }
    setBusy(false)
  }

  const { saveMemoryFile, deleteMemoryFile } = store.getState()
  const view = () => setMode(VIEW)

  function create({ path: typed, description, draft }: NewMode) {
    const paths = files.map(file => file.path)
    // The folder is settled before the comparison: with a folder "People" there, "people/ben"
    // becomes "People/ben.md", and that is what is checked against the list.
    const path = inItsFolder(paths, newFilePath(typed))
    const clash = clashingPath(paths, path)
    if (clash === path) return setError(`${path} already exists.`)
    if (clash) {
      return setError(
        `${clash} already exists, and on this computer ${path} would be the same file. Choose another name.`,
      )
    }
    void run(
      () => saveMemoryFile(path, withHeader(path, description, draft)),
      () => open(path),
    )
  }

  function begin(next: (target: Target) => FileMode) {
    if (agentId && shown) leave(() => setMode(next({ agentId, file: shown })))
  }

  return {
    memory,
    files,
    paused,
    canWrite,
    mode,
    shown,
    targetMissing,
    busy,
    error,
    confirmsDelete: doomed !== null,
    asksToDiscard: held !== null,

    leave,
    open,
    choose,
    pickVersion,
    /** For what is typed. */
    setMode,
    cancel: () => leave(view),
    startNew: () => leave(() => setMode({ name: 'new', path: '', description: '', draft: '' })),
    startEdit: () => begin(target => ({ name: 'edit', target, original: null, draft: '' })),
    startHistory: () =>
      begin(target => ({ name: 'history', target, commits: null, current: '', sha: null, content: null })),
    keepEditing: () => setHeld(null),
    // `held` is the value from this render, so clearing the state doesn't take it away from the
    // last line. It runs after `view`, so a mode set by the navigation wins.
    discard() {
      setHeld(null)
      view()
      // The screen may be gone before it's drawn again.
      if (agentId) keepDraft(agentId, VIEW)
      held?.()
    },
    save() {
      if (mode.name === 'new') create(mode)
      // Until the original has arrived the draft is only a placeholder, and saving it would
      // replace the file's text.
      if (mode.name !== 'edit' || mode.original === null) return
      const { target, original, draft } = mode
      const content = withBeginning(draft, original)
      void run(() => saveMemoryFile(target.file.path, content, { ...target, original }), view)
    },
    restore() {
      if (mode.name !== 'history' || mode.content === null) return
      const { target, content } = mode
      void run(() => saveMemoryFile(target.file.path, content, target), view)
    },
    askToDelete: (asks: boolean) => setDoomed(asks ? (shown?.path ?? null) : null),
    confirmDelete() {
      if (doomed === null) return
      void run(
        () => deleteMemoryFile(doomed),
        () => {
          // Clears the selection only if it is still the deleted file, so that `shown` falls back
          // to the index.
          setSelected(path => (path === doomed ? null : path))
          setDoomed(null)
        },
      )
    },
  }
}
