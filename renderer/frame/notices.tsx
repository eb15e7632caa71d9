// The messages that pass by at the top of the window: what failed or was done, and a chat that has news.

import { type ReactNode, useCallback, useEffect, useState } from 'react'
import { workKey } from '../store/long-work.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { Button } from '../ui/button.tsx'
import { IconButton } from '../ui/icon-button.tsx'
import { CheckIcon, CloseIcon } from '../ui/icons.tsx'
import { announceWords } from '../ui/keyboard/announce.ts'
import { Dot } from '../ui/states/dot.tsx'
import { endOfWork } from './end-of-work.ts'

const NOTICE_TIMEOUT_MS = 8000
const FINISHED_TIMEOUT_MS = 10_000

/**
 * Ends a message after its time, which begins anew with every new one. Nothing goes away under somebody's hands: the
 * keyboard would be on the next best button, which may allow a command.
 */
function useTimeout(message: unknown, ms: number, end: () => void) {
  const [pointed, setPointed] = useState(false)
  const [focused, setFocused] = useState(false)
  useEffect(() => {
    if (!message || pointed || focused) return
    const timer = setTimeout(end, ms)
    return () => clearTimeout(timer)
  }, [message, pointed, focused, ms, end])
  // The next message is another one, wherever the pointer was.
  useEffect(() => {
    if (message) return
    setPointed(false)
    setFocused(false)
  }, [message])
  return {
    onPointerEnter: () => setPointed(true),
    onPointerLeave: () => setPointed(false),
    onFocus: () => setFocused(true),
    onBlur: () => setFocused(false),
  }
}

// Over an open dialog, news passes at the lower edge, where it hides no title. A list that a button opens is a dialog too,
// but has a side, and may lie at that edge.
const OVER_DIALOG_TOP = '[body:has([role=dialog][data-open]:not([data-side]))_&]:top-3'
const OVER_DIALOG_BOTTOM =
  '[body:has([role=dialog][data-open]:not([data-side]))_&]:top-auto [body:has([role=dialog][data-open]:not([data-side]))_&]:bottom-3'

interface PassingProps {
  role: 'alert' | 'status'
  /** What keeps it while somebody is at it. */
  held?: ReturnType<typeof useTimeout>
  look: string
  onDismiss: () => void
  children: ReactNode
}

const Passing = ({ role, held, look, onDismiss, children }: PassingProps) => (
  <div
    role={role}
    ref={role === 'status' ? announceWords : undefined}
    {...held}
    className={`fixed inset-x-3 mx-auto flex w-fit max-w-[560px] items-center gap-3 rounded-box border py-2 pr-2 pl-4 leading-normal shadow-lifted ${look}`}
  >
    {children}
    <IconButton small label="Dismiss" onClick={onDismiss}>
      <CloseIcon />
    </IconButton>
  </div>
)

export function Notice() {
  const notice = useAppStore(state => state.notice)
  const setNotice = useAppStore(state => state.setNotice)
  const dismiss = useCallback(() => setNotice(null), [setNotice])
  const held = useTimeout(notice, NOTICE_TIMEOUT_MS, dismiss)
  if (!notice) return null
  const done = typeof notice === 'string' ? undefined : notice.done
  return (
    // Each message below the others that show.
    <Passing
      role={done ? 'status' : 'alert'}
      held={held}
      look={`${OVER_DIALOG_TOP} top-[max(12px,anchor(--finished_bottom,0px)+8px)] z-[70] text-ink [anchor-name:--notice] ${done ? 'border-line-strong bg-card' : 'border-bad bg-bad-tint'}`}
      onDismiss={dismiss}
    >
      {done && <CheckIcon className="shrink-0 text-good" />}
      <span className="min-w-0 flex-1 break-words">{done ?? (notice as string)}</span>
    </Passing>
  )
}

/** Tells how long work ended that no screen shows any more. It stays until the person has seen it. */
export function WorkNotice() {
  const work = useAppStore(({ longWork }) => {
    const untold = Object.values(longWork).filter(({ end, isSeen }) => end && !isSeen)
    return untold.find(({ end }) => !end?.ok) ?? untold[0]
  })
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === work?.agentId)?.name)
  const forget = useAppStore(state => state.forgetWork)
  const openSettings = useAppStore(state => state.openSettings)
  if (!work?.end) return null
  const words = endOfWork(work, work.end, name ?? work.name)
  const dismiss = () => forget(workKey(work))
  return (
    <Passing
      role={words.failed ? 'alert' : 'status'}
      look={`top-[max(12px,anchor(--finished_bottom,0px)+8px,anchor(--notice_bottom,0px)+8px)] ${OVER_DIALOG_BOTTOM} z-[60] ${words.failed ? 'border-bad bg-bad-tint' : 'border-line-strong bg-card'}`}
      onDismiss={dismiss}
    >
      <span className="min-w-0 flex-1 break-words">{words.text}</span>
      {words.settings && (
        <Button
          small
          onClick={() => {
            dismiss()
            openSettings(words.settings!)
          }}
        >
          Open
        </Button>
      )}
    </Passing>
  )
}

export function FinishedNotice() {
  // It would lie over what the tour shows: the list of chats has the news meanwhile.
  const finished = useAppStore(({ finished, settings }) => (settings?.welcomed && !settings.toured ? null : finished))
  const title = useAppStore(
    ({ conversations }) => conversations.find(({ id }) => id === finished?.conversationId)?.title,
  )
  const openFinished = useAppStore(state => state.openFinished)
  const dismiss = useAppStore(state => state.dismissFinished)
  const held = useTimeout(finished, FINISHED_TIMEOUT_MS, dismiss)
  if (!finished) return null
  const waiting = finished.kind === 'waiting'
  const where = title ? `in "${title}"` : 'in another chat'
  return (
    <Passing
      role="status"
      held={held}
      look={`top-3 ${OVER_DIALOG_BOTTOM} z-[50] bg-card [anchor-name:--finished] ${waiting ? 'border-warn' : 'border-line-strong'}`}
      onDismiss={dismiss}
    >
      <Dot tone={waiting ? 'warn' : 'accent'} />
      <span className="min-w-0 flex-1 break-words">
        {waiting ? 'Your agent is waiting for you' : 'Your agent finished'} {where}.
      </span>
      <Button small onClick={() => void openFinished(finished.conversationId)}>
        Open
      </Button>
    </Passing>
  )
}
