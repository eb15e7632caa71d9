import { useAppStore } from '../../store/use-app-store.tsx'
import { Disclosure } from '../disclosure.tsx'
import { InlineNotice } from './notice.tsx'
import { OpenBackups } from './open-backups.tsx'

const WHAT_IS_MISSING = 'This restored copy was opened by hand, so it has no tools, schedules or bots.'
const WHAT_TO_DO =
  "Its tools come back through a copy of its own, which keeps all that was said: in Settings → Backups, back it up, restore that backup, and hand over to the new copy with everything approved. Schedules, bots and connectors don't come along; set them up again on the new copy."
/** There, no copy can take over. */
const WHAT_TO_DO_ON_CLOUD =
  "Its tools don't come back on Ruror Oviva, only on this computer: back the copy up in Settings → Backups, choose “This computer” in Settings → Connection, restore that backup there and open it. The new copy says how to go on."

const useIsOpenedByHand = () =>
  useAppStore(({ agents, agentId }) => agents.find(({ id }) => id === agentId)?.openedByHand === true)

function WhatToDo() {
  const isOnCloud = useAppStore(({ connection }) => connection?.backend === 'cloud')
  return isOnCloud ? WHAT_TO_DO_ON_CLOUD : WHAT_TO_DO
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
