/*
 * Drives the recovery actions panel through its buttons against faked bridge replies and checks
 * the text a person would read. The tests follow a handover through preview, approval, failure,
 * resumption and rollback, and check which advice and buttons each journal leads to. Replies can
 * be swapped between two presses, which is how a test lets the journal change behind the panel's
 * back. The last test puts two panels under one parent to see that they stay in step.
 */
import { fireEvent, screen } from '@testing-library/react'
import { useState } from 'react'
import { expect, test, vi } from 'vitest'
import type { HandoverJournal } from '../../../bridge/records/handover.ts'
import type { RecoveryReceipt } from '../../../bridge/records/recovery.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import { after, openScreen, press } from '../../ui/fixture/screen.tsx'
import { type KnownHandover, RecoveryActions } from './recovery-actions.tsx'

/**
 * Schedules are left out on purpose of the checks below: their box must show as unavailable.
 */
const receipt = {
  source: { connection: 'local', agentId: 'source' },
  target: { connection: 'local', agentId: 'copy' },
  capabilities: ['manual', 'channels'],
} as RecoveryReceipt
const preview: HandoverJournal = {
  ...{ version: 1 as const, id: 'j', token: 'token', expiresAt: 0, receipt, approvedCapabilities: [] },
  ...{ state: 'preview' as const, direction: 'forward' as const, steps: [], blockers: [] },
}
/**
 * An unknown outcome doesn't forbid going on, so this journal offers both the continue button and
 * the rollback.
 */
const blocked: HandoverJournal = {
  ...preview,
  state: 'blocked',
  steps: [{ action: 'fence-source', operationId: 'o', outcome: 'unknown' }],
  blockers: ['Handover blocked.'],
}

const unfinished = { handoverId: 'j', handoverState: 'blocked' as const }

/**
 * The text of neighbouring elements is joined without a space, which the patterns below have to
 * allow for.
 */
const shown = () => screen.getByRole('region', { name: 'Verified recovery actions' }).textContent

test('a handover that fails shows how far it got, and the window looks who is selected', async () => {
  const confirm = vi.fn(() => Promise.reject(new Error('It failed.')))
  const listAgents = vi.fn(() => [])
  const onHandover = vi.fn()
  await openScreen(<RecoveryActions receiptId="r" onHandover={onHandover} />, {
    listAgents,
    getRecoveryReceipt: () => receipt,
    previewRecoveryHandover: () => preview,
    confirmRecoveryHandover: confirm,
    // Read after the confirmation has failed. It differs from the preview, so the text shows
    // whether the panel took over the newer journal.
    getRecoveryHandover: () => blocked,
  })
  await press('Preview guarded handover')
  expect(shown()).not.toContain('Request guarded rollback')
  await press('Confirm guarded handover')
  // Nothing is approved yet, so the button is disabled and the press must not reach the bridge.
  expect(confirm).not.toHaveBeenCalled()
  // Channels are ticked before manual, against the order on the screen, and the click on schedules
  // must do nothing. The request should then carry channels and manual, in that order.
  for (const name of ['Approve channels', 'Approve schedules (unavailable)', 'Approve manual']) {
    await after(() => fireEvent.click(screen.getByText(name)))
  }
  // Forgets the reads made while the screen opened, so that the later check speaks of the handover
  // alone.
  listAgents.mockClear()
  await press('Confirm guarded handover')
  expect(confirm).toHaveBeenCalledExactlyOnceWith('token', ['channels', 'manual'])
  expect(shown()).toMatch(
    /Journal j: blocked · forward.*fence-source: unknownHandover blocked\..*It failed\. No automatic/,
  )
  expect(listAgents).toHaveBeenCalled()
  // The preview must not report a handover; the confirmation must, although it failed.
  expect(onHandover).toHaveBeenCalledOnce()
})

