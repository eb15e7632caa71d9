/*
 * Tests that long work outlives the screen that began it, and that its end is reported by a notice
 * when that screen is gone. A small import screen and the real WorkNotice are drawn together, and
 * the screen is taken away and brought back while promises and emitted events play the part of the
 * bridge. The later tests start from work that the connection already lists, as after a reload.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { ConnectionState } from '../../bridge/records/connection.ts'
import type { HistoryImportResult } from '../../bridge/requests/history-import.ts'
import { sampleAgent, sampleSettings } from '../store/fixture/bridge.ts'
import { useBridge } from '../store/use-app-store.tsx'
import { after, button, openScreen, press } from '../ui/fixture/screen.tsx'
import { useLongWork } from '../ui/use-long-work.ts'
import { WorkNotice } from './notices.tsx'

const RESULT: HistoryImportResult = { written: 9, unchanged: 0, conversations: 1200, files: 9 }
const READY: ConnectionState = { status: 'ready', backend: 'local', detail: '', providers: true }

/**
 * Stands in for a real screen: it shows progress while the work runs and the number of files once
 * a value is there. It finds its work by request and companion, so a second mount picks up what
 * the first began.
 */
function ImportScreen() {
  const bridge = useBridge()
  const { running, progress, value, run } = useLongWork('runHistoryImport', 'anna')
  return (
    <>
      <button type="button" disabled={running} onClick={() => run(() => bridge.runHistoryImport('t', {}))}>
        Import
      </button>
      <p>{running ? `${progress?.done} of ${progress?.total}` : value && `${value.files} files`}</p>
    </>
  )
}

const App = ({ open }: { open: boolean }) => (
  <>
    {open && <ImportScreen />}
    <WorkNotice />
  </>
)

test('work goes on without its screen, is found again there, and its end is told once wherever the person is', async () => {
  // Reassigned before the second import. The reply reads the variable when it is called, so each
  // run gets the promise that is current then.
  let answer = Promise.withResolvers<HistoryImportResult>()
  const opened = await openScreen(<App open />, { runHistoryImport: () => answer.promise })
  const { emit, get } = opened
  const show = (open: boolean) => after(() => opened.show(<App open={open} />))
  await press('Import')
  await show(false)
  await after(() => emit({ type: 'history.progress', done: 3, total: 9 }))
  await show(true)
  expect([button('Import').disabled, screen.queryByText('3 of 9') !== null]).toEqual([true, true])

  // Who watches the end needs no notice of it.
  await after(() => answer.resolve(RESULT))
  screen.getByText('9 files')
  expect(screen.queryByRole('status')).toBeNull()
  await show(false)
  // The end was seen on the screen, so once that closes nothing may be left over that could be
  // told later.
  expect(get().longWork).toEqual({})

  answer = Promise.withResolvers()
  await show(true)
  const { agents } = get()
  // The name has to be known while the work begins, because the list of agents is emptied before
  // it fails. The alert must still say Anna.
  await after(() => opened.store.setState({ agents: [{ ...agents[0]!, id: 'anna', name: 'Anna' }] }))
  await press('Import')
  await show(false)
  // Another account was chosen.
  await after(() => opened.store.setState({ agents: [] }))
  await after(() => answer.reject(new Error('The disk is full.')))
  expect(screen.getByRole('alert').textContent).toBe("The import for Anna didn't finish. The disk is full.")
  await press('Dismiss')
  expect(screen.queryByRole('alert')).toBeNull()
})

test('what an earlier page began is known to the next one', async () => {
  const work = { request: 'runHistoryImport', agentId: 'anna' } as const
  const { emit } = await openScreen(<App open={false} />, { getConnection: () => ({ ...READY, work: [work] }) })
  // The same work comes back with an end. The notice is made from that value alone, with 1200
  // conversations written as 1,200.
  await after(() =>
    emit({ type: 'connection', state: { ...READY, work: [{ ...work, end: { ok: true, value: RESULT } }] } }),
  )
  expect(screen.getByRole('status').textContent).toBe('1,200 conversations imported for anna.')
})

test('a page that was loaded again during a handover shows the companion that took over', async () => {
  const work = { request: 'confirmRecoveryHandover', agentId: null } as const
  let agentId = 'anna'
  const { emit, get } = await openScreen(<App open={false} />, {
    getConnection: () => ({ ...READY, work: [work] }),
    getSettings: () => sampleSettings({ agentId }),
    listAgents: () => [sampleAgent('anna'), sampleAgent('copy')],
    // Saving the choice is refused, so the page must arrive at the new companion without a
    // successful save.
    updateSettings: () => Promise.reject(new Error('A recovery is under way.')),
  })
  expect(get().agentId).toBe('anna')
  // getSettings reads this variable at each call, so settings fetched after the handover name the
  // copy.
  agentId = 'copy'
  await after(() =>
    emit({ type: 'connection', state: { ...READY, work: [{ ...work, end: { ok: true, value: {} } }] } }),
  )
  expect(get().agentId).toBe('copy')
})
