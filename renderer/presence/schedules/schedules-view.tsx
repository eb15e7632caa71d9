// A companion's schedules, kept apart by the place that owns and fires them.

import type { ReactNode } from 'react'
import type { Backend } from '../../../bridge/records/settings.ts'
import type { CloudSchedule } from '../../../bridge/requests/schedules.ts'
import { draftKey } from '../../store/kept-drafts.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { PlusIcon } from '../../ui/icons.tsx'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { Lead, Note } from '../../ui/layout/prose.tsx'
import { Screen } from '../../ui/layout/screen.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { inOwnDirection } from '../../ui/own-direction.ts'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { ReadingState } from '../../ui/states/reading-state.tsx'
import { useKeptForm } from '../../ui/use-kept-form.ts'
import { useReading } from '../../ui/use-reading.ts'
import { useOwnBots, whyUnsent } from './own-bots.ts'
import { ScheduleCard } from './schedule-card.tsx'
import { newSchedule, type ScheduleDraft, ScheduleForm } from './schedule-form.tsx'
import { parseDelivery } from './schedule-prompt.ts'

/** How often what came of a run is asked for while it runs. */
const RUNNING_MS = 3000

/**
 * Only picks values out of the store. The agent's id can be null, and the name then falls back to
 * general words.
 */
export function SchedulesView() {
  const agentId = useAppStore(state => state.agentId)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name ?? 'Your agent')
  const backend = useAppStore(({ connection }) => connection?.backend)
  return (
    <Screen title={`${inOwnDirection(name)}'s schedules`}>
      <Schedules agentId={agentId} name={name} backend={backend} />
    </Screen>
  )
}

interface SchedulesProps {
  agentId: string | null
  name: string
  backend: Backend | undefined
}

/**
 * Holds up to four readings and the kept form side by side, so that a failure of one leaves the
 * others on screen. Cards and form report back through `refresh`, which reads everything again
 * instead of patching the lists by hand.
 */
function Schedules({ agentId, name, backend }: SchedulesProps) {
  const bridge = useBridge()
  // A null key means there is nothing to read, so the cloud's schedules and computers are asked
  // for only with a cloud backend.
  const ofCloud = backend === 'cloud' ? agentId : null
  // Kept under a key for this agent, so an unfinished draft outlasts the screen and doesn't turn
  // up under another agent.
  const form = useKeptForm<ScheduleDraft>(draftKey('schedule', agentId))
  // A form that was saved from here earlier closes when its schedule is there.
  const runtime = useReading(agentId, () => bridge.listSchedules(agentId!), {
    round: form.opening,
    // Polls only while some schedule's last run is still queued. Null ends the polling once every
    // run has its outcome.
    everyMs: schedules => (schedules?.some(({ lastRunOutcome }) => lastRunOutcome === 'queued') ? RUNNING_MS : null),
  })
  // Read apart from the runtime's list, because either can fail while the other is still worth
  // showing.
  const cloud = useReading(ofCloud, () => bridge.listCloudSchedules(agentId!))
  // What another server does about an archived chat isn't known here.
  const archived = useReading(backend === 'remote' ? null : agentId, () => bridge.listArchivedConversations(agentId!))
  // Needed only to put a name to a cloud schedule's target device.
  const computers = useReading(ofCloud, bridge.listExecutionComputers)
  // A run may have found its bot stopped.
  const ownBots = useOwnBots(agentId, runtime.value?.map(({ lastRunOutcome }) => lastRunOutcome).join())
  // The New schedule button that takes this ref is gone while a draft is open, and is drawn again
  // when the draft closes.
  const opener = useOpener(form.draft !== null)
  // Anything but a remote backend counts as this computer, the cloud included: its own schedules
  // are listed under a separate heading.
  const place = backend === 'remote' ? 'Your server' : 'This computer'
  // A null target is the sandbox. A device that isn't in the list, or a list that hasn't been read
  // yet, gives the general wording, so the card needn't wait for the computers.
  const targetName = ({ targetDeviceId }: CloudSchedule) =>
    targetDeviceId === null
      ? 'Cloud sandbox'
      : (computers.value?.find(({ deviceId }) => deviceId === targetDeviceId)?.name ?? 'a connected computer')

  // Given to the cards as `onChanged` and to the form as `onSaved`. It covers all the readings
  // because a card's text draws on several of them: the schedule itself, the archived chats and
  // the computer names.
  function refresh() {
    // The promises are not awaited, so one slow source doesn't hold up the others.
    for (const reading of [runtime, cloud, archived, computers]) void reading.read()
  }

  return (
    <>
      <div className="flex flex-col gap-2">
        <Lead>
          Messages {name} gets on a timetable. Tallowmere keeps each schedule tied to the place that owns and fires it.
        </Lead>
        <Note>
          Ruror Oviva schedules keep firing when Tallowmere is closed. {place} schedules run only while their owning
          runtime is available.
        </Note>
      </div>
      <ReadingState reading={runtime} />
      {cloud.error && (
        <InlineNotice kind="failure">
          {!runtime.error && `${place} schedules are still shown, but `}Ruror Oviva schedules could not be loaded:{' '}
          {cloud.error}
        </InlineNotice>
      )}
      {agentId && form.draft && (
        <ScheduleForm
          key={form.opening}
          agentId={agentId}
          place={place}
          remote={backend === 'remote'}
          ownBots={ownBots}
          form={form}
          draft={form.draft}
          onSaved={refresh}
        />
      )}
      {agentId && !form.draft && (
        <div className="flex flex-wrap gap-2">
          <Button ref={opener} look="first" onClick={() => form.open(newSchedule(false))}>
            <PlusIcon />
            New schedule · {place}
          </Button>
          <Button onClick={() => form.open(newSchedule(true))}>Add a heartbeat</Button>
        </div>
      )}
      {/* A list that couldn't be read isn't known to be empty. */}
      {runtime.value?.length === 0 &&
        !runtime.error &&
        (ofCloud === null || (cloud.value?.length === 0 && !cloud.error)) &&
        !form.draft && <EmptyList>No schedules yet.</EmptyList>}
      <Place name="Ruror Oviva" lead="Stored and fired by Ruror Oviva, even when this app is closed.">
        {cloud.value?.map(schedule => (
          <ScheduleCard
            key={schedule.id}
            schedule={schedule}
            label="Ruror Oviva"
            cloud={{ nextRunAt: schedule.nextRunAt, targetName: targetName(schedule) }}
            onChanged={refresh}
          />
        ))}
      </Place>
      <Place
        name={place}
        lead={`Stored by the runtime on ${place.toLowerCase()} and available while that runtime is running.`}
      >
        {runtime.value?.map(schedule => (
          <ScheduleCard
            key={schedule.id}
            schedule={schedule}
            label={place}
            unsent={whyUnsent(parseDelivery(schedule.prompt), ownBots)}
            waits={archived.value?.some(({ id }) => id === schedule.conversationId)}
            onChanged={refresh}
          />
        ))}
      </Place>
    </>
  )
}

/**
 * Draws nothing for an empty list, heading included. A list that hasn't been read yet arrives as
 * undefined and takes the default, so it looks the same as an empty one. `children` has to be an
 * array, since its length is both the test and the count in the title.
 */
const Place = ({ name, lead, children = [] }: { name: string; lead: string; children?: ReactNode[] }) =>
  children.length > 0 && (
    <Section title={`${name} · ${children.length}`} lead={lead}>
      <ul className="flex flex-col gap-3">{children}</ul>
    </Section>
  )
