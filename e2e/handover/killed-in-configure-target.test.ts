/*
 * Runs the kill scenario with configure-target on the way there and fence-target on the way back.
 */
import { test } from 'vitest'
import { killedIn } from '../fixture/handover.ts'

test(
  'a rollback leads out of a kill in configure-target, and in fence-target on the way back',
  { timeout: 600_000 },
  () => killedIn('configure-target', 'fence-target'),
)
