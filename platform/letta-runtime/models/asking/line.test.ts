import { expect, onTestFinished, test, vi } from 'vitest'
import { Line } from './line.ts'

test('a dream with another model than the one that is talked with waits until the conversation rests', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const line = new Line()
  line.enter('talks')()
  const asked: string[] = []
  for (const model of ['dreams', 'talks']) {
    void line.behind(model, async () => asked.push(model), new AbortController().signal)
  }
  vi.setSystemTime(Date.now() + 60_000)
  await expect.poll(() => asked).toEqual(['talks'])
  vi.setSystemTime(Date.now() + 60_000)
  await expect.poll(() => asked).toEqual(['talks', 'dreams'])
})
