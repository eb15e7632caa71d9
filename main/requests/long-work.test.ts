/*
 * Checks who hears of long works and their ends. A page that loads during a work gets it from
 * forNewPage and is told its end; an end that comes without a page is kept for the next one.
 * Whoever called run gets the result or the error in any case.
 */
import { expect, test } from 'vitest'
import type { LongWork } from '../../bridge/records/long-work.ts'
import { Refusal } from '../../bridge/refusal.ts'
import { LongWorks } from './long-work.ts'

const work = { request: 'runHistoryImport', agentId: 'anna' } as const

test('a page that is loaded again hears of the work before it, and how that ends', async () => {
  const told: LongWork[] = []
  let hasPage = true
  const works = new LongWorks({ tell: work => told.push(work), hasPage: () => hasPage })
  expect(works.forNewPage()).toEqual([])
  // Promises held open let the test decide when each work ends.
  const [first, second] = [Promise.withResolvers<string>(), Promise.withResolvers<string>()]
  const running = works.run(work, () => first.promise)
  const failing = works.run({ ...work, agentId: 'bert' }, () => second.promise)

  expect(works.forNewPage()).toEqual([work, { ...work, agentId: 'bert' }])
  first.resolve('320 chats')
  await running
  expect(told).toEqual([{ ...work, end: { ok: true, value: '320 chats' } }])

  // The window is closed, and the application goes on without one.
  hasPage = false
  // The error text is that of the outer error, while the reason comes from the Refusal in its
  // cause.
  second.reject(new Error('Not restored.', { cause: new Refusal('Too old.', { reason: 'preview-again' }) }))
  await expect(failing).rejects.toThrow('Not restored.')
  hasPage = true
  const end = { ok: false, error: 'Not restored.', reason: 'preview-again' }
  expect(works.forNewPage()).toEqual([{ ...work, agentId: 'bert', end }])
  // A kept end is handed out once, and the one told end is still the first work's.
  expect([works.forNewPage(), told.length]).toEqual([[], 1])
})

test('the page that asked has its reply, and is told nothing beside it', async () => {
  const told: LongWork[] = []
  const works = new LongWorks({ tell: work => told.push(work), hasPage: () => true })
  // This page loads before the work begins, so the reply to its own call is enough.
  works.forNewPage()
  await works.run(work, () => {})
  expect(told).toEqual([])
})
