/*
 * Holds `Line` to its waits for questions that nobody waits for: a short one for the model that
 * was last talked with, a long one for another, and one model at a time among such questions.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Line } from './line.ts'

test('a dream with another model than the one that is talked with waits until the conversation rests', async () => {
  // Only `Date` is faked, so the real timer still looks every 250 ms while the clock jumps.
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const line = new Line()
  line.enter('talks')()
  const asked: string[] = []
  for (const model of ['dreams', 'talks']) {
    void line.behind(model, async () => asked.push(model), new AbortController().signal)
  }
  // 60 seconds are more than the 2 that `talks` needs, but less than the 120 for `dreams`.
  vi.setSystemTime(Date.now() + 60_000)
  await expect.poll(() => asked).toEqual(['talks'])
  vi.setSystemTime(Date.now() + 60_000)
  await expect.poll(() => asked).toEqual(['talks', 'dreams'])
})

test('two dreams with models of their own come one after the other', async () => {
  const line = new Line()
  const asked: string[] = []
  const { promise, resolve } = Promise.withResolvers<void>()
  const dream = async (model: string) => {
    const ask = async () => {
      asked.push(model)
      await promise
    }
    await line.behind(model, ask, new AbortController().signal)
  }
  const dreams = [dream('one'), dream('other')]
  // Time for a look or two at 250 ms each, in which the second would be asked if the first didn't
  // hold it back.
  await wait(500)
  expect(asked).toEqual(['one'])
  resolve()
  await Promise.all(dreams)
  expect(asked).toEqual(['one', 'other'])
})
