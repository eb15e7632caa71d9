/*
 * Runs executeRestore against a played destination and a planted backup, to pin down what the
 * result says when a step fails. A test previews first, overriding single methods of the
 * destination, then executes with the token it got. The cases follow the order of a restore:
 * refusals before the copy, failures while it is made or published, and staging that can't be
 * removed. The last test drives the progress reporter alone, with a clock of its own.
 */
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { AppEvent } from '../../../bridge/events.ts'
import { AGENT, newStore, plantSnapshot } from '../../backup/fixture/store.ts'
import { playedDestination } from '../fixture/destination.ts'
import { CopyFailure, type RestoreDestination } from './destination.ts'
import { executeRestore } from './execute-restore.ts'
import { previewRestoreAsync } from './offers.ts'
import { progressFor } from './progress.ts'

/**
 * The token belongs to this store and this destination object, so execute is bound to the same
 * two. A test that wants a mismatch calls executeRestore itself.
 */
async function previewed(change: Partial<RestoreDestination>) {
  const store = newStore()
  const { id } = await plantSnapshot(store, [['memory/a.md', 'memory', 'A']])
  const { destination, written } = playedDestination(change)
  const { token } = await previewRestoreAsync(store, AGENT, id, destination)
  return { store, token, destination, written, execute: () => executeRestore(store, token, destination) }
}

const fails = (error: Error) => () => Promise.reject(error)

// A row holds its name, the overridden method, the fields that say what exists, and the number of
// pins left. An empty object demands that neither field is set, since toEqual takes undefined for
// absent.
test.for<[string, Partial<RestoreDestination>, object, pins: number]>([
  ['nothing is known', { createInactiveAgent: fails(new Error('Lost.')) }, { allocationUnknown: true }, 1],
  ['nothing was made', { createInactiveAgent: fails(new CopyFailure('No.', { allocation: 'none' })) }, {}, 0],
  [
    'the copy is named',
    { createInactiveAgent: fails(new CopyFailure('Half.', { destinationAgentId: 'agent-half' })) },
    { destinationAgentId: 'agent-half' },
    1,
  ],
  ['the source is given back', { createInactiveAgent: async () => ({ id: AGENT }) }, { allocationUnknown: true }, 1],
  ['publishing fails', { finalizeRecovery: fails(new Error('Full.')) }, { destinationAgentId: 'agent-copy' }, 1],
])('a failure says what exists, and the backup stays protected for it: %s', async ([, change, exists, pins]) => {
  const { store, execute } = await previewed(change)
  const { ok, allocationUnknown, destinationAgentId, pinId, restoredParts, unrestoredParts } = await execute()
  expect({ ok, restoredParts, allocationUnknown, destinationAgentId }).toEqual({
    ok: false,
    restoredParts: [],
    ...exists,
  })
  // The supported parts are added behind the plan's own unrestored ones, and this backup has a
  // single file, so it stands last.
  expect(unrestoredParts.at(-1)).toMatchObject({
    path: 'memory/a.md',
    reason: expect.stringContaining('not confirmed'),
  })
  // With 0 the store must hold no pin. With 1 it must hold the very pin that the result names.
  expect(store.pins().map(({ id }) => id)).toEqual(Array(pins).fill(pinId))
})

test("a restore doesn't trust its preview", async () => {
  // Ample space for the preview; the closure lets the test take it away between preview and
  // execution.
  let free = 2 ** 40
  const { execute } = await previewed({ freeBytes: async () => free })
  free = 0
  const outdated = { reason: 'preview-again' }
  expect(await execute()).toMatchObject({ ...outdated, error: expect.stringMatching(/^There isn't enough free space/) })
  // A refusal leaves the preview as it is, and the copy that follows uses it up.
  free = 2 ** 40
  expect((await execute()).ok).toBe(true)
  expect(await execute()).toMatchObject({ ...outdated, error: expect.stringMatching(/^Restore plan expired/) })

  const changed = await previewed({})
  const read = changed.store.readSnapshot.bind(changed.store)
  // Later reads give another name, so the identity worked out at execution no longer equals the
  // one in the offer.
  changed.store.readSnapshot = (...names) => ({ ...read(...names), agentName: 'Another' })
  const error = 'The snapshot changed after preview. Preview again.'
  expect(await changed.execute()).toMatchObject({ ...outdated, error })

  const other = await previewed({})
  // The spread has the same members but is another object, which is enough for the token to be
  // refused.
  expect((await executeRestore(other.store, other.token, { ...other.destination })).ok).toBe(false)
  // Neither refusal may have written a file or left a pin in its store.
  expect([changed.written, changed.store.pins(), other.store.pins()].flat()).toEqual([])
})

test('a full disk is called that', async () => {
  const full = Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  const { execute } = await previewed({ finalizeRecovery: fails(full) })
  expect((await execute()).error).toBe('The disk is full. Free some space, then try again.')
})

test('a drive that is pulled out meanwhile is no backup that lacks pieces', async () => {
  const { store, execute } = await previewed({})
  // Removed after the preview, so reading fails at execution. The check for the folder then
  // replaces the message about the missing piece.
  rmSync(store.root, { recursive: true })
  expect(await execute()).toMatchObject({ ok: false, error: "The backup folder isn't there any more." })
})

test('staging that stays is told, and spoils no success', async () => {
  // The copy is complete before its staging is cleared, so this failure is added to the result
  // without taking back its success.
  const { execute } = await previewed({ abortRecovery: fails(new Error('Busy.')) })
  expect(await execute()).toMatchObject({ ok: true, error: 'Temporary staging cleanup failed: Busy.' })
})

test('of a quick step the window hears the first and the last word', () => {
  const events: AppEvent[] = []
  let now = 0
  const progress = progressFor(
    'restore',
    event => events.push(event),
    () => now,
  )
  // The clock moves 3 ms a file: file 1 comes at 0 ms, file 51 at 150 ms and file 60 at 177 ms.
  // The last one is told although only 27 ms have passed since the one before.
  for (let done = 1; done <= 60; done++, now += 3) progress('check', done, 60)
  progress('memory')
  expect(events).toMatchObject([{ done: 1 }, { done: 51 }, { done: 60, total: 60 }, { step: 'memory' }])
})
