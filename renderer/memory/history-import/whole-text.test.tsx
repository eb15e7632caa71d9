import { screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { MemoryFile } from '../../../bridge/requests/memory.ts'
import { failure, press } from '../../ui/fixture/screen.tsx'
import { openFiles } from '../fixture/memory-screen.tsx'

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
  expect([failure(), screen.queryByText(/It began/)]).toEqual(['Not now.', null])
})
