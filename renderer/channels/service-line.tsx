/*
 * Shows how the channel service is doing, as a quiet line while it starts or runs and as a failure
 * notice otherwise. The status is read from the store; the link in the notice only asks the bridge
 * to recover the service, and doesn't change the status itself. A countdown beside the link
 * renders once a second while the notice is up.
 */
import { useEffect, useState } from 'react'
import type { ChannelServiceStatus } from '../../bridge/records/connection.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { Dot } from '../ui/states/dot.tsx'
import { Failure } from '../ui/states/failure.tsx'
import { InlineNotice } from '../ui/states/notice.tsx'
import { Spinner } from '../ui/states/spinner.tsx'
import { TextLink } from '../ui/text-link.tsx'
import { useWork } from '../ui/use-work.ts'

/** Whether the program that runs the bots is up, and the way to start it when it isn't. */
export function ChannelServiceLine() {
  const bridge = useBridge()
  const service = useAppStore(state => state.channelService)
  // This error is that of the recovery request. Why the service itself is down comes as the reason
  // in its status.
  const { busy, error, run } = useWork()
  // Nothing is drawn before a status is known or while the service is off. The hooks stand above
  // this return because React needs them called in the same order on every render.
  if (!service || service.state === 'off') return null
  const { state, reason, recovered } = service
  // Any state that gets past this is drawn as a failure, and all but "blocked" are called stopped.
  if (state === 'starting' || state === 'running') {
    return (
      <p role="status" className="flex items-center gap-2 text-quiet text-sm">
        {state === 'starting' ? <Spinner size={14} /> : <Dot tone="good" />}
        {state === 'starting'
          ? 'Channel service starting…'
          : `Channel service running${recovered ? ' · recovered after an unclean exit' : ''}`}
      </p>
    )
  }
  return (
    <InlineNotice kind="failure" role="status">
      <strong className="font-semibold">
        {state === 'blocked' ? 'Channel service blocked' : 'Channel service stopped'}
      </strong>
      {reason && <p>{reason}</p>}
      <div className="flex gap-3">
        <Countdown service={service} />
        <TextLink disabled={busy} onClick={() => run(() => bridge.recoverChannelService())}>
          {state === 'blocked' ? 'Recover' : 'Try now'}
        </TextLink>
      </div>
      <Failure>{error}</Failure>
    </InlineNotice>
  )
}

function Countdown({ service: { nextRetryAt } }: { service: ChannelServiceStatus }) {
  // The number itself is never read. Changing it makes the component render again, and that reads
  // the clock anew.
  const [, setTick] = useState(0)
  useEffect(() => {
    const timer = setInterval(() => setTick(tick => tick + 1), 1000)
    // Stops the ticking when the notice goes away, for example once the service is starting again.
    return () => clearInterval(timer)
  }, [])
  // No retry is planned, so there is nothing to count down to. Otherwise the time left is rounded
  // up, so 2300 ms shows as 3s, and a moment already past shows as 0s and not as a negative
  // number.
  if (nextRetryAt === null) return null
  // It isn't read out every second.
  return (
    <span aria-live="off" className="text-quiet tabular-nums">
      Retrying in {Math.max(0, Math.ceil((nextRetryAt - Date.now()) / 1000))}s
    </span>
  )
}
