import { useEffect, useId, useLayoutEffect, useRef } from 'react'
import type { ApprovalRequest } from '../../../bridge/records/chat.ts'
import type { ApprovalDecision } from '../../../bridge/requests/chat.ts'
import { shortLine } from '../../../ground/cut-text.ts'
import { Button } from '../../ui/button.tsx'
import { Disclosure } from '../../ui/disclosure.tsx'
import { announce } from '../../ui/keyboard/announce.ts'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { Failure } from '../../ui/states/failure.tsx'
import { focusComposer, isKeyboardWithChat } from '../composer/composer-focus.ts'
import { summaryKey, toolSummary } from '../tool-calls/tool-input.ts'
import { relativeToFolder, toolLabel } from '../tool-calls/tool-wording.ts'
import { useAnswerKeys } from './answer-keys.ts'
import { askedQuestions } from './asked-questions.ts'
import { honestCode } from './honest-code.ts'
import { QuestionForm } from './question-form.tsx'

interface ApprovalPanelProps {
  request: ApprovalRequest
  /** How many more wait behind it. */
  queued: number
  /** The working folder, which shortens the paths shown. */
  cwd: string
  sending: boolean
  error?: string | null
  onDecide: (decision: ApprovalDecision) => void
}

/** A tool that waits for the person's word, or the companion's questions. */
export function ApprovalPanel({ error, onDecide, ...props }: ApprovalPanelProps) {
  const { request } = props
  const answerKeys = useAnswerKeys()
  const decide = useReturningFocus(onDecide)
  const questions = askedQuestions(request)
  const title = useId()
  return (
    <section
      aria-labelledby={title}
      tabIndex={-1}
      {...answerKeys}
      className="flex max-h-[40vh] shrink-0 flex-col gap-3 overflow-y-auto overflow-x-hidden rounded-sheet border border-accent bg-card px-4 py-3.5 shadow-lifted"
    >
      {questions ? (
        <>
          <h2 id={title} className="sr-only">
            Questions for you
          </h2>
          <QuestionForm
            id={request.requestId}
            questions={questions}
            onAnswer={answers => decide({ behavior: 'allow', updatedInput: { ...request.input, answers } })}
            onSkip={() => decide({ behavior: 'deny', message: 'The user skipped the question.' })}
          />
        </>
      ) : (
        <ToolApproval {...props} title={title} onDecide={decide} />
      )}
      <Failure>{error}</Failure>
    </section>
  )
}

/** What had the keyboard goes with the answer; the person goes on in the composer. */
function useReturningFocus(onDecide: ApprovalPanelProps['onDecide']) {
  const answered = useRef(false)
  useLayoutEffect(
    () => () => {
      if (!answered.current) return
      // After this, the next request may take it.
      queueMicrotask(() => document.activeElement === document.body && focusComposer())
    },
    [],
  )
  return (decision: ApprovalDecision) => {
    answered.current = true
    onDecide(decision)
  }
}

/** The button, or the panel while that has to be scrolled to show it. */
function inSight(button: HTMLElement): HTMLElement {
  const panel = button.closest('section')!
  return button.getBoundingClientRect().bottom > panel.getBoundingClientRect().bottom ? panel : button
}

/** Of a command, what changes nothing about it. */
const BESIDE_THE_POINT = new Set(['description', 'timeout'])

interface ToolApprovalProps extends Omit<ApprovalPanelProps, 'error'> {
  /** The id of the heading. */
  title: string
}

