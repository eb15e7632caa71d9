/*
 * Checks that MoveRecords brings moves back from settings that outlive it, and what it does when
 * those settings can't be read. A second instance on the same settings plays the restart, since it
 * shares no memory with the first.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { MoveRecords } from './move-records.ts'
import type { TeleportReceipt } from './teleports.ts'

const scope = { agent_id: 'agent-1', conversation_id: 'default' }
const target = { placeId: 'cloud', placeName: 'Ruror Oviva', targetConnectionId: 'conn-2', targetDeviceId: 'box' }
/**
 * Names another device than the target above, so a record made from it would show the place
 * computer:desk instead of cloud.
 */
const receipt: TeleportReceipt = {
  id: 'teleport-1',
  agentId: 'agent-1',
  conversationId: 'default',
  sourceConnectionId: 'conn-1',
  targetConnectionId: 'conn-2',
  targetDeviceId: 'desk',
  targetConnectionName: 'Desk',
  status: 'waiting_for_source',
  error: null,
}

test('moves outlive a restart, unwatched; a damaged one is left out', () => {
  const { settings } = settingsFixture()
  const records = new MoveRecords(settings, new ManualClock())
  const asked = records.advanceMove(records.beginMove('asked', scope, target), { phase: 'unconfirmed', error: 'Lost' })
  // An unconfirmed move isn't settled, so the receipt is ignored and the very same record comes
  // back.
  expect(records.recordObservedMove('asked', receipt)).toBe(asked)
  records.advanceMove(records.beginMove('watched', scope, target), { phase: 'attached' })
  // beginMove doesn't check the name, so the blank one is saved and falls out only when the schema
  // reads it again.
  records.beginMove('damaged', scope, { ...target, placeName: ' ' })

  const later = new MoveRecords(settings, new ManualClock())
  expect(later.listMoveRecords()).toMatchObject([asked, { phase: 'unobserved', location: 'destination' }])
  // A settled move blocks nothing: the watched chat went to the cloud, yet asking about this-pc
  // gives null instead of an error.
  expect([later.moveUnderWay('asked', 'cloud'), later.moveUnderWay('watched', 'this-pc')]).toEqual([asked, null])
})

test('moves that cannot be read are not written over, and no new one begins', () => {
  const { settings } = settingsFixture()
  // The failure throws inside the load, which is caught and leaves an empty map marked as
  // unreadable.
  vi.spyOn(settings, 'loadConversationMoves').mockImplementation(() => expect.fail('Unreadable'))
  const save = vi.spyOn(settings, 'saveConversationMoves')
  const records = new MoveRecords(settings, new ManualClock())
  expect(() => records.moveUnderWay('chat', 'cloud')).toThrow("couldn't read its record of moves")
  records.recordObservedMove('chat', receipt)
  // The observed move is kept in memory, while the stored moves stay untouched.
  expect([records.getMoveRecord('chat')?.placeId, save.mock.calls]).toEqual(['computer:desk', []])
})
