import type { ReactNode } from 'react'
import { useLayoutEffect, useState } from 'react'
import type { ShownRow, ToolRow } from '../../store/rows/rows.ts'
import { Chevron, QuietToggle } from '../../ui/disclosure.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { type CallProgress, callState } from './call-progress.ts'
import { summarizeRun } from './tool-runs.ts'
import { describeTool } from './tool-wording.ts'

interface ToolRunProps {
  rows: ShownRow[]
  tools: ToolRow[]
  /** The reply runs, and this is the last thing that it did. */
  live: boolean
  /** The search hit that has led to one of the rows. */
  found: object | null
  /** Of the last call. */
  progress: CallProgress | undefined
  renderRow: (row: ShownRow) => ReactNode
}

/** Many calls in one line that says what was done; opened, each stands by itself. */
export function ToolRun({ rows, tools, live, found, progress, renderRow }: ToolRunProps) {
  const [open, setOpen] = useState(false)
  useLayoutEffect(() => {
    if (found) setOpen(true)
  }, [found])
  const ended = tools.filter(({ result }) => result)
  const failed = ended.filter(({ result }) => result?.isError).length
  return (
    <>
      <QuietToggle open={open} onToggle={setOpen}>
        <Chevron open={open} />
        <span className="min-w-0 truncate">
          {ended.length > 0 ? summarizeRun(ended) : `Called ${tools.length} tools`}
          {failed > 0 && <span className="text-bad"> · {failed} failed</span>}
          {live && <Now tool={tools.at(-1)!} progress={progress} />}
        </span>
        {live && <Spinner size={14} />}
      </QuietToggle>
      {open && (
        <div className="mt-1 ml-[5px] flex flex-col gap-1 border-line border-l-2 pl-4">{rows.map(renderRow)}</div>
      )}
    </>
  )
}

function Now({ tool, progress }: { tool: ToolRow; progress: CallProgress | undefined }) {
  const { label, detail } = describeTool(tool.toolName, tool.toolInput, callState(tool, progress))
  return (
    <span className="text-hint">
      {' · now: '}
      {label.toLowerCase()}
      {detail && ` ${detail}`}
    </span>
  )
}
