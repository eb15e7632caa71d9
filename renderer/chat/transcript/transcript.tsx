/*
 * Draws the open chat as a scrolling column, or a placeholder when there is nothing to show.
 * Transcript reads the state of the chat from the store and leaves following, jumping and keeping
 * the place to useTranscriptScroll, whose refs have to sit on the scroller and the column. The
 * rows come through Rows, which wraps the list in the look they share. Stretches that aren't drawn
 * yet reach the one PatientStretches of this transcript through context.
 */
import { useEffect, useMemo, useState } from 'react'
import { localZone } from '../../../bridge/calendar-time.ts'
import type { AppState } from '../../store/state.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { ArrowDownIcon } from '../../ui/icons.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { copyWords } from '../markdown/copied-words.ts'
import { type TranscriptLook, TranscriptLookProvider } from '../messages/message-look.ts'
import { openChat, openRows } from '../open-chat.ts'
import { PatientStretches, PatientStretchesContext } from './patient-stretches.ts'
import { Placeholder } from './placeholder.tsx'
import { TranscriptList } from './transcript-list.tsx'
import { useTranscriptScroll } from './use-transcript-scroll.ts'
import { viewportOf } from './viewports.ts'

export function Transcript() {
  const activeId = useAppStore(state => state.activeId)
  const { loaded, passage, error, historyError, ...newest } = useAppStore(openChat)
  // While a passage is open, its own `loading` and `hasMore` count, and not those of the newest
  // messages.
  const { loading, hasMore } = passage ?? newest
  const loadLater = useAppStore(state => state.loadLater)
  const empty = useAppStore(state => openRows(state).length === 0)
  const overPicture = useAppStore(hasBackground)
  const failure = error ?? historyError
  const loadingFirst = activeId !== null && !loaded
  // Loading and failures are shown in the column too, so the placeholder is left for a chat
  // without rows, loading or error. The hook needs to know, since the column comes and goes with
  // this and has to be observed anew.
  const filled = !empty || loadingFirst || Boolean(failure)
  const { scroller, content, scope, following, onScroll, jumpToLatest, loadEarlier } = useTranscriptScroll(filled)
  // Made once and kept in state, so the context value stays the same and doesn't make the
  // stretches render again.
  const [patient] = useState(() => new PatientStretches())
  // Layout effects run before this one, so a stretch can call wait before the scroller is known
  // here.
  useEffect(() => patient.watch(scroller.current!), [patient, scroller])
  // The key of the row where the person left this chat, or null if they were at the end or nothing
  // is remembered. It is read when the scope changes and not while scrolling: remembering a
  // viewport changes a plain map, which renders nothing.
  const place = useMemo(() => {
    const left = viewportOf(scope)
    return left && !left.atBottom && left.row ? left.row.key : null
  }, [scope])

  // The button for later messages belongs to a passage. "Jump to latest" shows there even when the
  // scroller is at its end, because that isn't the end of the chat; jumpToLatest leaves the
  // passage first.
  return (
    <div className="relative min-h-8 flex-1">
      <div
        ref={scroller}
        data-transcript
        onScroll={onScroll}
        // What is chosen across several messages.
        onCopy={copyWords}
        // Quiet words can't be told from a light picture in the dark, or from a dark one in the light.
        className={`h-full overflow-y-auto px-3.5 pt-5 pb-6 [scrollbar-gutter:stable_both-edges] ${overPicture ? '[--text-2:var(--text)] [--text-3:var(--text)]' : ''}`}
      >
        {filled ? (
          <div ref={content} className="mx-auto max-w-column">
            {loadingFirst && <Loading label="Loading messages" />}
            {loaded && hasMore && (
              <div className="flex justify-center pb-2">
                <Button small look="plain" busy={loading} onClick={loadEarlier}>
                  Load earlier messages
                </Button>
              </div>
            )}
            <PatientStretchesContext value={patient}>
              <Rows place={place} />
            </PatientStretchesContext>
            {activeId && passage && (
              <div className="flex justify-center pt-2">
                <Button small look="plain" busy={loading} onClick={() => void loadLater(activeId)}>
                  Load later messages
                </Button>
              </div>
            )}
            {failure && <Failure text={failure} again={empty} />}
          </div>
        ) : (
          <Placeholder />
        )}
      </div>
      {!overPicture && (
        // Below it stands what the companion is doing.
        <div className="pointer-events-none absolute inset-x-3.5 bottom-0 h-8 bg-linear-to-t from-page to-transparent" />
      )}
      {(passage || !following) && !empty && (
        <button
          type="button"
          aria-label="Jump to latest"
          title="Jump to latest"
          onClick={jumpToLatest}
          className="absolute bottom-8 left-1/2 grid size-9 -translate-x-1/2 place-items-center rounded-full border border-line-strong bg-card text-quiet shadow-lifted transition-colors hover:text-ink"
        >
          <ArrowDownIcon />
        </button>
      )}
    </div>
  )
}

/**
 * `again` is true when no rows are shown. Then the whole history can be asked for once more; with
 * rows in place, the text stands without a button.
 */
function Failure({ text, again }: { text: string; again: boolean }) {
  const activeId = useAppStore(state => state.activeId)
  const loadHistory = useAppStore(state => state.loadHistory)
  return (
    <InlineNotice
      kind="failure"
      className="my-2"
      actions={
        again &&
        activeId && (
          <Button small onClick={() => void loadHistory(activeId)}>
            Try again
          </Button>
        )
      }
    >
      <p className="whitespace-pre-wrap">{text}</p>
    </InlineNotice>
  )
}

/**
 * False as well while no agent is chosen or the looks haven't come.
 */
const hasBackground = ({ looks, agentId }: AppState) => Boolean(agentId && looks?.agents[agentId]?.background)

/**
 * Reads the look here and not in Transcript, so that a new name or a changed setting renders the
 * list without the scroller around it.
 */
function Rows({ place }: { place: string | null }) {
  const look = useLook()
  return (
    <TranscriptLookProvider value={look}>
      <TranscriptList place={place} />
    </TranscriptLookProvider>
  )
}

/**
 * Gathers the look from several small selections. useMemo keeps the same object until one of the
 * values changes; a new one at every render would make all readers of the context render again.
 */
function useLook(): TranscriptLook {
  // `||` and not `??`, so an empty name becomes "Agent" too.
  const companion = useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.name || 'Agent')
  const look = useAppStore(({ looks, agentId }) => (agentId ? looks?.agents[agentId] : undefined))
  const personPicture = useAppStore(({ looks }) => looks?.me.avatar ?? null)
  // Shown unless switched off outright: settings that haven't come yet count as on.
  const showReasoning = useAppStore(({ settings }) => settings?.showReasoning !== false)
  const showCompactions = useAppStore(({ settings }) => settings?.showCompactions !== false)
  const companionPicture = look?.avatar ?? null
  const overPicture = useAppStore(hasBackground)
  // Read once at mounting, so days and times keep to one zone as long as this stands.
  const [timeZone] = useState(localZone)
  return useMemo(
    () => ({ companion, companionPicture, overPicture, personPicture, showReasoning, showCompactions, timeZone }),
    [companion, companionPicture, overPicture, personPicture, showReasoning, showCompactions, timeZone],
  )
}
