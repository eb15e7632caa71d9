/*
 * Drives one gate through two rounds, the first ending in success and the second in failure. In
 * each, a change is held open while recovery is refused, then a recovery is held open while
 * changes and a second recovery are refused. Promises settled by hand keep each side running for
 * as long as the checks need.
 */
import { expect, test } from 'vitest'
import { MutationGate } from './mutation-gate.ts'

const BEING_MADE =
  'A recovery copy is being created. Wait for it to finish before changing the connection or backup folder.'
const CHANGE_RUNS = 'Wait for the current settings or data change before recovery.'

test('recovery waits for no change and lets none in, whichever way either ends', async () => {
  const told: boolean[] = []
  const gate = new MutationGate(restoring => told.push(restoring))
  // Handed over where the gate must refuse: if it were run, the error would not carry the expected
  // message.
  const never = async () => expect.unreachable()

  for (const outcome of ['done', 'failed']) {
    const change = Promise.withResolvers<string>()
    const changes = [gate.withRecoveryMutation(() => change.promise), gate.withRecoveryMutation(async () => 'at once')]
    // The second change is over while the first still runs, so the count falls from 2 to 1 and
    // recovery must still be refused.
    await changes[1]
    await expect(gate.recoveryOperation(never)).rejects.toThrow(CHANGE_RUNS)
    if (outcome === 'done') change.resolve(outcome)
    else change.reject(new Error(outcome))
    expect(await changes[0]!.catch((error: Error) => error.message)).toBe(outcome)

    const recovery = Promise.withResolvers<string>()
    const running = gate.recoveryOperation(() => recovery.promise)
    await expect(gate.recoveryOperation(never)).rejects.toThrow(BEING_MADE)
    await expect(gate.withRecoveryMutation(never)).rejects.toThrow(BEING_MADE)
    expect(() => gate.assertRecoveryIdle()).toThrow(BEING_MADE)
    if (outcome === 'done') recovery.resolve(outcome)
    else recovery.reject(new Error(outcome))
    expect(await running.catch((error: Error) => error.message)).toBe(outcome)
    // The gate has to be free again after a failure too, or the next round couldn't begin.
    expect(() => gate.assertRecoveryCanStart()).not.toThrow()
  }
  // One pair for each round: refused attempts tell the listener nothing.
  expect(told).toEqual([true, false, true, false])
})
