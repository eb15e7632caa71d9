/*
 * Checks that an imported conversation, of which the list has only an excerpt, is read through the
 * bridge before it is shown, followed, edited or saved. Each test lists such files and answers the
 * reading itself, so the full text can differ from the excerpt.
 */
import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { after, failure, press, type } from '../../ui/fixture/screen.tsx'
import { openFiles } from '../fixture/memory-screen.tsx'

/**
 * `excerpt: true` is what makes the view fetch the text. `content` is only its beginning.
 */
const imported = (name: string): MemoryFile => ({
  ...{ path: `history/claude-undated/${name}.md`, content: 'It began', excerpt: true },
  ...{ system: false, size: 999, kind: 'markdown', references: [] },
})

test('an imported conversation is read whole when it is opened, or not shown at all', async () => {
  await openFiles([imported('bees'), imported('lost')], {
    readMemoryFile: async (_, path) =>
      path.includes('bees') ? '---\nname: hidden\n---\n\nIt began and ended.' : Promise.reject(new Error('Not now.')),
  })
  await press(/^bees/)
  expect(screen.getByRole('article').textContent).toBe('It began and ended.')
  await press(/^lost/)
  // After a failed reading, the excerpt must not step in as if it were the conversation.
  expect([failure(), screen.queryByText(/It began/)]).toEqual(['Not now.', null])
})

test('it is its whole text that is followed, edited and checked for a conflict', async () => {
  const { path } = imported('bees')
  const { replies, emit, calls } = await openFiles([imported('bees')], { readMemoryFile: () => 'It began with two.' })
  // Replaced after opening, so the new text can only come from the reading that the event sets
  // off.
  replies.readMemoryFile = () => 'It began with six.'
  await after(() => emit({ type: 'memory.updated', paths: [path] }))
  expect(screen.getByRole('article').textContent).toBe('It began with six.')
  await press('Edit')
  type(/^Text of/, `${screen.getByLabelText<HTMLTextAreaElement>(/^Text of/).value} More.`)
  await press('Save')
  // The last argument is the text the edit started from. It has to be the whole text, not the
  // excerpt from the list.
  expect(calls('writeMemoryFile')).toEqual([['anna', path, 'It began with six. More.', 'It began with six.']])
})
