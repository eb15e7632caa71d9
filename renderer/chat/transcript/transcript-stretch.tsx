/*
 * Draws a group of neighbouring transcript rows in two stages: plain words at a guessed height,
 * then the real rows. TranscriptStretch holds that switch. Its items go through ItemView, which
 * adds a day separator where one is due and hands the item to RunItem for a run of calls or to
 * RowItem for a single row. What is going on in the chat comes down as `live`, and liveProps turns
 * it into props for a row. Where `live` is null and the other props stay the same, memo spares the
 * stretch a new render.
 */
import { memo, useContext, useId, useLayoutEffect, useRef, useState } from 'react'
import { rowIdentity } from '../../../bridge/chat/row-identity.ts'
import type { ApprovalRequest } from '../../../bridge/records/chat.ts'
import { isChannelTool } from '../../store/rows/channel-calls.ts'
import type { ShownRow, ToolRow } from '../../store/rows/rows.ts'
import type { QuestionResponse } from '../../store/sending/question-answers.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { questionsOf } from '../approvals/question-rows.ts'
import { useTranscriptLook } from '../messages/message-look.ts'
import { ToolRun } from '../tool-calls/tool-run.tsx'
import { PatientStretchesContext } from './patient-stretches.ts'
import type { Item, Stretch } from './transcript-layout.ts'
import { CompanionSide, TranscriptRow, type TranscriptRowProps } from './transcript-row.tsx'
import { DaySeparator } from './transcript-time.tsx'

/** What goes on in the chat. Only those rows get it that look different for it. */
export interface LiveChat {
  /**
   * Compared by identity with the rows of a stretch, so it has to be the same object and not an
   * equal copy.
   */
  last: ShownRow | undefined
  /** What waits for the person's word. */
  approvals: readonly ApprovalRequest[]
  /**
   * Ids of tool calls, matched against a row's toolCallId.
   */
  channelCalls: readonly string[]
}

interface StretchProps {
  stretch: Stretch
  /** Drawn with the transcript itself, since it will be seen at once. */
  first: boolean
  /** Null where nothing changes for it. */
  live: LiveChat | null
  cwd: string
  /**
   * By the toolCallId of the questions; RowItem looks its answer up here.
   */
  answers: ReadonlyMap<string, QuestionResponse> | null
  now: number
  /** Where the Tab key leads, and where a search led, when that is here. */
  tabRow: string | null
  foundRow: string | null
}

export const isMessage = ({ kind }: ShownRow) => kind === 'user' || kind === 'assistant'
/**
 * A call without a result still waits, whether for approval or for its end.
 */
const isWaiting = (row: ShownRow): row is ToolRow => row.kind === 'tool_call' && !row.result

const has = ({ items }: Stretch, test: (row: ShownRow) => boolean) => items.some(({ rows }) => rows.some(test))
/** Whether anything of a stretch changes while its chat runs. */
export const isLive = (stretch: Stretch, last: ShownRow | undefined) =>
  has(stretch, row => row === last || isWaiting(row))
export const asks = (stretch: Stretch) => has(stretch, row => questionsOf(row) !== undefined)

/**
 * Some neighbouring rows. Out of sight they cost the window next to nothing, and until they are drawn their plain words
 * stand in their place.
 */
export const TranscriptStretch = memo(function TranscriptStretch({ first, ...props }: StretchProps) {
  const { items } = props.stretch
  const patient = useContext(PatientStretchesContext)
  const place = useRef<HTMLDivElement>(null)
  // Without a context value there is nobody to wait for, so the rows are drawn at once. It goes
  // from false to true and not back.
  const [drawn, setDrawn] = useState(first || !patient)
  // Guessed once, at mounting. With `auto` in the style, the browser prefers the size it remembers
  // from the last real layout, so the guess matters until then.
  const [height] = useState(() => likelyHeight(items))
  // The initial state is read at mounting alone, so a stretch that becomes the first one later is
  // caught here. Setting state while rendering makes React render again before it paints, and
  // `!drawn` keeps that from looping.
  if (first && !drawn) setDrawn(true)
  useLayoutEffect(() => {
    // What wait returns becomes the cleanup of the effect, so it runs when the stretch is drawn,
    // when `patient` changes or when the stretch is removed.
    if (!drawn) return patient?.wait(place.current!, () => setDrawn(true))
  }, [drawn, patient])
  // content-visibility clips what is painted outside the box. The side padding, undone by an equal
  // negative margin, leaves room there without moving the text. data-stretch is what
  // firstRowInSight searches for.
  return (
    <div
      ref={place}
      data-stretch
      style={{ containIntrinsicBlockSize: `auto ${height}px` }}
      className="-mx-3 px-3 [content-visibility:auto]"
    >
      {drawn ? (
        items.map(item => <ItemView key={rowIdentity(item.rows[0]!)} item={item} {...props} />)
      ) : (
        <div className="whitespace-pre-wrap leading-relaxed">{wordsOf(items).join('\n\n')}</div>
      )}
    </div>
  )
})

