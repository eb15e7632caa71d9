/*
 * Feeds exits at given minutes to a fresh policy for each row and compares the decisions.
 */
import { expect, test } from 'vitest'
import { RestartPolicy } from './restart-policy.ts'

const minute = 60_000

test.each([
  ['five quick exits', [0, 1, 2, 3, 4], 0, [1000, 3000, 10_000, 30_000, 'give-up after 5']],
  ['exits of ten minutes ago or more are forgotten', [0, 1, 10, 11], 0, [1000, 3000, 3000, 3000]],
  ['a run of five minutes begins anew', [0, 1, 2], 5 * minute, [1000, 1000, 1000]],
])('%s', (_, minutes, uptime, expected) => {
  const policy = new RestartPolicy()
  // At minute 10 the exit of minute 0 is exactly 600,000 ms old and dropped; two remain, hence
  // 3000.
  const decisions = minutes.map(at => policy.decide(at * minute, uptime))
  expect(decisions.map(d => (d.action === 'retry' ? d.delayMs : `give-up after ${d.failures}`))).toEqual(expected)
})
