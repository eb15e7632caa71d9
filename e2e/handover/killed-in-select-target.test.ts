/*
 * Runs the kill scenario for select-target, with no second kill on the way back.
 */
import { test } from 'vitest'
import { killedIn } from '../fixture/handover.ts'

test('a rollback leads out of a kill in select-target', { timeout: 600_000 }, () => killedIn('select-target'))
