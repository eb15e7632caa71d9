import { memo, type ReactNode, useContext, useLayoutEffect, useRef, useState } from 'react'
import type { ShownRow, ToolRow } from '../store/rows.ts'
import { PatientRowsContext } from './patient-rows.ts'
import { ToolRun } from './tool-run.tsx'
import { CompanionSide, TranscriptRow, type TranscriptRowProps } from './transcript-row.tsx'

const LINE_PX = 24
const LINE_LENGTH = 90

const wordsOf = (row: ShownRow) =>
  row.kind === 'tool_call' ? row.toolName : row.kind === 'compaction' ? '' : row.kind === 'reasoning' ? '' : row.text

function likelyHeight(row: ShownRow): number {
  const lines = wordsOf(row).split('\n', 1000)
  return LINE_PX * (1 + lines.reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / LINE_LENGTH)), 0))
}

interface PlaceProps {
  row: ShownRow
  /** Drawn with the list itself, since it will be seen at once. */
  first: boolean
  className: string
  tabIndex?: number
  label?: string
  children: () => ReactNode
}

/** A row's place in the transcript. What is out of sight there costs the window next to nothing. */
function Place({ row, first, className, tabIndex, label, children }: PlaceProps) {
  const patient = useContext(PatientRowsContext)
  const place = useRef<HTMLDivElement>(null)
  const [drawn, setDrawn] = useState(first || !patient)
  const [height] = useState(() => likelyHeight(row))
  useLayoutEffect(() => {
    if (!drawn) return patient?.wait(place.current!, () => setDrawn(true))
  }, [drawn, patient])
  return (
    <div
      ref={place}
      data-row={row.key}
      tabIndex={tabIndex}
      {...(label && { role: 'article', 'aria-label': label })}
      style={{ containIntrinsicBlockSize: `auto ${height}px` }}
      className={`-mx-3 px-3 [content-visibility:auto] ${className}`}
    >
      {drawn ? children() : <div className="whitespace-pre-wrap leading-relaxed">{wordsOf(row)}</div>}
    </div>
  )
}

interface RowItemProps extends TranscriptRowProps {
  first: boolean
  /** Comes from another side than the row before. */
  apart: boolean
  /** A search led here. */
  found: boolean
  /** The person's and the companion's messages take the keyboard, one of them from outside. */
  tabIndex?: number
  label?: string
}

const FOUND = 'rounded-box outline-2 outline-accent -outline-offset-2'

export const RowItem = memo(function RowItem({ first, apart, found, tabIndex, label, ...props }: RowItemProps) {
  return (
    <Place
      row={props.row}
      first={first}
      tabIndex={tabIndex}
      label={label}
      className={`group/message rounded-box pb-1 focus-visible:outline-offset-[-2px] ${apart ? 'pt-3' : 'pt-1'} ${found ? FOUND : ''}`}
    >
      {() => <TranscriptRow {...props} />}
    </Place>
  )
})

interface RunItemProps {
  rows: ShownRow[]
  tools: ToolRow[]
  live: boolean
  running: boolean
  cwd: string
  first: boolean
  apart: boolean
}

const sameItems = (a: readonly unknown[], b: readonly unknown[]) =>
  a.length === b.length && a.every((item, place) => item === b[place])

/** The lists of a run are made anew with each change of the chat, mostly with the same rows. */
const sameRun = (a: RunItemProps, b: RunItemProps) =>
  sameItems(a.rows, b.rows) && a.live === b.live && a.running === b.running && a.cwd === b.cwd && a.apart === b.apart

export const RunItem = memo(function RunItem({ rows, tools, live, running, cwd, first, apart }: RunItemProps) {
  return (
    <Place row={rows[0]!} first={first} className={`pb-1 ${apart ? 'pt-3' : 'pt-1'}`}>
      {() => (
        <CompanionSide>
          <ToolRun
            rows={rows}
            tools={tools}
            live={live}
            renderRow={row => (
              <div key={row.key} data-row={row.key}>
                <TranscriptRow
                  row={row}
                  running={running && isWaiting(row)}
                  active={live && row === rows.at(-1)}
                  cwd={cwd}
                />
              </div>
            )}
          />
        </CompanionSide>
      )}
    </Place>
  )
}, sameRun)

/** Only such a row looks different while its chat runs. */
export const isWaiting = (row: ShownRow) => row.kind === 'tool_call' && !row.result
