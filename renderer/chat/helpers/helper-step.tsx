/*
 * Draws one step of a helper: a tool call as a line that opens to its raw arguments, other kinds
 * as text that is cut when long. HelperStep picks between the two by the step's kind, and each
 * keeps its own open state.
 */
import { useState } from 'react'
import type { HelperStep as Step } from '../../../bridge/records/chat.ts'
import { RawText } from '../../ui/disclosure.tsx'
import { describeTool } from '../tool-calls/tool-wording.ts'

const SHOWN_TEXT = 400

export const HelperStep = ({ step }: { step: Step }) => (
  <li>{step.kind === 'tool' ? <ToolStep step={step} /> : <SpokenStep step={step} />}</li>
)

function ToolStep({ step: { name, detail, failed } }: { step: Step }) {
  const [open, setOpen] = useState(false)
  // Worded from the tool's name and whatever arguments could be read; opening the line shows the
  // detail unparsed.
  const tool = describeTool(name, readArguments(detail), failed ? 'failed' : 'done')
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="-mx-1.5 flex max-w-full items-baseline gap-2 rounded-control px-1.5 py-0.5 text-left transition-colors hover:bg-hover"
      >
        <span className={`shrink-0 ${failed ? 'text-bad' : ''}`}>{tool.label}</span>
        <span className="min-w-0 truncate font-mono text-quiet text-xs">{tool.detail}</span>
      </button>
      {open && <RawText>{detail}</RawText>}
    </>
  )
}

/** They stream in and may be cut, so often they aren't whole. */
function readArguments(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    // With no arguments the tool can still be described by its name.
    return {}
  }
}

function SpokenStep({ step: { kind, detail } }: { step: Step }) {
  const [whole, setWhole] = useState(false)
  const look = `whitespace-pre-wrap break-words ${kind === 'thought' ? 'text-quiet italic' : ''}`
  // A text of 400 characters shows whole, one of 401 is cut. Expanding goes one way: the button
  // gives way to a plain paragraph.
  if (whole || detail.length <= SHOWN_TEXT) return <p className={look}>{detail}</p>
  return (
    <button
      type="button"
      aria-expanded={false}
      onClick={() => setWhole(true)}
      className={`rounded-control text-left transition-colors hover:bg-hover ${look}`}
    >
      {detail.slice(0, SHOWN_TEXT)}…
    </button>
  )
}
