// A tool call is told of in the past tense. That holds once it has ended well; before, and after a failure, it doesn't.
import { capitalized } from '../../store/capitalized.ts'
import type { ToolRow } from '../../store/rows/rows.ts'

/** Of a call without a result in a chat that runs: it waits for the person's word, or it is at work. */
export type CallProgress = 'asked' | 'running'

/** The verbs with which labels begin. */
const VERBS: Record<string, string> = {
  Added: 'add',
  Asked: 'ask',
  Changed: 'change',
  Checked: 'check',
  Deleted: 'delete',
  Edited: 'edit',
  Looked: 'look',
  Made: 'make',
  Opened: 'open',
  Ran: 'run',
  Reacted: 'react',
  Read: 'read',
  Removed: 'remove',
  Rewrote: 'rewrite',
  Saved: 'save',
  Searched: 'search',
  Sent: 'send',
  Set: 'set',
  Started: 'start',
  Typed: 'type',
  Updated: 'update',
  Used: 'use',
  Wrote: 'write',
}

const doing = (verb: string) => {
  const stem = verb === 'run' || verb === 'set' ? verb + verb.at(-1) : verb.replace(/e$/, '')
  return `${capitalized(stem)}ing`
}

/** Without a result in a chat that doesn't run, nobody knows more than that it began. */
export const callState = ({ result }: ToolRow, progress?: CallProgress) =>
  result ? (result.isError ? 'failed' : 'done') : (progress ?? 'failed')

/** A label in words that are true by now: "Ran a command" may be "Running a command" or "Tried to run a command". */
export function labelByNow(label: string, state: ReturnType<typeof callState>): string {
  const [past = ''] = label.split(' ', 1)
  const verb = VERBS[past]
  // A question is asked as soon as it waits for its answer.
  if (state === 'done' || !verb || label === 'Asked you a question') return label
  const what = label.slice(past.length)
  if (state === 'running') return doing(verb) + what
  return `${state === 'asked' ? 'Wants' : 'Tried'} to ${verb}${what}`
}