test('an unfinished handover is shown at once, goes on unless something was left undone, and can be rolled back', async () => {
  // The same step, now certain not to have happened. For fence-source that rules out going on,
  // which leaves the rollback.
  const undone: HandoverJournal = { ...blocked, steps: [{ ...blocked.steps[0]!, outcome: 'not-applied' }] }
  // With a known handover the panel reads its journal on mounting, so no preview is pressed first.
  const { replies } = await openScreen(<RecoveryActions receiptId="r" known={unfinished} onHandover={() => {}} />, {
    getRecoveryReceipt: () => receipt,
    getRecoveryHandover: () => blocked,
    resumeRecoveryHandover: () => ({ ...blocked, state: 'active', blockers: [] }),
    rollbackRecoveryHandover: () => ({ ...preview, state: 'rolled-back', direction: 'rollback' }),
  })
  await press('Continue guarded handover')
  expect(shown()).toMatch(/Journal j: active · forward.*The copy has taken over\./)
  expect(shown()).not.toContain('Continue')
  // Changes what the next read answers; the panel learns of it by the refresh.
  replies.getRecoveryHandover = () => undone
  await press('Refresh journal')
  expect(shown()).toMatch(/can't go on\. Request the rollback/)
  expect(shown()).not.toContain('Continue')
  await press('Request guarded rollback')
  expect(shown()).toContain('Journal j: rolled-back · rollback')
  expect(shown()).not.toMatch(/Request guarded rollback|Confirm guarded/)
})

// Here enable-target is in the journal. That step may be not-applied and the handover still go on,
// and a refusal for a used copy then advises continuing instead of a rollback.
test('a handover that can no longer be taken back says that it can go on', async () => {
  await openScreen(<RecoveryActions receiptId="r" known={unfinished} onHandover={() => {}} />, {
    getRecoveryReceipt: () => receipt,
    getRecoveryHandover: () => ({
      ...blocked,
      steps: [{ action: 'enable-target', operationId: 'o', outcome: 'not-applied' }],
    }),
    rollbackRecoveryHandover: () =>
      Promise.reject(new Refusal('Target contains new user data', { reason: 'copy-was-used' })),
  })
  await press('Request guarded rollback')
  expect(shown()).toMatch(/Continue guarded handover.*Somebody has written to the copy\. Continue the handover/)
})

test('a copy that its companion has left behind says how to get a newer one, at each step', async () => {
  // The message has no full stop, yet the pattern below expects one: the panel adds it before the
  // advice follows.
  const outdated = () => Promise.reject(new Refusal('Source changed', { reason: 'source-changed' }))
  const { replies } = await openScreen(<RecoveryActions receiptId="r" onHandover={() => {}} />, {
    getRecoveryReceipt: () => receipt,
    previewRecoveryHandover: outdated,
    confirmRecoveryHandover: outdated,
    // Serves the first round of the loop below, where the failed confirmation finds its journal
    // already rolled back.
    getRecoveryHandover: () => ({ ...blocked, state: 'rolled-back', direction: 'rollback' }),
  })
  await press('Preview guarded handover')
  expect(shown()).toMatch(
    /Source changed\. The companion was used.*back it up again.*older state instead, choose “Preview manual-only/,
  )
  replies.previewRecoveryHandover = () => Promise.reject(new Refusal('New data', { reason: 'copy-was-used' }))
  await press('Preview guarded handover')
  expect(shown()).toMatch(/New data\. The copy was used.*restore the backup once more/)
  replies.previewRecoveryHandover = () => preview
  // The same refusal leads to different advice: after a rollback, to a new backup; while blocked,
  // to the rollback first. The reply is switched at the end of the first round, and each new
  // preview clears the ticks, so the box is ticked again.
  for (const state of ['rolled-back', 'blocked']) {
    await press('Preview guarded handover')
    await after(() => fireEvent.click(screen.getByText('Approve manual')))
    await press('Confirm guarded handover')
    expect(shown()).toMatch(state === 'blocked' ? /Request the rollback, then/ : /: rolled-back.*back it up again/)
    replies.getRecoveryHandover = () => blocked
  }
})

/**
 * Stands in for the list of copies: when either panel reports a handover, the list is read again
 * and both get the result.
 */
function TwoPanels({ list }: { list(): KnownHandover }) {
  const [known, setKnown] = useState(list)
  const onHandover = () => setKnown(list())
  return ['a', 'b'].map(panel => <RecoveryActions key={panel} receiptId="r" known={known} onHandover={onHandover} />)
}

test('two panels of one copy show the same handover', async () => {
  let now: HandoverJournal = preview
  // Like the real list, it drops a handover that has ended. After the rollback the second panel
  // gets null and must find the journal by the id it already holds.
  const list = (): KnownHandover =>
    now.state === 'active' ? { handoverId: 'j', handoverState: 'active' } : { handoverId: null, handoverState: null }
  await openScreen(<TwoPanels list={list} />, {
    getRecoveryReceipt: () => receipt,
    previewRecoveryHandover: () => preview,
    confirmRecoveryHandover: () => (now = { ...preview, state: 'active' }),
    rollbackRecoveryHandover: () => (now = { ...preview, state: 'rolled-back', direction: 'rollback' }),
    getRecoveryHandover: () => now,
  })
  // Acts on the first panel alone, so whatever the second one shows has reached it through the
  // parent.
  const first = (name: string) => after(() => fireEvent.click(screen.getAllByText(name)[0]!))
  for (const name of ['Preview guarded handover', 'Approve manual', 'Confirm guarded handover']) await first(name)
  expect(screen.getAllByText('Journal j: active · forward')).toHaveLength(2)
  await first('Request guarded rollback')
  expect(screen.getAllByText('Journal j: rolled-back · rollback')).toHaveLength(2)
})
