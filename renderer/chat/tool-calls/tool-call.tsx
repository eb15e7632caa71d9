/*
 * Draws a tool call as a line with its state, label and short detail, which opens to what lies
 * behind it. The row's result and the progress from outside together decide both the icon and the
 * tense of the label. A call that carries a message opens to that message first and to the raw
 * call on request; other calls open straight to the raw call.
 */
import { useState } from 'react'
import type { ToolRow } from '../../store/rows/rows.ts'
import { Chevron, QuietToggle, RawText } from '../../ui/disclosure.tsx'
import { CheckIcon, CloseIcon, SendIcon } from '../../ui/icons.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'
import { DetailsButton } from '../details-button.tsx'
import { MDContent } from '../markdown/md-content.tsx'
import { type CallProgress, callState } from './call-progress.ts'
import { asToolInput } from './tool-input.ts'
import { describeTool, relativeToFolder } from './tool-wording.ts'

export interface ToolCallProps {
  row: ToolRow
  progress: CallProgress | undefined
  /** The working folder, which shortens the paths shown. */
  cwd: string
}

/** What a companion did with a tool: one quiet line that opens. */
export function ToolCall({ row, progress, cwd }: ToolCallProps) {
  const [open, setOpen] = useState(false)
  // Nothing sets this back to false, so a line that is closed and opened again still shows the raw
  // call while the component stays mounted.
  const [raw, setRaw] = useState(false)
  const { toolName, toolInput } = row
  // An empty `message` counts as none below, while `channel` is compared with undefined, because
  // an empty channel key still marks a channel tool.
  const { label, detail, channel, account, message } = describeTool(toolName, toolInput, callState(row, progress))
  const summary = relativeToFolder(detail, cwd)
  return (
    <div className="min-w-0">
      <QuietToggle open={open} onToggle={setOpen}>
        <ToolStatus row={row} progress={progress} />
        {channel !== undefined && <SendIcon size={13} className="shrink-0" />}
        <span className="shrink-0" title={toolName}>
          {label}
          {account && ` (${account})`}
        </span>
        {summary && (
          <span className={`min-w-0 truncate text-hint ${channel === undefined ? 'font-mono text-xs' : ''}`}>
            {summary}
          </span>
        )}
        <Chevron open={open} />
      </QuietToggle>
      {open && message && !raw && (
        <div className="mt-1 flex flex-col items-start gap-2 border-line border-l-2 pl-3">
          <MDContent said text={message} />
          {row.result?.isError && <RawText bad>{row.result.content}</RawText>}
          <DetailsButton open={false} onToggle={() => setRaw(true)} show="Show details" />
        </div>
      )}
      {open && (!message || raw) && <RawCall row={row} />}
    </div>
  )
}

/** Everything that went into a call and came out of it. */
export function RawCall({ row: { toolInput, result } }: { row: ToolRow }) {
  // Arguments that aren't an object become an empty one, and then no input block is drawn.
  const input = asToolInput(toolInput)
  return (
    <>
      {Object.keys(input).length > 0 && <RawText>{JSON.stringify(input, null, 2)}</RawText>}
      {result && <RawText bad={result.isError}>{result.content || '(no output)'}</RawText>}
    </>
  )
}

function ToolStatus({ row: { result }, progress }: Omit<ToolCallProps, 'cwd'>) {
  // The order matters: a failed call has a result too and would get the check mark if the next
  // test came first. Progress counts only while there is no result.
  if (result?.isError)
    return <CloseIcon size={14} aria-hidden={false} aria-label="Failed" className="shrink-0 text-bad" />
  if (result) return <CheckIcon size={14} aria-hidden={false} aria-label="Done" className="shrink-0 text-good" />
  if (progress)
    return <Spinner size={14} aria-hidden={false} aria-label={progress === 'asked' ? 'Waiting for you' : 'Running'} />
  // With neither result nor progress nothing is known to be under way, so a still dot stands here
  // instead of a spinner.
  return (
    <span title="No result" className="grid size-3.5 shrink-0 place-items-center">
      <span className="size-1.5 rounded-full bg-line-strong" />
    </span>
  )
}
