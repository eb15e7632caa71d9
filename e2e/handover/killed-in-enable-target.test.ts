/*
 * Runs the kill scenario with enable-target on the way there and restore-source on the way back.
 */
import { test } from 'vitest'
import { killedIn } from '../fixture/handover.ts'

test(
  'a rollback leads out of a kill in enable-target, and in restore-source on the way back',
  { timeout: 600_000 },
  () => killedIn('enable-target', 'restore-source'),
)
