/*
 * Runs the whole backup settings screen from a kept backup to its recovery preview, and from there
 * through restoring and opening the copy. A shared helper opens the preview with a plan and
 * replies that each test bends to its case. Deferred promises hold a restore open, so that
 * progress, disabled buttons and leaving the screen can be checked while it runs. The rest covers
 * refusals, blocked plans and the account of what a conversion would lose.
 */
import { screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import type {
  ConversionSummary,
  RecoveryReceipt,
  RestorePlan,
  RestoreResult,
} from '../../../bridge/records/recovery.ts'
import { Refusal, type RefusalReason } from '../../../bridge/refusal.ts'
import type { BackupSettingsInfo } from '../../../bridge/requests/backups.ts'
import { WorkNotice } from '../../frame/notices.tsx'
import type { Replies } from '../../store/fixture/bridge.ts'
import { after, button, failure, openScreen, press } from '../../ui/fixture/screen.tsx'
import { BackupSettings } from '../backup-settings.tsx'

/**
 * A plan without blockers or omissions, which can be confirmed as it stands; tests override single
 * fields.
 */
const plan: RestorePlan = {
  ...{ storeId: 's', sourceAgentId: 'gone', snapshotId: 'b1', snapshotIdentity: 'i', token: 'token' },
  ...{ contextCoverage: 'archive-only' as const, gitAncestry: 'unavailable' as const },
  ...{ supportedParts: [], unrestoredParts: [], omissions: [], warnings: [], blockers: [], guarantees: [] },
}
const restored: RestoreResult = {
  ...{ ok: true, sourceUntouched: true as const, activeContextRehydrated: false, destinationAgentId: 'copy' },
  ...{ contextCoverage: 'archive-only' as const, gitAncestry: 'unavailable' as const, receiptId: 'receipt' },
  ...{ restoredParts: [], unrestoredParts: [], mappings: [] },
}
/**
 * Holds just the two places; the helper casts it to the full receipt type.
 */
const receipt = { source: { connection: 'local', agentId: 'gone' }, target: { connection: 'local', agentId: 'copy' } }

/**
 * Reads the aria attribute, so a button without it counts as on.
 */
const isOff = (name: string) => button(name).getAttribute('aria-disabled') === 'true'
const shown = () => screen.getByRole('region', { name: 'Recovery preview' }).textContent
/**
 * Gives a function, because a reply is called at the time of the request; a ready-made rejection
 * would exist before anyone handles it.
 */
const refuses = (message: string, reason?: RefusalReason) => () => Promise.reject(new Refusal(message, { reason }))

/**
 * The change is laid over the plan, and the replies are spread last, so a test can replace any
 * default below. It returns with the preview already open.
 */
async function previewOf(change: Partial<RestorePlan>, replies: Replies = {}) {
  const at = '2020-03-01T10:00:00.000Z'
  const backup = { id: 'b1', agentId: 'gone', agentName: 'Gone', at, omissions: [], counts: {}, objects: 1, bytes: 1 }
  const tab = await openScreen(<BackupSettings />, {
    getBackupSettings: () =>
      ({
        folder: '/b',
        ready: true,
        lastError: {},
        lastRun: {},
        dailyAt: '03:00',
        keepDays: 30,
        sizeOnDisk: null,
      }) as BackupSettingsInfo,
    listBackupCompanions: () => [{ agentId: 'gone', agentName: 'Gone', snapshots: 1, latest: at }],
    // Answers for the one companion alone; asked about another agent, it has no backups.
    listBackups: agentId => (agentId === 'gone' ? [backup] : []),
    listRecoveryCopies: () => [],
    previewBackupRestore: () => ({ ...plan, ...change }),
    getRecoveryReceipt: () => receipt as RecoveryReceipt,
    ...replies,
  })
  await press('1 backup kept')
  await press('Preview recovery')
  return tab
}

test('a restore shows its steps, and its copy is opened by two steps of the person', async () => {
  // Stays pending until the test resolves it, which leaves time to look at the running restore.
  const restoring = Promise.withResolvers<RestoreResult>()
  const manual = { token: 'm', receiptId: 'receipt', destinationAgentId: 'copy', warning: 'Mind.', omissions: [] }
  const { emit, replies, store } = await previewOf(
    {},
    {
      restoreBackupCopy: () => restoring.promise,
      previewManualRecoveryCopy: () => ({ ...manual, contextCoverage: 'archive-only', unrestoredParts: [] }),
      confirmManualRecoveryCopy: refuses('It is busy.'),
    },
  )
  const { agents, settings, selectAgent } = store.getState()
  // Adds the copy to the agents that were there and counts the reads from here on.
  const listAgents = vi.fn(() => [...agents, { ...agents[0]!, id: 'copy' }])
  replies.listAgents = listAgents
  await press('Restore local copy')
  await after(() => emit({ type: 'recovery.progress', phase: 'restore', step: 'check', done: 30, total: 120 }))
  screen.getByText('Step 1 of 3 · Checking your backup… 30 of 120 pieces')
  // The bar spans the three steps: 30 of 120 is a quarter of the first, and a quarter of a third
  // is 8.3 percent, shown as 8. Closing is barred meanwhile.
  expect([screen.getByRole('progressbar').getAttribute('aria-valuenow'), isOff('Close preview')]).toEqual(['8', true])
  // A choice that can't be stored meanwhile mustn't outlast the opening.
  replies.updateSettings = refuses('A recovery copy is being created.')
  await after(() => void selectAgent(agents[0]!.id))
  await after(() => restoring.resolve(restored))
  screen.getByText('Local copy restored.')
  // The restore can't be confirmed twice, which would make a second copy, and its end has caused
  // one new read of the agents.
  expect([isOff('Restore local copy'), listAgents.mock.calls.length]).toEqual([true, 1])

  await press('Preview manual-only opening')
  await press('Confirm standalone manual-only opening')
  screen.getByText(/^It is busy\. No automatic retry\./)
  // The stored selection now names the copy, as it would after an opening that succeeded.
  replies.getSettings = () => ({ ...settings!, agentId: 'copy' })
  replies.confirmManualRecoveryCopy = () => ({ ...manual, manualOnly: true, exclusiveMigration: false })
  // The refused confirmation has left its preview on the screen, so the same button is pressed
  // again without a new preview.
  await press('Confirm standalone manual-only opening')
  screen.getByText('Opened copy for manual-only use. Not an exclusive migration.')
  // The opening has led to a second read of the agents, and the window has moved to the copy.
  expect([listAgents.mock.calls.length, store.getState().agentId]).toEqual([2, 'copy'])
})

// The backend decides the wording: with the cloud one, a failure may leave an unfinished copy
// behind, and the preview has to say so.
test('on Ruror Oviva a failure says what may be left there', async () => {
  const { store, replies } = await previewOf({}, { restoreBackupCopy: refuses('The service is away.') })
  const settings = { ...store.getState().settings!, backend: 'cloud' as const }
  // The reply and the store are given the same settings, so a later read of them won't switch the
  // backend back.
  replies.getSettings = () => settings
  await after(() => store.setState({ settings }))
  await press('Restore copy on Ruror Oviva')
  // The notice and the error are separate elements, hence no space between the two sentences.
  expect(shown()).toContain('An unfinished copy may exist on Ruror Oviva.The service is away.')
  expect(shown()).not.toContain('Trying again makes a new copy')
})

test('a restore that was refused is confirmed again, after a new preview where the old one no longer holds', async () => {
  // This refusal has no reason attached, so the same preview can be confirmed once more.
  const { replies } = await previewOf({}, { restoreBackupCopy: refuses('A reply is running.') })
  await press('Restore local copy')
  expect(shown()).toContain('A reply is running.')
  // With this reason the old preview no longer holds, and a button for a new one is offered.
  replies.restoreBackupCopy = refuses('The preview has expired.', 'preview-again')
  await press('Restore local copy')
  expect(shown()).toContain('expired')
  await press('Preview again')
  expect(shown()).not.toContain('expired')
  // Not a rejection but a result that says it failed. That too ends the preview: the button must
  // go off.
  replies.restoreBackupCopy = () => ({ ...restored, ok: false })
  await press('Restore local copy')
  expect(isOff('Restore local copy')).toBe(true)
})

test("a blocked conversion tells what it would change and what it would lose, and can't be confirmed", async () => {
  const conversion = {
    ...{ chats: 1, messages: 1200, bytes: 2048, historyParts: 2, synthesized: [], notes: [] },
    pictures: { placeholders: 2, inWindow: 0, omitted: 2, captured: 0, unknown: 0 },
    ...{ reorderedResults: 1, reorderedWindows: 0, closedWindowCalls: 1 },
    ...{ unansweredCalls: 3, unansweredCallsPolicy: 'block', excludedChats: [{ title: 'Tea', messages: 4 }] },
    ...{ unconvertedTotal: 1, unconvertedByReason: [{ reason: 'odd', count: 1 }], unconvertedByChat: [] },
    examples: [{ chat: 'main:gone', messageType: 'odd_message', reason: 'odd' }],
  } as unknown as ConversionSummary
  // The blocker comes on top of the conversion, so the account of losses must show although
  // nothing can be confirmed.
  await previewOf({ conversion, contextCoverage: 'translated-native', blockers: ['A call is open.'] })
  // The title and the blocker follow each other without a space in the text of the alert.
  expect([failure(), isOff('Restore local copy')]).toEqual(['Recovery blockedA call is open.', true])
  // The example rows are handed to the fold as a function, so it is opened before its text is
  // looked for.
  await press('Examples')
  for (const text of [
    '1 chat, 1,200 messages (2 KB). Older messages are split into 2 read-only history parts.',
    '2 pictures are replaced with "[Picture not carried into this chat]". Your companion',
    "0 of them in what your companion currently has in mind. 2 weren't in this backup",
    'it is placed after the call.',
    "never came) is closed with a note: outcome unknown, not to be run again. Your companion won't pick it up.",
    '1 chat is kept as read-only history without a live chat, because its current window',
    "1 message can't be carried into a local chat. It stays in your backup.",
    'Main chat · odd_message: odd',
  ]) {
    expect(shown()).toContain(text)
  }
  expect(shown()).not.toMatch(/never got a result|put after it/)
})

// Each inner array is spread into the arguments: the first case runs with no blockers, the second
// with one.
test.each([[], ['The folder is read-only.']])(
  'what comes back is said only where it was planned: %j',
  async (...blockers) => {
    await previewOf({ blockers })
    expect(shown()?.includes('Archive only')).toBe(blockers.length === 0)
  },
)

test('who leaves during a restore finds it again, and hears of its end elsewhere', async () => {
  // Reassigned for the second restore. The reply reads the variable when it is called, so it then
  // hands out the new promise.
  let restoring = Promise.withResolvers<RestoreResult>()
  const { show, emit } = await previewOf({}, { restoreBackupCopy: () => restoring.promise })
  // Puts the notice in place of the settings, so the preview is unmounted while the restore goes
  // on.
  const leave = () => after(() => show(<WorkNotice />))
  const comeBack = () => after(() => show(<BackupSettings />))
  await press('Restore local copy')
  await leave()
  await comeBack()
  // This step comes without counts, so the text names it and gives no number of pieces.
  await after(() => emit({ type: 'recovery.progress', phase: 'restore', step: 'memory' }))
  // The preview that was mounted anew has picked up the running restore and its progress, though
  // it didn't start it itself.
  expect([shown()?.includes('Setting up memory…'), isOff('Working…')]).toEqual([true, true])
  await after(() => restoring.resolve(restored))
  expect(shown()).toContain('Local copy restored.')

  // A finished restore leaves its button off, so the second round needs a freshly opened preview.
  await press('Close preview')
  await press('1 backup kept')
  await press('Preview recovery')
  restoring = Promise.withResolvers()
  await press('Restore local copy')
  await leave()
  // Ends while the preview is gone. The failure can then reach the person through the notice
  // alone, as an alert that carries the result's error.
  await after(() => restoring.resolve({ ...restored, ok: false, error: 'The disk is full.' }))
  expect(screen.getByRole('alert').textContent).toContain("The restore didn't finish. The disk is full.")
})
