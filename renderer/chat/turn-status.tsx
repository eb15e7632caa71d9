/*
 * Turns a chat's running state, its activity and a possible move into one status line. A move
 * notice beyond mere progress comes first until it is dismissed; after that a move under way, then
 * a running turn, becomes the Activity to describe. With none of these the line is rendered
 * without a text. One clock, started anew whenever the activity's key changes, feeds both the
 * wording and the elapsed time, so the two agree.
 */
import { type ReactNode, useEffect, useState } from 'react'
import type { ActivityPhase } from '../../bridge/records/chat.ts'
import type { MoveState } from '../../bridge/records/execution.ts'
import { moveNotice } from '../execution/move-notice.ts'
import { isMoving } from '../store/move-phases.ts'
import type { ShownRow } from '../store/rows/rows.ts'
import { Disclosure } from '../ui/disclosure.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { CloseIcon } from '../ui/icons.tsx'
import { scrollsByKeys } from '../ui/keyboard/scrolls-by-keys.ts'
import { READABLE } from './composer/composer-look.ts'
import {
  type Activity,
  activityKey,
  describeActivity,
  elapsedLabel,
  isFirstPhrase,
  isWorking,
  phaseOf,
} from './tool-calls/activity-wording.ts'

interface TurnStatusProps {
  running: boolean
  activity: string | null
  phase?: ActivityPhase | null
  detail?: string | null
  rows: ShownRow[]
  move?: MoveState
}

/**
 * Looks for a notice that isn't progress. Any tone but 'error' takes the warning look.
 */
const TROUBLE = {
  warning: { dot: 'bg-warn', look: 'text-warn' },
  error: { dot: 'bg-bad', look: 'text-bad' },
}

/** One line on whether anything still happens here, and what. */
export function TurnStatus({ running, activity, phase, detail, rows, move }: TurnStatusProps) {
  // Holds the version of the hidden notice rather than a yes or no, so a later phase or revision
  // of the same move is shown again.
  const [dismissed, setDismissed] = useState('')
  const notice = moveNotice(move)
  const version = JSON.stringify([move?.conversationId, move?.moveId, move?.phase, move?.revision])
  const trouble = notice && notice.tone !== 'progress' && dismissed !== version ? notice : undefined
  // A move under way wins over a running turn. A turn with no activity text yet reads "Starting".
  const doing: Activity | undefined =
    notice && isMoving(move)
      ? { label: notice.line, phase: 'moving', detail: notice.detail }
      : running
        ? { label: activity || 'Starting', phase, detail }
        : undefined
  // Called before the early returns, since hooks must run in the same order on each render.
  // Without a key no timer runs, as while trouble is shown.
  const { seconds, offset } = useClock(trouble || !doing ? undefined : activityKey(doing, rows))

  if (trouble) {
    return (
      <StatusLine
        {...TROUBLE[trouble.tone === 'error' ? 'error' : 'warning']}
        text={trouble.line}
        detail={trouble.detail}
      >
        {trouble.settled && (
          <IconButton
            small
            label="Dismiss this notice"
            tooltip="Hide this notice. Nothing about the conversation changes."
            onClick={() => setDismissed(version)}
          >
            <CloseIcon size={14} />
          </IconButton>
        )}
      </StatusLine>
    )
  }
  // Each return has a StatusLine at its root, so React keeps the same elements from one state to
  // the next.
  if (!doing) return <StatusLine />
  const elapsed = elapsedLabel(seconds)
  return (
    <StatusLine
      dot={isWorking(phaseOf(doing)) ? 'bg-accent motion-safe:animate-pulse' : 'bg-hint'}
      {...describeActivity(doing, rows, seconds, offset)}
      // A screen reader hears what changed, not each new way to say it.
      silent={!isFirstPhrase(seconds)}
    >
      {elapsed && (
        <span aria-hidden className="shrink-0 text-hint tabular-nums">
          {elapsed}
        </span>
      )}
    </StatusLine>
  )
}

/**
 * Inclusive: the draw is multiplied by 8 and rounded down, which gives 0 to 7.
 */
const LARGEST_OFFSET = 7

/** Whole seconds since the key last changed, and a random number drawn then. */
function useClock(key: string | undefined) {
  const start = () => ({ key, seconds: 0, offset: Math.floor(Math.random() * (LARGEST_OFFSET + 1)) })
  const [clock, setClock] = useState(start)
  // Set during render, so React renders again before anything is painted and old seconds never
  // stand beside a new activity. The new clock carries the new key, which ends the repetition.
  if (clock.key !== key) setClock(start())
  useEffect(() => {
    if (key === undefined) return
    // Seconds are measured from here, not counted by ticks: a tick that comes late, at 3100 ms,
    // still gives 3.
    const begun = performance.now()
    const timer = setInterval(() => {
      const seconds = Math.floor((performance.now() - begun) / 1000)
      // A tick that belongs to an earlier key leaves the clock as it is.
      setClock(clock => (clock.key === key ? { ...clock, seconds } : clock))
    }, 1000)
    return () => clearInterval(timer)
  }, [key])
  return clock
}

interface StatusLineProps {
  dot?: string
  look?: string
  text?: string
  /**
   * With a detail the line gives up its place over the transcript and takes up room of its own.
   */
  detail?: string | null
  silent?: boolean
  children?: ReactNode
}

/** In the space that a transcript has at its end, so that nothing moves when a reply begins or ends. */
const OVER_TRANSCRIPT = 'absolute bottom-full left-0 mb-1'

/** It stays in the page without a text too, since only a live region that was there before is read out. */
const StatusLine = ({ dot, look = 'text-quiet', text, detail, silent, children }: StatusLineProps) => (
  <div className={`text-sm ${text ? READABLE : ''} ${detail ? '' : OVER_TRANSCRIPT}`}>
    <div className="flex min-w-0 items-center gap-2">
      {dot && <span aria-hidden className={`size-[7px] shrink-0 rounded-full ${dot}`} />}
      <span role="status" aria-live={silent ? 'off' : 'polite'} className={`min-w-0 truncate ${look}`}>
        {text && (
          <span key={text} className="transition-opacity starting:opacity-0">
            {text}
          </span>
        )}
      </span>
      {children}
    </div>
    {detail && (
      <Disclosure summary="Details" className="ml-[15px]">
        {() => (
          <p
            ref={scrollsByKeys}
            className="max-h-40 overflow-y-auto whitespace-pre-wrap break-words text-quiet leading-normal"
          >
            {detail}
          </p>
        )}
      </Disclosure>
    )}
  </div>
)
