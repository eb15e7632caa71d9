// What stands below the transcript: how the reply goes, what it asks, and the place to write.

import { useEffect, useRef, useState } from 'react'
import { withNamedGifs } from '../../bridge/chat/message-markup.ts'
import { composerKey, selectCwd } from '../store/composer/composer.ts'
import { isOutOfReach } from '../store/out-of-reach.ts'
import { useAppStore } from '../store/use-app-store.tsx'
import { announce } from '../ui/keyboard/announce.ts'
import { Note } from '../ui/layout/prose.tsx'
import { LockedCompanion, useLocked } from '../ui/states/locked-companion.tsx'
import { OpenedByHandLine } from '../ui/states/opened-by-hand.tsx'
import { WrittenText } from '../ui/written-text.tsx'
import { ApprovalPanel } from './approvals/approval-panel.tsx'
import { Composer } from './composer/composer.tsx'
import { composerChat } from './composer/composer-state.ts'
import { HistoryFooter } from './history/history-footer.tsx'
import { MissingTools } from './missing-tools.tsx'
import { isStarting, openChat, openRows, openRunning } from './open-chat.ts'
import { TurnStatus } from './turn-status.tsx'

/**
 * One of three things closes the dock: the lock notice comes first, then the footer of an older
 * history volume, and the composer only when neither applies.
 */
export function ChatDock() {
  const locked = useLocked()
  const volume = useAppStore(({ historyVolumes, activeId }) => historyVolumes.find(({ id }) => id === activeId))
  // A companion must be chosen in any case. A chat that is already open can be written to without
  // a ready connection as long as the backend's identity is known; a new chat, with no activeId,
  // needs the connection to be ready.
  const ready = useAppStore(
    ({ agentId, activeId, connection, backendIdentity }) =>
      agentId !== null && (connection?.status === 'ready' || (activeId !== null && backendIdentity !== null)),
  )
  return (
    <div className="flex min-h-0 flex-col px-6 pt-2 pb-[18px]">
      <div className="group/dock relative mx-auto flex min-h-0 w-full max-w-column flex-col gap-2">
        <Status />
        <MissingTools />
        <OpenedByHandLine />
        <Approval />
        {locked && <WordsLeft />}
        {locked ? <LockedCompanion /> : volume ? <HistoryFooter volume={volume} /> : <Composer disabled={!ready} />}
      </div>
    </div>
  )
}

/** Typed or queued before the companion was locked, as by a handover: no field shows it any more. */
function WordsLeft() {
  const draft = useAppStore(state => state.drafts[composerKey(state)] ?? '')
  const { queue } = useAppStore(composerChat)
  // Queued messages first, then the draft. Those with nothing but blanks are left out, so the
  // section doesn't appear for an empty field.
  const texts = [...queue.map(({ text }) => withNamedGifs(text)), draft].filter(text => /\S/.test(text))
  if (texts.length === 0) return null
  return (
    <section
      aria-label="What you wrote here"
      className="flex max-h-[25vh] flex-col gap-1.5 overflow-y-auto rounded-box border border-line bg-panel px-3 py-2.5"
    >
      <Note>You wrote this here before the companion was locked. Copy it to say it elsewhere:</Note>
      {texts.map((text, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two can be the same
        <p key={index} className="wrap-anywhere select-text whitespace-pre-wrap leading-normal">
          <WrittenText>{text}</WrittenText>
        </p>
      ))}
    </section>
  )
}

function Status() {
  const starting = useAppStore(isStarting)
  const running = useAppStore(openRunning)
  const { activity, activityPhase, activityDetail, approvals, move } = useAppStore(openChat)
  const isOnOwnServer = useAppStore(({ settings }) => settings?.backend === 'remote')
  const rows = useAppStore(openRows)
  useEndAnnounced(running)
  // The server reports the approval phase, yet no request is here to be answered. As soon as one
  // arrives, approvals is no longer empty and the usual status is back.
  const isAskedElsewhere = useLasting(isOnOwnServer && activityPhase === 'approval' && approvals.length === 0)
  const shown = isAskedElsewhere
    ? { activity: 'Waiting for a permission', detail: ASKED_ELSEWHERE }
    : { activity: starting ? 'Starting' : activity, phase: activityPhase, detail: activityDetail }
  return <TurnStatus running={running} {...shown} rows={rows} move={move} />
}

const ASKED_ELSEWHERE =
  'The tool runs on another computer that uses this server, and is allowed in the Tallowmere there.'

/** The server says that it waits shortly before a question comes and after its answer has left: only longer waits count. */
const LASTING_MS = 2000

/**
 * True once holds has stayed true for the whole of LASTING_MS. A wait that ends after 1500 ms
 * clears its timer and never shows; one of 2500 ms shows for its last 500.
 */
function useLasting(holds: boolean): boolean {
  const [lasts, setLasts] = useState(false)
  useEffect(() => {
    if (!holds) return
    const timer = setTimeout(() => setLasts(true), LASTING_MS)
    // Setting it back belongs to the cleanup, or the next wait would count as lasting from its
    // first moment.
    return () => {
      clearTimeout(timer)
      setLasts(false)
    }
  }, [holds])
  return lasts
}

/** The line only goes away when a reply ends, and that can't be heard. */
function useEndAnnounced(running: boolean) {
  const chat = useAppStore(state => state.activeId)
  const ranIn = useRef<string | null>(null)
  useEffect(() => {
    // The check must come before the ref is overwritten, as it still holds the chat of the
    // previous run. A reply that ran in c1 and stops there is announced; when the person moves
    // from c1 to an idle c2, the ids differ and nothing is said.
    if (!running && chat !== null && ranIn.current === chat) announce('The reply has ended.')
    ranIn.current = running ? chat : null
  }, [running, chat])
}

function Approval() {
  const chat = useAppStore(openChat)
  const { approvals, approvalSending, approvalError } = chat
  const cwd = useAppStore(state => selectCwd(state, composerKey(state)))
  const respond = useAppStore(state => state.respondApproval)
  // Requests are asked one at a time, the first in the list; the panel is told only how many more
  // wait. Its key is the request's id, so the next request gets a fresh panel with none of the
  // last one's state.
  const [request] = approvals
  if (!request || isOutOfReach(chat)) return null
  return (
    <ApprovalPanel
      key={request.requestId}
      request={request}
      queued={approvals.length - 1}
      cwd={cwd}
      sending={approvalSending === request.requestId}
      error={approvalError}
      onDecide={decision => void respond(request.requestId, decision)}
    />
  )
}
