/*
 * Joins the list of places with the open chat's execution state to label a toolbar chip, and puts
 * the list itself in the chip's menu. The list is read again whenever the menu opens, while the
 * chip is worded from the last places known. A move being sent overrides the usual label, and
 * trouble with the list or the move adds a warning mark.
 */
import { moveNotice } from '../../execution/move-notice.ts'
import { PlaceList } from '../../execution/place-list.tsx'
import { chipName, GETTING_READY, whereabouts } from '../../execution/place-words.ts'
import { openChatOf, usePlaces } from '../../execution/use-places.ts'
import { useAppStore } from '../../store/use-app-store.tsx'
import { MonitorIcon } from '../../ui/icons.tsx'
import { ToolbarChip, ToolbarMenu } from './toolbar-chip.tsx'

/** Where the chat runs, and the way to another place. Any place but this application is named on the chip. */
export function ExecutionPlaces() {
  const list = usePlaces()
  const execution = useAppStore(state => openChatOf(state).execution)
  const defaultDevice = useAppStore(({ settings }) => settings?.executionComputer?.deviceId)
  // A recorded error always counts. Otherwise the tone of the move's notice decides, and a move
  // without a notice is taken as "progress", so that an ordinary chat gets no mark.
  const hasTrouble = useAppStore(state => {
    const { move, moveError } = openChatOf(state)
    return Boolean(moveError) || (moveNotice(move)?.tone ?? 'progress') !== 'progress'
  })
  const isLeaving = useAppStore(state => openChatOf(state).moveSending === true)
  // Worded from the last known places rather than the list's present state, and shared with the
  // list below, so the chip and the menu mark the same place.
  const { marked, label, tooltip } = whereabouts(list.lastPlaces, execution, defaultDevice)
  return (
    <ToolbarMenu
      onOpenChange={open => open && list.reload()}
      button={
        <ToolbarChip label={isLeaving ? GETTING_READY : label} tooltip={isLeaving ? GETTING_READY : tooltip}>
          <MonitorIcon />
          {isLeaving && <span>Getting ready…</span>}
          {!isLeaving && marked && marked.kind !== 'app' && (
            <span className="max-w-32 truncate">{chipName(marked)}</span>
          )}
          {(!list.ready || list.error || hasTrouble) && <span className="font-semibold text-warn">!</span>}
        </ToolbarChip>
      }
    >
      <PlaceList list={list} marked={marked} />
    </ToolbarMenu>
  )
}
