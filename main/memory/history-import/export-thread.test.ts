/*
 * Measures on the real process that ending an ExportThread gives back the memory its worker took.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { ExportThread } from './export-thread.ts'
import { claudeConversation } from './fixture/exports.ts'

test('a thread has given its memory back when it has ended, and leaves none of that work to the main thread', async () => {
  const file = join(temporaryFolder(), 'conversations.json')
  // A small file that takes some 200 MB once it is parsed.
  writeFileSync(file, `[${JSON.stringify(claudeConversation('a', 'A', ['Hello']))}${',{}'.repeat(3_000_000)}]`)
  // The resident size covers the whole process. The heap figures of the main thread would leave
  // out what the worker holds.
  const before = process.memoryUsage.rss()
  const thread = new ExportThread()
  await thread.ask('read', file)
  const taken = process.memoryUsage.rss() - before

  // The worker has exited once this resolves, so the size can be compared at once.
  await thread.end()
  expect(process.memoryUsage.rss() - before).toBeLessThan(taken / 2)
  await expect(thread.ask('summary')).rejects.toThrow('The work on that export was stopped.')
})
