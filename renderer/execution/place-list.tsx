/*
 * Draws the menu from which a chat is moved to another place, with the state of the latest move
 * above the rows. The places and their loading state come in from the caller, while the move, its
 * sending flag and its error are read from the open chat in the store. Picking a row asks the
 * store to move the chat, and the store's next state then disables rows or shows the outcome. Long
 * lists are drawn in two steps so that the menu opens quickly.
 */
import { useEffect, useState } from 'react'
import type { ExecutionPlace } from '../../bridge/requests/execution.ts'
import { isMoving, isRetryOfSamePlace } from '../store/move-phases.ts'
import { useAppStore, useStoreApi } from '../store/use-app-store.tsx'
import { RefreshIcon } from '../ui/icons.tsx'
import { MenuItem, MenuLabel, MenuSeparator } from '../ui/overlays/menu.tsx'
import { Dot } from '../ui/states/dot.tsx'
import { moveNotice } from './move-notice.ts'
import { chipName, GETTING_READY } from './place-words.ts'
import { openChatOf, type usePlaces } from './use-places.ts'

/**
 * Also the tooltip of an offline row, and it takes the place of any other reason that place has
 * for refusing.
 */
const OFFLINE = "Offline — can't be moved to until it's back."
const NEW_CHAT = "Send a message first; there's no conversation to move yet."
/** Of hundreds of rows only those in sight are laid out. */
const ROWS = 'max-h-60 overflow-y-auto *:[contain-intrinsic-height:auto_20px] *:[content-visibility:auto]'
/** More than fit into the menu without scrolling. */
const FIRST_ROWS = 10
const LINE = 'wrap-anywhere px-2 py-1.5 text-sm leading-normal'
const TONES = { progress: '', warning: 'text-warn', error: 'text-bad' }

interface PlaceListProps {
  list: ReturnType<typeof usePlaces>
  marked: ExecutionPlace | undefined
}

/** What the open menu of places holds. */
export function PlaceList({ list: { ready, loading, places, error, reload }, marked }: PlaceListProps) {
  const store = useStoreApi()
  const isNew = useAppStore(state => state.activeId === null)
  const move = useAppStore(state => openChatOf(state).move)
  const moveSending = useAppStore(state => openChatOf(state).moveSending)
  const moveError = useAppStore(state => openChatOf(state).moveError)
  // The chat may also have been taken elsewhere by somebody else.
  const isPast = move?.phase === 'attached' && marked && marked.kind !== 'follow' && marked.id !== move.place.id
  // Once a chat is attached to one place but another is marked, 'Running on …' would name the
  // wrong one, so the notice is dropped. A marked 'follow' entry does not count as another place.
  const notice = isPast ? undefined : moveNotice(move)
  // Covers both the request being sent and the move that follows, so there is no gap in which a
  // second place could be picked.
  const busy = isMoving(move) || moveSending
  const shown = useFirstRowsFirst(places)
  // A failure to list the places hides one from the move, as there is room for a single alert.
  const failure = error ?? moveError

  function choose(placeId: string) {
    const { activeId, moveConversation } = store.getState()
    // The active chat is read at the moment of the click, not from the last render. A new chat has
    // no id yet, so nothing is moved.
    if (activeId) void moveConversation(activeId, placeId)
  }

  function row(place: ExecutionPlace) {
    const { id, current, online, moveBlocked } = place
    // The current place is never marked as refused; it is disabled by its own check. For the rest,
    // undefined means the place can be chosen.
    const refused = current ? undefined : online ? moveBlocked : OFFLINE
    // While a move is busy, the row of the same place stays open if asking again is allowed,
    // unless a request is being sent or the place refuses.
    const retry = isRetryOfSamePlace(move, id)
    const isMarked = id === marked?.id
    // Order is priority, as only the first true entry is shown. An offline place is also refused,
    // yet reads 'offline' and not 'unavailable'; the current place reads 'now' even if it is
    // marked.
    const words = [
      current && 'now',
      !online && 'offline',
      refused && 'unavailable',
      retry && busy && 'ask again',
      isMarked && 'next',
    ]
    return (
      <MenuItem
        key={id}
        icon={
          <span className="block px-1">
            <Dot tone={online ? 'good' : 'neutral'} />
          </span>
        }
        end={words.find(Boolean)}
        title={refused}
        marked={isMarked}
        disabled={current || refused !== undefined || moveSending || (busy && !retry)}
        onSelect={() => choose(id)}
      >
        <span className={refused ? 'text-quiet' : ''}>{chipName(place)}</span>
      </MenuItem>
    )
  }

  return (
    <div className="w-77">
      <MenuLabel>Where this runs</MenuLabel>
      {!ready && <p className={`${LINE} text-warn`}>Offline</p>}
      {notice && (
        <p title={notice.detail} className={`${LINE} ${TONES[notice.tone]}`}>
          {notice.line}
        </p>
      )}
      {moveSending && <p className={LINE}>{GETTING_READY}</p>}
      <div className={ROWS}>
        {shown?.map(row) ?? <p className={`${LINE} min-h-8 text-quiet`}>{loading ? 'Checking…' : isNew && NEW_CHAT}</p>}
      </div>
      <MenuSeparator />
      <MenuItem icon={<RefreshIcon />} staysOpen disabled={!ready || loading} onSelect={reload}>
        {loading ? 'Checking…' : 'Check again'}
      </MenuItem>
      {failure && (
        <p role="alert" className={`${LINE} text-bad`}>
          {failure}
        </p>
      )}
    </div>
  )
}

/** The rows in sight are painted first. The others follow in one go: a deferred render of them takes much longer. */
function useFirstRowsFirst(places: ExecutionPlace[] | undefined) {
  // Remembers which array has had its first rows painted, not just that one has, so a reloaded
  // list starts with its first rows again.
  const [painted, setPainted] = useState<ExecutionPlace[]>()
  useEffect(() => {
    // Up to ten places are already complete in the first slice, so no second render is needed.
    if (!places || places.length <= FIRST_ROWS) return
    let timer: ReturnType<typeof setTimeout> | undefined
    // A frame callback runs before the paint, so the timer set inside it lets the first rows reach
    // the screen before the full list is rendered.
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => setPainted(places))
    })
    // Cancels whichever of the two steps is still waiting, so an old list can't be set after a
    // newer one arrives or the menu closes.
    return () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
  }, [places])
  // With 300 places this gives 10 rows at first and all 300 once the same array has been stored.
  // Without places it stays undefined, which the list uses to show its placeholder text.
  return painted === places ? places : places?.slice(0, FIRST_ROWS)
}
