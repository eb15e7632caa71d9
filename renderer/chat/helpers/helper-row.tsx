/*
 * Shows one helper as a row that opens to its error and its steps. helperStatus turns the helper's
 * status, error and step count into words and a colour, and HelperRow sets these beside the type
 * and the duration. The open state lives in the row, while everything else comes from the helper
 * passed in, so an updated helper changes an open row in place.
 */
import { useState } from 'react'
import { isHelperAtWork } from '../../../bridge/chat/helper-status.ts'
import type { ChatHelper } from '../../../bridge/records/chat.ts'
import { counted } from '../../ui/counted.ts'
import { Chevron } from '../../ui/disclosure.tsx'
import { relativeTime } from '../../ui/relative-time.ts'
import { Spinner } from '../../ui/states/spinner.tsx'
import { secondsLabel } from '../tool-calls/activity-wording.ts'
import { HelperStep } from './helper-step.tsx'

/**
 * A run of hyphens or underscores becomes one space: 'general-purpose' reads "general purpose".
 */
const typeLabel = (type: string) => type.replace(/[-_]+/g, ' ')

/**
 * Rounds to whole seconds before the split into minutes: 59,600 ms becomes 60 seconds and reads
 * "1m 00s".
 */
export const helperDuration = (ms: number) => secondsLabel(Math.round(ms / 1000))

/** How it stands with a helper, and how many steps it took where that says something. */
export function helperStatus(helper: ChatHelper): { words: string; look?: string } {
  const { status, error, steps, toolCalls } = helper
  // Thoughts and spoken text don't count as steps here. Where no tool step was recorded, the
  // helper's own toolCalls stands in: 3 with an empty list still gives "3 steps".
  const count = steps.filter(({ kind }) => kind === 'tool').length || toolCalls
  const after = count > 0 ? ` · ${counted(count, 'step')}` : ''
  // Comes before the look at errors, so a helper still at work reads "working" even if it already
  // carries one.
  if (isHelperAtWork(helper)) return { words: `working${after}`, look: 'text-accent' }
  // An error text outweighs a status of 'completed'. Only 'unobserved' is spared: its error
  // doesn't prove a failure, and it falls through to "status unknown".
  const failed = status === 'failed' || status === 'error' || error
  if (failed && status !== 'unobserved') return { words: "didn't finish", look: 'text-bad' }
  if (status === 'ended') return { words: `ended${after}` }
  if (status === 'completed' || status === 'success') return { words: `done${after}` }
  // Both spellings occur as a status; whatever else gets this far is called unknown.
  return { words: status === 'cancelled' || status === 'canceled' ? 'cancelled' : 'status unknown' }
}

export function HelperRow({ helper }: { helper: ChatHelper }) {
  const [open, setOpen] = useState(false)
  // An empty description gives way to the type, and a duration of null or 0 is left out.
  const { description, type, durationMs, updatedAt, error, steps, status } = helper
  const { words, look } = helperStatus(helper)
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="flex w-full items-start gap-2 rounded-control px-2 py-2 text-left transition-colors hover:bg-hover"
      >
        <span className="mt-0.5 text-quiet">
          <Chevron open={open} />
        </span>
        <span className="min-w-0 flex-1">
          <span className="line-clamp-2 break-words">{description || typeLabel(type)}</span>
          <span className="mt-0.5 block text-quiet text-sm">
            {typeLabel(type)} · <span className={look}>{words}</span>
            {durationMs ? <span className="whitespace-nowrap"> · {helperDuration(durationMs)}</span> : ''}
          </span>
        </span>
        <span className="mt-0.5 shrink-0 text-hint text-sm">
          {isHelperAtWork(helper) ? <Spinner size={14} /> : relativeTime(updatedAt)}
        </span>
      </button>
      {open && (
        <div className="mb-2 ml-[15px] border-line border-l pr-1 pl-3.5 text-sm leading-normal">
          {error && (
            <p className={`py-1 break-words ${status === 'unobserved' ? 'text-quiet' : 'text-bad'}`}>{error}</p>
          )}
          {steps.length === 0 && <p className="py-1 text-quiet">No steps were recorded for this one.</p>}
          <ol className="flex flex-col gap-1 py-1">
            {steps.map(step => (
              <HelperStep key={`${step.kind} ${step.id} ${step.at}`} step={step} />
            ))}
          </ol>
        </div>
      )}
    </li>
  )
}
