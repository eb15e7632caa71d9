// A companion's schedules, kept apart by the place that owns and fires them.

import { type ReactNode, useEffect, useReducer, useState } from 'react'
import type { Backend } from '../../../bridge/records/settings.ts'
import type { ComputerSummary } from '../../../bridge/requests/execution.ts'
import type { CloudSchedule, Schedule } from '../../../bridge/requests/schedules.ts'
import { requestFailure } from '../../store/request-failure.ts'
import { useAppStore, useBridge } from '../../store/use-app-store.tsx'
import { Button } from '../../ui/button.tsx'
import { PlusIcon } from '../../ui/icons.tsx'
import { useOpener } from '../../ui/keyboard/use-opener.ts'
import { Lead, Note } from '../../ui/layout/prose.tsx'
import { Screen } from '../../ui/layout/screen.tsx'
import { Section } from '../../ui/layout/section.tsx'
import { EmptyList } from '../../ui/states/empty-state.tsx'
import { Loading } from '../../ui/states/loading.tsx'
import { InlineNotice } from '../../ui/states/notice.tsx'
import { ScheduleCard } from './schedule-card.tsx'
import { ScheduleForm } from './schedule-form.tsx'

export function SchedulesView() {
  const agentId = useAppStore(state => state.agentId)
  const name = useAppStore(({ agents }) => agents.find(({ id }) => id === agentId)?.name ?? 'Your agent')
  const backend = useAppStore(({ connection }) => connection?.backend)
  const epoch = useAppStore(state => state.backendEpoch)
  return (
    <Screen title={`${name}'s schedules`}>
      <Schedules key={`${epoch} ${backend} ${agentId}`} agentId={agentId} name={name} backend={backend} />
    </Screen>
  )
}

interface SchedulesProps {
  agentId: string | null
  name: string
  backend: Backend | undefined
}

function Schedules({ agentId, name, backend }: SchedulesProps) {
  const { runtime, cloud, computers, refresh } = useSchedules(agentId, backend === 'cloud')
  const [form, setForm] = useState<'schedule' | 'heartbeat' | null>(null)
  const opener = useOpener(form !== null)
  const place = backend === 'remote' ? 'Your server' : 'This computer'
  const targetName = ({ targetDeviceId }: CloudSchedule) =>
    targetDeviceId === null
      ? 'Cloud sandbox'
      : (computers.find(({ deviceId }) => deviceId === targetDeviceId)?.name ?? 'a connected computer')

  function closeForm() {
    setForm(null)
    refresh()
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
      {runtime.error && <InlineNotice kind="failure">{runtime.error}</InlineNotice>}
      {cloud.error && (
        <InlineNotice kind="failure">
          {!runtime.error && `${place} schedules are still shown, but `}Ruror Oviva schedules could not be loaded:{' '}
          {cloud.error}
        </InlineNotice>
      )}
      {agentId && form && (
        <ScheduleForm
          agentId={agentId}
          heartbeat={form === 'heartbeat'}
          place={place}
          remote={backend === 'remote'}
          onClose={closeForm}
        />
      )}
      {agentId && !form && (
        <div className="flex flex-wrap gap-2">
          <Button ref={opener} look="first" onClick={() => setForm('schedule')}>
            <PlusIcon />
            New schedule · {place}
          </Button>
          <Button onClick={() => setForm('heartbeat')}>Add a heartbeat</Button>
        </div>
      )}
      {(!runtime.list || !cloud.list) && !runtime.error && <Loading />}
      {/* A list that couldn't be read isn't known to be empty. */}
      {[runtime, cloud].every(({ list, error }) => list?.length === 0 && !error) && !form && (
        <EmptyList>No schedules yet.</EmptyList>
      )}
      <Place name="Ruror Oviva" lead="Stored and fired by Ruror Oviva, even when this app is closed.">
        {cloud.list?.map(schedule => (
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
        {runtime.list?.map(schedule => (
          <ScheduleCard key={schedule.id} schedule={schedule} label={place} onChanged={refresh} />
        ))}
      </Place>
    </>
  )
}

const Place = ({ name, lead, children = [] }: { name: string; lead: string; children?: ReactNode[] }) =>
  children.length > 0 && (
    <Section title={`${name} · ${children.length}`} lead={lead}>
      <ul className="flex flex-col gap-3">{children}</ul>
    </Section>
  )

/** No list until it was asked for once; a failure keeps the one that is shown. */
interface Listing<Entry> {
  list?: Entry[]
  error?: string
}

const listingAfter =
  <Entry,>(answer: PromiseSettledResult<Entry[]>) =>
  ({ list = [] }: Listing<Entry>): Listing<Entry> =>
    answer.status === 'fulfilled' ? { list: answer.value } : { list, error: requestFailure(answer.reason) }

function useSchedules(agentId: string | null, onCloud: boolean) {
  const bridge = useBridge()
  const [runtime, setRuntime] = useState<Listing<Schedule>>({})
  const [cloud, setCloud] = useState<Listing<CloudSchedule>>({})
  const [computers, setComputers] = useState<ComputerSummary[]>([])
  const [round, refresh] = useReducer((count: number) => count + 1, 0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each round asks again
  useEffect(() => {
    if (!agentId) return
    let isLatest = true
    void Promise.allSettled([
      bridge.listSchedules(agentId),
      onCloud ? bridge.listCloudSchedules(agentId) : [],
      onCloud ? bridge.listExecutionComputers() : [],
    ]).then(([ofRuntime, ofCloud, registered]) => {
      if (!isLatest) return
      setRuntime(listingAfter(ofRuntime))
      setCloud(listingAfter(ofCloud))
      if (registered.status === 'fulfilled') setComputers(registered.value)
    })
    return () => {
      isLatest = false
    }
  }, [bridge, agentId, onCloud, round])

  return { runtime, cloud, computers, refresh }
}