function ToolApproval({ request, queued, cwd, sending, title, onDecide }: ToolApprovalProps) {
  const { toolName, input, suggestions, leadsTo = [] } = request
  const asked = honestCode(shortLine(request.title ?? toolLabel(toolName), 200))
  const allow = useRef<HTMLButtonElement>(null)
  const what = useId()
  const place = useId()
  const everything = JSON.stringify(input, null, 2)
  // Shortened, a command could name another folder than the one that it works in.
  const summary = ['command', 'cmd'].includes(summaryKey(input) ?? '')
    ? toolSummary(input)
    : relativeToFolder(toolSummary(input), cwd)
  // Again after an answer that didn't arrive.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a request stays as it is
  useEffect(() => {
    if (sending) return
    if (isKeyboardWithChat()) {
      // In a low window the buttons lie below what they are about, which is read first: the arrow keys scroll there.
      const place = inSight(allow.current!)
      place.focus({ preventScroll: true })
      if (place === allow.current) return
    }
    const elsewhere = leadsTo.length > 0 ? ` It leads to ${shortLine(leadsTo.join(', '), 200)}.` : ''
    announce(`Allow ${asked}? ${shortLine(summary || everything, 200)}${elsewhere}`)
  }, [sending])

  const proposed = ['content', 'new_string'].find(key => typeof input[key] === 'string' && input[key] !== '')
  // A note's "content" may take the place of a piece.
  const next = !('new_string' in input) && input.mode === 'replace' ? 'content' : 'new_string'
  const replaced = next in input && typeof input.old_string === 'string' ? input.old_string : ''
  const told = [
    summaryKey(input),
    proposed,
    ...(replaced ? ['old_string', input[next] === '' && next, next === 'content' && 'mode'] : []),
  ]
  const more = Object.entries(input).filter(
    ([key]) => !told.includes(key) && !(toolName === 'Bash' && BESIDE_THE_POINT.has(key)),
  )
  /** The second click of a double click was never meant for what has just appeared. */
  const button = (decision: ApprovalDecision) => ({
    disabled: sending,
    onClick: ({ detail }: { detail: number }) => detail < 2 && onDecide(decision),
  })

  return (
    <>
      <div className="flex items-baseline gap-3">
        <h2 id={title} className="min-w-0 flex-1 break-words font-semibold">
          Allow {asked}?
        </h2>
        {queued > 0 && <span className="shrink-0 text-quiet text-sm">{queued} more waiting</span>}
      </div>
      <div
        ref={scrollsByKeys}
        className="flex min-h-0 flex-col gap-2 overflow-y-auto [@media(max-height:600px)]:shrink-0"
      >
        <Code id={what}>{summary || everything}</Code>
        {leadsTo.length > 0 && (
          <>
            <p className="text-sm">A link leads from there to:</p>
            <Code id={place}>{leadsTo.join('\n')}</Code>
          </>
        )}
        {proposed && <Code>{String(input[proposed])}</Code>}
        {replaced && (
          <>
            <p className="text-quiet text-sm">{proposed === next ? 'In place of:' : 'Takes out:'}</p>
            <Code>{replaced}</Code>
          </>
        )}
        {summary && more.length > 0 && <Code>{JSON.stringify(Object.fromEntries(more), null, 2)}</Code>}
        {summary && Object.keys(input).length > 1 && (
          <Disclosure summary="Show everything this would be given">{() => <Code>{everything}</Code>}</Disclosure>
        )}
      </div>
      <div className="flex shrink-0 flex-wrap gap-2">
        <Button
          ref={allow}
          look="first"
          aria-describedby={leadsTo.length > 0 ? `${what} ${place}` : what}
          {...button({ behavior: 'allow' })}
        >
          Allow
        </Button>
        {suggestions.map(({ id, text }) => (
          <Button
            key={id}
            title={honestCode(text)}
            {...button({ behavior: 'allow', suggestionIds: [id] })}
            className="max-w-full"
          >
            <span className="truncate">{honestCode(text)}</span>
          </Button>
        ))}
        <Button {...button({ behavior: 'deny' })}>Deny</Button>
      </div>
    </>
  )
}

const Code = ({ id, children }: { id?: string; children: string }) => (
  <pre
    id={id}
    className="shrink-0 whitespace-pre-wrap break-words rounded-box bg-well px-3 py-2 font-mono text-sm leading-normal"
  >
    {honestCode(children)}
  </pre>
)
