/*
 * Shows a button while the channel service has failed or is blocked, which leads to the channels
 * screen.
 */
import { useAppStore } from '../../store/use-app-store.tsx'
import { Dot } from '../../ui/states/dot.tsx'

/** Says that no bot answers, wherever the person is but on the screen that says it better. */
export function ChannelServiceNotice() {
  const service = useAppStore(state => state.channelService)
  const onScreen = useAppStore(state => state.view === 'channels')
  const openChannels = useAppStore(state => state.openChannels)
  // A service whose state isn't known yet counts as no problem. Past this line it is there, so its
  // reason and state can be read.
  if (onScreen || (service?.state !== 'failed' && service?.state !== 'blocked')) return null
  return (
    <button
      type="button"
      title={service.reason ?? undefined}
      onClick={openChannels}
      className="mx-2.5 mb-2 flex shrink-0 min-h-[34px] items-center gap-2.5 rounded-control px-2 text-left text-bad transition-colors hover:bg-hover"
    >
      <span className="grid w-4 place-items-center">
        <Dot tone="bad" />
      </span>
      {service.state === 'blocked' ? 'Channels need attention' : 'Channels off · retrying'}
    </button>
  )
}
