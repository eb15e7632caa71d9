/*
 * Shows one schedule with its timing, its state and, once unfolded, its message and past runs. The
 * presence of `cloud` decides between two kinds: with it the card only displays and reads the
 * history by another request, without it there are buttons to run, pause and delete. Those all go
 * through `act`, which keeps one request at a time and reports success through `onChanged`. The
 * card never alters `schedule` itself, so what it shows changes only when the parent passes a new
 * one.
 */
import { useState } from 'react'
import type { Schedule, ScheduleRun } from '../../../bridge/requests/schedules.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { Chevron, QuietToggle } from '../../ui/disclosure.tsx'
import { scrollsByKeys } from '../../ui/keyboard/scrolls-by-keys.ts'
import { Card } from '../../ui/layout/card.tsx'
import { ago, dateAndTime } from '../../ui/relative-time.ts'
import { Badge } from '../../ui/states/badge.tsx'
import { Failure } from '../../ui/states/failure.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { useReading } from '../../ui/use-reading.ts'
import { channelDisplayName, parseDelivery } from './schedule-prompt.ts'
import { scheduleTiming } from './schedule-timing.ts'

interface ScheduleCardProps {
  schedule: Schedule
  /** The place that keeps it. */
  label: string
  /** Given for one of Ruror Oviva's, which is only shown. */
  cloud?: { nextRunAt: string | null; targetName: string }
  /** Its chat is archived, and it comes no sooner than the chat is restored. */
  waits?: boolean
  /** Why nobody gets what it is to send. */
  unsent?: string | null
  /**
   * Called after a run, pause or deletion has succeeded, and not after a failure; the parent is to
   * bring the schedule up to date.
   */
  onChanged: () => void
}

type Action = 'run' | 'pause' | 'delete'

