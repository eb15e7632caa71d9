/*
 * Runs the kill scenario for fence-source, with no second kill on the way back.
 */
import { test } from 'vitest'
import { killedIn } from '../fixture/handover.ts'

test('a rollback leads out of a kill in fence-source', { timeout: 600_000 }, () => killedIn('fence-source'))
