// Whoever is at the end of a chat follows it; whoever reads further up stays where they are.
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useAppStore, useStoreApi } from '../../store/use-app-store.tsx'
import { counted } from '../../ui/counted.ts'
import { announce } from '../../ui/keyboard/announce.ts'
import { focusedRow, openChat, openRows, openRunning, openScope } from '../open-chat.ts'
import { placeOfWords } from './found-words.ts'
import { isMessage } from './transcript-stretch.tsx'
import {
  firstRowInSight,
  readViewport,
  rememberViewport,
  restoreViewport,
  rowElement,
  type Viewport,
  viewportOf,
} from './viewports.ts'

/** Search hits that were brought into view: each is shown once, then the person scrolls. */
const shownHits = new WeakSet<object>()

/** What stood first when an earlier page was asked for, and where the person has read since. */
interface BeforeEarlier {
  first: string
  button: Element | null
  place: Pick<Viewport, 'top' | 'row'>
}

/** `filled` tells whether there is a transcript, and not a placeholder. */
export function useTranscriptScroll(filled: boolean) {
  const store = useStoreApi()
  const scroller = useRef<HTMLDivElement>(null)
  const content = useRef<HTMLDivElement>(null)
  const [following, setFollowingShown] = useState(true)
  const follows = useRef(true)
  /** By chat: who opens another one and comes back still waits for the page. */
  const held = useRef(new Map<string, BeforeEarlier>())
  const lastTop = useRef(0)
  const scope = useAppStore(openScope)
  const running = useAppStore(openRunning)
  const timesCalled = useAppStore(state => openChat(state).timesCalled)
  const rows = useAppStore(openRows)
  const passage = useAppStore(state => openChat(state).passage ?? null)
  const loading = useAppStore(state => (openChat(state).passage ?? openChat(state)).loading)
  const loaded = useAppStore(state => openChat(state).loaded)

  const setFollowing = useCallback((next: boolean) => {
    follows.current = next
    setFollowingShown(next)
  }, [])

  const toBottom = useCallback(() => {
    const element = scroller.current!
    element.scrollTop = element.scrollHeight
    lastTop.current = element.scrollTop
  }, [])

  const jumpToLatest = useCallback(() => {
    const { activeId, leavePassage } = store.getState()
    if (activeId) leavePassage(activeId)
    setFollowing(true)
    toBottom()
  }, [store, setFollowing, toBottom])

  function onScroll() {
    const element = scroller.current!
    const waiting = held.current.get(scope)
    if (waiting) waiting.place = placeIn(element)
    if (passage) return setFollowing(false)
    const viewport = readViewport(element)
    // What is written in the meantime moves the end away without anybody scrolling, and what shrinks moves the page.
    const isGone = lastTop.current > element.scrollHeight - element.clientHeight + 1
    setFollowing(viewport.atBottom || (follows.current && (viewport.top >= lastTop.current || isGone)))
    lastTop.current = viewport.top
    rememberViewport(scope, { ...viewport, atBottom: follows.current, timesCalled })
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: a placeholder and a transcript are different contents
  useEffect(() => {
    const observer = new ResizeObserver(() => follows.current && toBottom())
    observer.observe(scroller.current!)
    if (content.current) observer.observe(content.current)
    return () => observer.disconnect()
  }, [filled, toBottom])

  const before = useRef({ scope: '', running, timesCalled })
  useLayoutEffect(() => {
    const switched = scope !== before.current.scope
    const started = running && !before.current.running
    const called = timesCalled !== before.current.timesCalled
    before.current = { scope, running, timesCalled }
    if (!switched && !started && !called) return
    const left = started ? undefined : viewportOf(scope)
    if (!started && passage) setFollowing(false)
    else if (left && !left.atBottom && left.timesCalled === timesCalled) {
      setFollowing(false)
      restoreViewport(scroller.current!, left)
      lastTop.current = scroller.current!.scrollTop
    } else jumpToLatest()
  })

  // "Loading messages" goes from above the news, which moves the page up. With the earlier messages in the same frame, the
  // person would seem to have scrolled.
  useLayoutEffect(() => {
    if (loaded && follows.current) toBottom()
  }, [loaded, toBottom])

  function loadEarlier() {
    const { activeId, loadEarlier } = store.getState()
    if (!activeId || loading) return
    held.current.set(scope, {
      first: rows[0]?.key ?? '',
      button: document.activeElement,
      place: placeIn(scroller.current!),
    })
    setFollowing(false)
    void loadEarlier(activeId)
  }
  // biome-ignore lint/correctness/useExhaustiveDependencies: the page has come when rows or loading change
  useLayoutEffect(() => {
    const before = held.current.get(scope)
    if (!before || loading) return
    held.current.delete(scope)
    if (!follows.current) restoreViewport(scroller.current!, before.place)
    tellOfEarlier(before)
  }, [rows, loading])

  /** With the last page its button goes, and the keyboard is where reading goes on. */
  function tellOfEarlier({ first, button }: BeforeEarlier) {
    const came = rows.findIndex(({ key }) => key === first)
    if (came < 1) return
    announce(`${counted(rows.slice(0, came).filter(isMessage).length, 'earlier message')}.`)
    const next = rows.slice(came).find(isMessage)
    if (next && button?.isConnected === false) rowElement(scroller.current!, next.key)?.focus({ preventScroll: true })
  }

  useSearchHit(scroller, setFollowing)

  return { scroller, content, scope, following, onScroll, jumpToLatest, loadEarlier }
}

const placeIn = (scroller: Element) => ({ top: scroller.scrollTop, row: firstRowInSight(scroller) })

function useSearchHit(scroller: { current: Element | null }, setFollowing: (following: boolean) => void) {
  const focus = useAppStore(state => state.focus)
  const key = useAppStore(state => focusedRow(state)?.key)
  useEffect(() => {
    if (!focus || !key || shownHits.has(focus)) return
    setFollowing(false)
    // Rows around it take their real height once they are in sight, and may move it again.
    let frames = 0
    let frame = requestAnimationFrame(function show() {
      frames += 1
      if (frames >= 2) {
        const row = scroller.current && rowElement(scroller.current, key)
        if (row) {
          // A run of calls goes by the name of its first one, which stands in it.
          showFound(scroller.current!, rowElement(row, key) ?? row, focus.words)
          shownHits.add(focus)
        }
      }
      if (frames < 6) frame = requestAnimationFrame(show)
    })
    return () => cancelAnimationFrame(frame)
  }, [focus, key, scroller, setFollowing])
}

function showFound(scroller: Element, row: Element, words = '') {
  row.scrollIntoView({ block: 'center' })
  // The middle of a long message may be far from what was searched for.
  const place = row.clientHeight > scroller.clientHeight && placeOfWords(row, words)
  if (!place) return
  const { top, height } = scroller.getBoundingClientRect()
  scroller.scrollTop += place.getBoundingClientRect().top - top - height / 2
}