/**
 * Rows of other kinds give an empty string and are not left out, so that likelyHeight still counts
 * some space for them.
 */
const wordsOf = (items: Item[]) =>
  items.flatMap(({ rows }) => rows.map(row => (row.kind === 'user' || row.kind === 'assistant' ? row.text : '')))

const LINE_PX = 24
const LINE_LENGTH = 90

/**
 * Each row counts two lines, one more for every 90 full characters and one for each line break. A
 * text of 200 characters with one break gives 2 + 2 + 1 = 5 lines, so 120 px; a tool call gives 2
 * lines, so 48 px.
 */
function likelyHeight(items: Item[]): number {
  let lines = 0
  for (const text of wordsOf(items)) {
    lines += 2 + Math.floor(text.length / LINE_LENGTH)
    for (let at = text.indexOf('\n'); at !== -1; at = text.indexOf('\n', at + 1)) lines++
  }
  return lines * LINE_PX
}

function ItemView({ item, now, ...props }: Omit<StretchProps, 'first' | 'stretch'> & { item: Item }) {
  const { timeZone } = useTranscriptLook()
  return (
    <>
      {item.day && <DaySeparator day={item.day} now={now} timeZone={timeZone} />}
      {item.tools ? <RunItem item={item} {...props} /> : <RowItem item={item} {...props} />}
    </>
  )
}

type ItemProps = Omit<StretchProps, 'first' | 'stretch' | 'now'> & { item: Item }

const spaceOf = ({ apart }: Item) => `-mx-3 px-3 pb-1 ${apart ? 'pt-2' : 'pt-1'}`

const outlineOf = ({ key }: ShownRow, foundRow: string | null) => (key === foundRow ? 'outline-2 outline-accent' : '')

/**
 * Draws an item without tools, of which it takes the first row alone. For a row that is no
 * message, `message` is false, and spreading false adds no attributes. Messages other than tabRow
 * get tabIndex -1: the Tab key passes them by, but code can still focus them, as the scroll hook
 * does after earlier messages have come.
 */
function RowItem({ item, live, cwd, answers, tabRow, foundRow }: ItemProps) {
  const { companion } = useTranscriptLook()
  const [row] = item.rows as [ShownRow]
  const questions = questionsOf(row)
  const words = useId()
  const message = isMessage(row) && {
    'aria-describedby': words,
    role: 'article',
    'aria-label': row.kind === 'user' ? 'You' : companion,
    tabIndex: row.key === tabRow ? 0 : -1,
  }
  return (
    <div
      data-row={row.key}
      {...message}
      className={`group/message rounded-box -outline-offset-2 ${spaceOf(item)} ${outlineOf(row, foundRow)}`}
    >
      <div id={words}>
        <TranscriptRow
          row={row}
          {...(live && liveProps(row, live))}
          cwd={cwd}
          answer={questions && answers?.get(questions.toolCallId)}
        />
      </div>
    </div>
  )
}

/**
 * A row that isn't waiting can at most be active, as the last one of the chat. A waiting call is
 * 'asked' when an approval request carries its id, and 'running' otherwise.
 */
function liveProps(row: ShownRow, { last, approvals, channelCalls }: LiveChat): Partial<TranscriptRowProps> {
  if (!isWaiting(row)) return { active: row === last }
  const { toolCallId, toolName } = row
  return {
    progress: approvals.some(request => request.toolCallId === toolCallId) ? 'asked' : 'running',
    channelPending: isChannelTool(toolName) && channelCalls.includes(toolCallId),
  }
}

/**
 * The outer element bears the key of the first row, and so does that row when it is drawn inside.
 * A search for the key from the scroller therefore finds the run first, and useSearchHit looks
 * once more within it. The run counts as live while its last row is the last of the chat, and its
 * progress is that of its last tool call.
 */
function RunItem({ item: { rows, tools }, item, live, cwd, foundRow }: ItemProps) {
  const focus = useAppStore(state => state.focus)
  return (
    <div data-row={rows[0]!.key} className={spaceOf(item)}>
      <CompanionSide>
        <ToolRun
          rows={rows}
          tools={tools!}
          live={live !== null && rows.at(-1) === live.last}
          found={rows.some(({ key }) => key === foundRow) ? focus : null}
          progress={live ? liveProps(tools!.at(-1)!, live).progress : undefined}
          renderRow={row => (
            <div
              key={row.key}
              data-row={row.key}
              className={`rounded-control outline-offset-4 ${outlineOf(row, foundRow)}`}
            >
              <TranscriptRow row={row} {...(live && liveProps(row, live))} cwd={cwd} />
            </div>
          )}
        />
      </CompanionSide>
    </div>
  )
}
