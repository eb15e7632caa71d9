/*
 * Shows the open chat as plain paragraphs, with a placeholder while it has no rows, and scrolls to
 * the end whenever the list of rows changes.
 */
import { useEffect, useRef } from 'react'
import type { ShownRow } from '../store/rows.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { openRows } from './open-chat.ts'
import { Placeholder } from './placeholder.tsx'
import { describeTool } from './tool-wording.ts'

const textOf = (row: ShownRow) => {
  // A compaction keeps its words in `summary`; a tool call has none of its own and shows just its
  // label, without the detail.
  if (row.kind === 'compaction') return row.summary
  return row.kind === 'tool_call' ? describeTool(row.toolName, row.toolInput).label : row.text
}

export function Transcript() {
  const rows = useAppStore(openRows)
  const end = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: new rows are followed
  useEffect(() => {
    // Runs after the new rows are in the page, so the empty element behind them already stands at
    // the new end.
    end.current?.scrollIntoView()
  }, [rows])
  return (
    <div className="min-h-0 flex-1 overflow-y-auto px-6 py-5">
      {rows.length === 0 && <Placeholder />}
      <div className="mx-auto flex max-w-[736px] flex-col gap-4 leading-relaxed">
        {rows.map(row => (
          <p key={row.key} className="whitespace-pre-wrap break-words">
            {textOf(row)}
          </p>
        ))}
        <div ref={end} />
      </div>
    </div>
  )
}