export function ScheduleCard({ schedule, label, cloud, waits = false, unsent = null, onChanged }: ScheduleCardProps) {
  const { id, agentId, name, status, prompt, lastRunAt, lastRunOutcome, lastRunError } = schedule
  const bridge = useBridge()
  // The request under way, or null. Any value disables all the action buttons, while only 'run'
  // also marks its button as busy.
  const [action, setAction] = useState<Action | null>(null)
  // The failure of the latest action. It is shown in preference to a failure to read the history,
  // as both share one place at the foot of the card.
  const [error, setError] = useState<string | null>(null)
  const [open, setOpen] = useState(false)
  // An id is handed over only while the card is unfolded, so a long list of closed cards doesn't
  // ask for every history. `round` is built from the last run's time and outcome: when either
  // changes, an open history is read again.
  const runs = useReading<ScheduleRun[]>(
    open ? id : null,
    () => (cloud ? bridge.listCloudScheduleRuns(agentId, id) : bridge.listScheduleRuns(id)),
    { round: `${lastRunAt} ${lastRunOutcome}` },
  )
  const paused = status === 'paused'
  // Fired and cancelled both count as over. The card then drops the pause button and the notes on
  // an archived chat or an unreachable bot, but a local schedule can still be run or deleted.
  const done = status === 'fired' || status === 'cancelled'
  // Where the schedule sends to is worked out from the text of its prompt, not from a field of its
  // own.
  const delivery = parseDelivery(prompt)

  async function act(action: Action, request: () => Promise<unknown>) {
    setAction(action)
    setError(null)
    // The failure handler is the second argument of `then`, so it takes only a rejected request,
    // not an error thrown by `onChanged`. A rejection ends here as a message, and the next line
    // still runs and frees the buttons.
    await request().then(onChanged, failure => setError(requestFailure(failure)))
    setAction(null)
  }

  return (
    <Card as="li" aria-label={name}>
      <div className="flex flex-wrap items-start gap-x-4 gap-y-2">
        <div className="flex min-w-56 flex-1 flex-col gap-1">
          <div className="flex flex-wrap items-center gap-2">
            <h3 className={`wrap-anywhere font-medium ${paused || done ? 'text-quiet' : ''}`}>{name}</h3>
            <Badge tone={cloud ? 'accent' : 'neutral'}>{label}</Badge>
            {paused && <Badge>Paused</Badge>}
            {done && <Badge>Done</Badge>}
          </div>
          <p className="wrap-anywhere">
            {scheduleTiming(schedule, cloud !== undefined)}
            {delivery.kind === 'channel' &&
              !unsent &&
              ` · sends to ${channelDisplayName(delivery.channelId)} (${delivery.name})`}
          </p>
          {waits && !done && <p>Its chat is archived. This schedule waits until the chat is restored.</p>}
          {unsent && !done && <p className="wrap-anywhere">{unsent}</p>}
          <p className="wrap-anywhere text-quiet text-sm">
            {cloud ? cloudStatus(cloud) : lastRun(schedule)}
            {lastRunError && <span className="text-bad"> · {lastRunError}</span>}
          </p>
        </div>
        {!cloud && (
          <div className="flex gap-2">
            <Button
              small
              busy={action === 'run'}
              disabled={action !== null}
              onClick={() => act('run', () => bridge.runScheduleNow(id))}
            >
              Run now
            </Button>
            {!done && (
              <Button
                small
                disabled={action !== null}
                onClick={() => act('pause', () => bridge.setSchedulePaused(id, !paused))}
              >
                {paused ? 'Resume' : 'Pause'}
              </Button>
            )}
          </div>
        )}
      </div>
      <div className="-my-1">
        <QuietToggle open={open} onToggle={setOpen}>
          <Chevron open={open} />
          Message and history
        </QuietToggle>
      </div>
      {open && (
        <div className="flex flex-col gap-3 text-sm leading-normal">
          <p
            ref={scrollsByKeys}
            className="wrap-anywhere max-h-72 overflow-y-auto whitespace-pre-wrap rounded-box bg-panel px-3 py-2"
          >
            {prompt}
          </p>
          {runs.value ? <Runs runs={runs.value} /> : !runs.error && <Loading />}
          {cloud ? (
            <p className="text-quiet">
              This schedule is owned by Ruror Oviva. Tallowmere shows it here without pretending it is a schedule stored
              on this computer.
            </p>
          ) : (
            <button
              type="button"
              disabled={action !== null}
              onClick={() => act('delete', () => bridge.deleteSchedule(id))}
              className="w-fit text-bad underline-offset-2 enabled:hover:underline disabled:opacity-50"
            >
              Delete this schedule
            </button>
          )}
        </div>
      )}
      <Failure>{error ?? runs.error}</Failure>
    </Card>
  )
}

/**
 * With no next run known, it says where the schedule is stored; the target is named in either
 * case.
 */
const cloudStatus = ({ nextRunAt, targetName }: NonNullable<ScheduleCardProps['cloud']>) =>
  `${nextRunAt ? `Next ${dateAndTime(nextRunAt)}` : 'Stored in Ruror Oviva'} · runs on ${targetName}`

/**
 * An empty result from `ago` becomes 'recently', so the sentence is never left without a time. The
 * outcome follows in brackets, except 'queued', which is left out as if there were none.
 */
function lastRun({ lastRunAt, lastRunOutcome }: Schedule): string {
  if (!lastRunAt) return "Hasn't run yet"
  const when = ago(Date.parse(lastRunAt), Date.now(), 'on ') || 'recently'
  return `Last ran ${when}${lastRunOutcome && lastRunOutcome !== 'queued' ? ` (${lastRunOutcome})` : ''}`
}

function Runs({ runs }: { runs: ScheduleRun[] }) {
  // The card draws this only once the history has been read, so an empty list means that there are
  // no runs, not that they are still loading.
  if (runs.length === 0) return <p className="text-quiet">No runs yet.</p>
  return (
    <ul className="flex flex-col gap-1 text-quiet">
      {runs.map(({ at, status, summary, error }, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: they never change places
        <li key={place} className="wrap-anywhere">
          {dateAndTime(at)}: {status}
          {summary && ` · ${summary}`}
          {error && <span className="text-bad"> ({error})</span>}
        </li>
      ))}
    </ul>
  )
}
