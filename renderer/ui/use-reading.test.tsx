/*
 * Runs `useReading` and `ReadingState` together in a small screen over a faked bridge, whose
 * replies change while a test runs. Connection events are emitted by hand, and promises that are
 * held open stand for slow answers, so a test decides in which order losses and answers arrive.
 */
import { act, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { ConnectionState } from '../../bridge/records/connection.ts'
import type { Schedule } from '../../bridge/requests/schedules.ts'
import { useAppStore, useBridge } from '../store/use-app-store.tsx'
import { after, openScreen, press, type } from './fixture/screen.tsx'
import { ReadingState } from './states/reading-state.tsx'
import { useReading } from './use-reading.ts'

const LOST: ConnectionState = { status: 'error', backend: 'local', error: 'The runtime stopped.' }
const READY: ConnectionState = { status: 'ready', backend: 'local', detail: 'This computer', providers: true }
const named = (name: string) => [{ name }] as Schedule[]

/** A screen with a list and a field, as most are. */
function Names() {
  const bridge = useBridge()
  const agentId = useAppStore(state => state.agentId)
  // The `!` holds because `useReading` asks nothing while its subject is null.
  const reading = useReading(agentId, () => bridge.listSchedules(agentId!))
  return (
    <>
      <ReadingState reading={reading} />
      <input aria-label="Typed" />
      <ul>
        {reading.value?.map(({ name }) => (
          <li key={name}>{name}</li>
        ))}
      </ul>
    </>
  )
}

/**
 * The field is uncontrolled, so its text survives only as long as the screen isn't mounted anew.
 */
const shown = () => [screen.getByRole('list').textContent, screen.getByLabelText<HTMLInputElement>('Typed').value]

test('a lost connection leaves what is shown and typed, and its return brings what is so now', async () => {
  const slow = Promise.withResolvers<Schedule[]>()
  const { emit, replies, calls } = await openScreen(<Names />, { listSchedules: () => named('old') })
  type('Typed', 'half a sen')
  replies.listSchedules = () => slow.promise
  await after(() => emit({ type: 'connection', state: LOST }))
  expect(shown()).toEqual(['old', 'half a sen'])
  screen.getByText(/^What you see here may be/)
  // Still the first call: the loss runs the effect again, but with a value already there it asks
  // nothing.
  expect(calls('listSchedules')).toHaveLength(1)

  await after(() => emit({ type: 'connection', state: READY }))
  // Makes the slow reading, which the return just started, stale. Its answer arrives after "new"
  // and has to be dropped.
  await after(() => emit({ type: 'connection', state: LOST }))
  replies.listSchedules = () => named('new')
  await after(() => emit({ type: 'connection', state: READY }))
  await after(() => slow.resolve(named('overtaken')))
  expect(shown()).toEqual(['new', 'half a sen'])
  expect(screen.queryByText(/^What you see here/)).toBeNull()
})

test('a screen that was opened without a connection reads once there is one', async () => {
  // With no value yet the effect does call `readNow`, which returns before asking; `ready` turning
  // true then runs it again.
  const { emit } = await openScreen(<Names />, { getConnection: () => LOST, listSchedules: () => named('new') })
  screen.getByText('The runtime stopped.')
  await after(() => emit({ type: 'connection', state: READY }))
  expect(shown()[0]).toBe('new')
})

test('another companion is never shown the answer of the one before', async () => {
  const slow = Promise.withResolvers<Schedule[]>()
  const { store, replies } = await openScreen(<Names />, { listSchedules: () => named("anna's") })
  replies.listSchedules = () => slow.promise
  await act(() => store.getState().selectAgent('bert'))
  // The slow answer is still out, but the known value belongs to another subject, so the list is
  // empty at once.
  expect(shown()[0]).toBe('')
  await after(() => slow.resolve(named("bert's")))
  expect(shown()[0]).toBe("bert's")
})

test('a failure says why, keeps what is shown, and can be tried again', async () => {
  const { replies } = await openScreen(<Names />, { listSchedules: () => Promise.reject(new Error('Too busy.')) })
  expect(screen.getByRole('alert').textContent).toContain('Too busy.')
  replies.listSchedules = () => named('new')
  // Asks at once, without waiting for the hook's own retry 2 seconds after a first failure.
  await press('Retry')
  expect([shown()[0], screen.queryByRole('alert')]).toEqual(['new', null])
})
