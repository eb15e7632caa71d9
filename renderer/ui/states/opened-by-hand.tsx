import { useAppStore } from '../../store/use-app-store.tsx'
import { Disclosure } from '../disclosure.tsx'
import { InlineNotice } from './notice.tsx'
import { OpenBackups } from './open-backups.tsx'

const WHAT_IS_MISSING = 'This restored copy was opened by hand, so it has no tools, schedules or bots.'
const WHAT_TO_DO =
  "Its tools come back through a copy of its own, which keeps all that was said: in Settings → Backups, back it up, restore that backup, and hand over to the new copy with everything approved. Schedules, bots and connectors don't come along; set them up again on the new copy."

const useIsOpenedByHand = () =>
  useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.openedByHand === true)

/** A copy can take over only where no other program has its companions too. */
function WhatToDo() {
  const isOnCloud = useAppStore(({ connection }) => connection?.backend === 'cloud')
  const isInLettaHome = useAppStore(({ settings }) => settings?.useRealLettaHome === true)
  if (!isOnCloud && !isInLettaHome) return WHAT_TO_DO
  const wayThere = isOnCloud
    ? 'choose “This computer” in Settings → Connection'
    : 'switch off “Use my existing Verur Uzaz folder” in Settings → Diagnostics'
  return `Its tools don't come back here, only among Tallowmere's own companions on this computer: back the copy up in Settings → Backups, ${wayThere}, restore that backup there and open it. The new copy says how to go on.`
}

/** Says of a copy that was opened by hand what it goes without; nothing of any other companion. */
export function OpenedByHand() {
  const isOpenedByHand = useIsOpenedByHand()
  if (!isOpenedByHand) return null
  return (
    <InlineNotice actions={<OpenBackups />}>
      {WHAT_IS_MISSING} <WhatToDo />
    </InlineNotice>
  )
}

/** The same in a line, for the place above the composer. */
export const OpenedByHandLine = () =>
  useIsOpenedByHand() && (
    <Disclosure summary="No tools, schedules or bots">
      {() => (
        <p className="ml-[22px] text-quiet text-sm leading-normal">
          {WHAT_IS_MISSING} <WhatToDo />
        </p>
      )}
    </Disclosure>
  )
