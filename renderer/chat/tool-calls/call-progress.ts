// A tool call is told of in the past tense. That holds once it has ended well; before, and after a failure, it doesn't.
import { capitalized } from '../../store/capitalized.ts'
import type { ToolRow } from '../../store/rows/rows.ts'

/** Of a call without a result in a chat that runs: it waits for the person's word, or it is at work. */
export type CallProgress = 'asked' | 'running'

const doing = (verb: string) => {
  const stem = verb === 'run' || verb === 'set' ? verb + verb.at(-1) : verb.replace(/e$/, '')
  return `${capitalized(stem)}ing`
}

export type CallState = CallProgress | 'done' | 'failed' | 'open'

/** Without a result in a chat that doesn't run here, it was cut off, or waits for somebody at another computer. */
export const callState = ({ result }: ToolRow, progress?: CallProgress): CallState =>
  result ? (result.isError ? 'failed' : 'done') : (progress ?? 'open')

/** `label` tells in the past tense what was done, and begins with `verb`. Without a verb it always holds. */
export function labelByNow(label: string, verb: string | undefined, state: CallState): string {
  if (state === 'done' || !verb) return label
  const what = /\s.*/s.exec(label)?.[0] ?? ''
  if (state === 'running') return doing(verb) + what
  const began = { asked: 'Wants', open: 'Asked', failed: 'Tried' }[state]
  return `${began} to ${verb}${what}`
}
