// The rows of the open chat, folded and parted by days.
import { type FocusEvent, type KeyboardEvent, memo, type ReactNode, useEffect, useMemo, useState } from 'react'
import { composerKey, selectCwd } from '../store/composer.ts'
import { rowIdentity } from '../store/row-merging.ts'
import type { ShownRow } from '../store/rows.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { focusedRow, openRows, openRunning } from './open-chat.ts'
import { questionAnswers, questionsOf } from './question-rows.ts'
import { segmentRows } from './tool-runs.ts'
import { dayStarts, viewerTimeZone } from './transcript-dates.ts'
import { isWaiting, RowItem, RunItem } from './transcript-item.tsx'
import { useTranscriptLook } from './transcript-look.ts'
import { DaySeparator } from './transcript-time.tsx'

const MINUTE = 60_000
/** So many rows fill a window; they are drawn with the first frame. */
const FIRST_ROWS = 16

/**
 * These rows alone get a tabIndex and a label, and the arrow keys move among them.
 */
const isMessage = ({ kind }: ShownRow) => kind === 'user' || kind === 'assistant'
/**
 * Whatever the person didn't write counts as the companion's, tool calls and reasoning included.
 */
const sideOf = ({ kind }: ShownRow) => (kind === 'user' ? 'person' : 'companion')

/** `place` is the key of the row where the person left off; null for the end. */
export const TranscriptList = memo(function TranscriptList({ place }: { place: string | null }) {
  const rows = useAppStore(openRows)
  const running = useAppStore(openRunning)
  const liveCalls = useAppStore(({ chats, activeId }) => (activeId ? chats[activeId]?.liveChannelCallIds : undefined))
  const cwd = useAppStore(state => selectCwd(state, composerKey(state)))
  // Compared with the rows by identity further down, so it has to be the very object in `rows`; an
  // equal copy would mark nothing.
  const found = useAppStore(focusedRow)
  const { companion, showReasoning, showCompactions } = useTranscriptLook()
  // A new minute renders this list again, but only the day separators receive the time, so
  // memoized rows can stay as they are.
  const now = useMinutes()
  const timeZone = viewerTimeZone()

  // This and the two below go through the whole chat, so they are kept until the rows change (for
  // days, also the time zone).
  const segments = useMemo(() => segmentRows(rows), [rows])
  const days = useMemo(() => dayStarts(rows, timeZone), [rows, timeZone])
  const answers = useMemo(() => questionAnswers(rows), [rows])
  const { tabRow, onFocus, onKeyDown } = useRowKeys(rows)

  const last = rows.length - 1
  const left = place === null ? last : rows.findIndex(({ key }) => key === place)
  // With 100 rows and the person left at index 40, rows 25 to 55 and 84 to 99 are drawn at once.
  // The end is included even when the person left off further up.
  const first = (index: number) => index > last - FIRST_ROWS || Math.abs(index - left) < FIRST_ROWS
  const hidden = ({ kind }: ShownRow) =>
    (kind === 'reasoning' && !showReasoning) || (kind === 'compaction' && !showCompactions)

  const items: ReactNode[] = []
  // Equals neither side, so the first item shown always counts as apart.
  let side = ''
  for (const segment of segments) {
    if (segment.kind === 'run') {
      // `rows` here are those of the run and hide the outer list; `start` and `end` are compared
      // with places in the outer one.
      const { rows, tools, start, end } = segment
      items.push(
        <RunItem
          key={rowIdentity(rows[0]!)}
          rows={rows}
          tools={tools}
          live={running && end === last}
          running={running}
          cwd={cwd}
          first={first(start)}
          apart={side !== 'companion'}
        />,
      )
      // A run is drawn on the companion's side, so a companion's row after it stands close and a
      // person's row stands apart.
      side = 'companion'
      continue
    }
    const { row, index } = segment
    // Leaves `side` untouched, so the rows around a hidden one are spaced as if they were
    // neighbours.
    if (hidden(row)) continue
    const day = days.get(row.key)
    if (day) items.push(<DaySeparator key={`day ${row.key}`} day={day} now={now} timeZone={timeZone} />)
    const message = isMessage(row)
    const questions = questionsOf(row)
    // RowItem is memoized, so it gets only what its row needs: `running` is true just for a tool
    // call without a result, and `cwd` is empty for other kinds. Passing the plain values would
    // draw every row again whenever the chat starts, stops or changes folder.
    items.push(
      <RowItem
        key={rowIdentity(row)}
        row={row}
        active={running && index === last}
        running={running && isWaiting(row)}
        channelPending={running && row.kind === 'tool_call' && liveCalls?.includes(row.toolCallId)}
        cwd={row.kind === 'tool_call' ? cwd : ''}
        answer={questions && answers.get(questions.toolCallId)}
        first={first(index)}
        apart={side !== sideOf(row)}
        found={row === found}
        tabIndex={message ? (row.key === tabRow ? 0 : -1) : undefined}
        label={message ? (row.kind === 'user' ? 'You' : companion) : undefined}
      />,
    )
    side = sideOf(row)
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the rows in it
    <div onFocus={onFocus} onKeyDown={onKeyDown}>
      {items}
    </div>
  )
})

/** The time, renewed so that "Today" turns into "Yesterday". */
function useMinutes(): number {
  // Date.now is handed over uncalled, so React calls it once for the first value instead of at
  // each render.
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE)
    return () => clearInterval(timer)
  }, [])
  return now
}

/** The messages are one stop of the Tab key; the arrows lead from one to the next. */
function useRowKeys(rows: ShownRow[]) {
  const [held, setHeld] = useState<string | null>(null)
  // Until a row has had the focus, or when the held one is gone, the first message takes the Tab
  // key. Without messages there is no such row.
  const tabRow = useMemo(() => {
    const messages = rows.filter(isMessage)
    return (messages.find(({ key }) => key === held) ?? messages[0])?.key
  }, [rows, held])

  // Looks at the target itself, not its ancestors. A button or link inside a row therefore gives
  // undefined and keeps its own arrow keys.
  const rowOf = (target: EventTarget) => (target instanceof HTMLElement ? target.dataset.row : undefined)

  // React's focus events bubble, so this one handler hears of every row, also when a click gave
  // the focus.
  function onFocus({ target }: FocusEvent) {
    const key = rowOf(target)
    if (key) setHeld(key)
  }

  function onKeyDown(event: KeyboardEvent<HTMLElement>) {
    const from = rowOf(event.target)
    if (!from || event.altKey || event.ctrlKey || event.metaKey || event.shiftKey) return
    const messages = rows.filter(isMessage)
    const index = messages.findIndex(({ key }) => key === from)
    // Past either end the lookup is undefined, as for any other key: with three messages,
    // ArrowDown on the last asks for messages[3].
    const next = {
      ArrowDown: messages[index + 1],
      ArrowUp: messages[index - 1],
      Home: messages[0],
      End: messages.at(-1),
    }[event.key]
    // Must come before preventDefault, so that keys which lead nowhere keep what the browser does
    // with them, such as scrolling.
    if (!next) return
    event.preventDefault()
    setHeld(next.key)
    // A row's outer element carries data-row even before its content is drawn, so distant messages
    // are found too. The key is escaped because it stands inside a quoted selector.
    event.currentTarget.querySelector<HTMLElement>(`[data-row="${CSS.escape(next.key)}"]`)?.focus()
  }

  return { tabRow, onFocus, onKeyDown }
}
