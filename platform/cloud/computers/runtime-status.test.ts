/*
 * Checks that a conversation held by a connection shows the moment of reading as its last
 * activity: ten minutes after `hold` both times agree, and the revision is still 1.
 */
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { RuntimeStatus } from './runtime-status.ts'

test('who holds an idle conversation is never out of date', () => {
  const folder = temporaryFolder()
  let time = 1_000_000
  const status = new RuntimeStatus(folder, () => time)
  status.hold('a', 'default', { connection_id: 'conn-1', device_id: 'd', connection_name: 'D', managed_sandbox: false })
  time += 600_000
  const { snapshot_at, statuses } = status.read('a', ['default'])
  expect(statuses).toMatchObject([{ state: 'IDLE', last_activity_at: snapshot_at, revision: 1 }])
})
