// The rows of the open chat.
import { type FocusEvent, type KeyboardEvent, memo, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { composerKey, selectCwd } from '../../store/composer/composer.ts'
import type { ShownRow } from '../../store/rows/rows.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { useMinutes } from '../../ui/use-minutes.ts'
import { questionAnswers } from '../approvals/question-rows.ts'
import { useTranscriptLook } from '../messages/message-look.ts'
import { focusedRow, openChat, openRows, openRunning } from '../open-chat.ts'
import { layOut, type Stretch } from './transcript-layout.ts'
import { asks, isLive, isMessage, type LiveChat, TranscriptStretch } from './transcript-stretch.tsx'
import { rowElement } from './viewports.ts'

/** So many stretches fill a window; they are drawn with its first frame. */
const FIRST = 2
const NO_CALLS: string[] = []
const NO_ROWS: ShownRow[] = []

/** `place` is the key of the row where the person left off; null for the end. */
export const TranscriptList = memo(function TranscriptList({ place }: { place: string | null }) {
  const rows = useAppStore(openRows)
  // An older stretch is never what is being written.
  const running = useAppStore(state => openRunning(state) && !openChat(state).passage)
  const channelCalls = useAppStore(state => openChat(state).liveChannelCallIds ?? NO_CALLS)
  const approvals = useAppStore(state => openChat(state).approvals)
  const cwd = useAppStore(state => selectCwd(state, composerKey(state)))
  const found = useAppStore(state => focusedRow(state)?.key ?? null)
  const { timeZone, showReasoning, showCompactions } = useTranscriptLook()
  const now = useMinutes()
  const queue = useAppStore(state => openChat(state).queue)
  // Where an older stretch is shown, the answer may stand among the newest.
  const newest = useAppStore(state => (openChat(state).passage ? openChat(state).rows : NO_ROWS))
  const answers = useMemo(() => questionAnswers([...rows, ...newest], queue), [rows, newest, queue])
  const { tabRow, hasKeyboard, onFocus, onKeyDown } = useRowKeys(rows, found, running)

  const held = useRef<Stretch[]>([])
  const stretches = useMemo(() => {
    held.current = layOut(rows, { timeZone, showReasoning, showCompactions }, held.current)
    return held.current
  }, [rows, timeZone, showReasoning, showCompactions])

  const last = rows.at(-1)
  const live = useMemo<LiveChat>(() => ({ last, approvals, channelCalls }), [last, approvals, channelCalls])
  const stretchOf = (key: string | null) =>
    key === null ? -1 : stretches.findIndex(({ items }) => items.some(({ rows }) => rows.some(row => row.key === key)))
  const [placeAt, foundAt, tabAt] = [place, found, tabRow].map(stretchOf) as [number, number, number]
  const isFirst = (index: number) =>
    // Whoever reads further up sees the end when the next reply begins.
    ((placeAt === -1 || running) && index >= stretches.length - FIRST) ||
    (index === tabAt && hasKeyboard) ||
    (placeAt !== -1 && index >= placeAt && index < placeAt + FIRST) ||
    (foundAt !== -1 && Math.abs(index - foundAt) < FIRST)
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the rows in it
    <div data-arrow-keys onFocus={onFocus} onKeyDown={onKeyDown}>
      {stretches.map((stretch, index) => (
        <TranscriptStretch
          key={stretch.key}
          stretch={stretch}
          first={isFirst(index)}
          live={running && isLive(stretch, last) ? live : null}
          cwd={cwd}
          answers={asks(stretch) ? answers : null}
          now={now}
          tabRow={index === tabAt ? tabRow : null}
          foundRow={index === foundAt ? found : null}
        />
      ))}
    </div>
  )
})

/**
 * The messages are one stop of the Tab key; the arrows lead from one to the next. It is the last one, unless the person was
 * at another since the last reply began, by these keys or by a search.
 */
function useRowKeys(rows: ShownRow[], found: string | null, running: boolean) {
  const [held, setHeld] = useState<string | null>(null)
  useEffect(() => {
    if (running) setHeld(null)
  }, [running])
  useEffect(() => setHeld(found), [found])
  const tabRow = useMemo(() => {
    const shown = held !== null && rows.some(row => row.key === held && isMessage(row))
    return shown ? held : (rows.findLast(isMessage)?.key ?? null)
  }, [rows, held])

  const rowOf = (target: EventTarget) => (target instanceof HTMLElement ? target.dataset.row : undefined)

  function onFocus({ target }: FocusEvent) {
    const key = rowOf(target)
    if (key) setHeld(key)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const from = rowOf(event.target)
    if (!from || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    const messages = rows.filter(isMessage)
    const index = messages.findIndex(({ key }) => key === from)
    const next = {
      ArrowDown: messages[index + 1],
      ArrowUp: messages[index - 1],
      Home: messages[0],
      End: messages.at(-1),
    }[event.key]
    if (!next) return
    event.preventDefault()
    const list = event.currentTarget
    // It may not have been drawn yet.
    flushSync(() => setHeld(next.key))
    rowElement(list, next.key)?.focus()
  }

  return { tabRow, hasKeyboard: tabRow === held, onFocus, onKeyDown }
}
