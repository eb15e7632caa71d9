/*
 * Checks the two lifetimes of a pairing request against a faked date: an undeclined one keeps its
 * code, a declined one blocks any new code until it lapses.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import { Pairings } from './pairings.ts'

test('a request waits for a day, and one that was declined by mistake can be made again after an hour', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const pairings = new Pairings(temporaryFolder())
  const ask = (senderId: string) => pairings.request({ accountId: 'bot', senderId, senderName: '', chatId: senderId })!
  const [ana, bo] = [ask('ana'), ask('bo')]
  pairings.decline(bo.code)
  expect(ask('bo')).toMatchObject({ code: bo.code, isDeclined: true })
  // 61 minutes outlast Bo's declined hour but leave Ana nearly 23 of her 24.
  vi.setSystemTime(Date.now() + 61 * 60_000)
  expect(ask('ana').code).toBe(ana.code)
  expect(ask('bo').code).not.toBe(bo.code)
})
