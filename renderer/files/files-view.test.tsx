/*
 * Runs the files view against a bridge whose folders and texts are scripted, then checks
 * staticPage by itself. The first test is one long walk in which later steps rest on earlier ones,
 * such as which folders are open and which mode was chosen.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { button, click, press, showInChat } from '../chat/shown-chat.fixture.tsx'
import { FilesView } from './files-view.tsx'
import { staticPage } from './static-page.ts'

test('the working folder is a tree, and the file that was chosen last is the one that is read', async () => {
  // Settled by hand further down, so that this read ends after another file has been chosen.
  const slow = Promise.withResolvers<string>()
  const folders: Record<string, { folders: string[]; files: string[]; more: boolean }> = {
    '': { folders: ['docs', 'empty'], files: ['slow.txt', 'page.HTM'], more: false },
    docs: { folders: [], files: ['notes.MD'], more: true },
    empty: { folders: [], files: [], more: false },
  }
  const texts: Record<string, string | Promise<string>> = {
    'slow.txt': slow.promise,
    'docs/notes.MD': '# Plans',
    'page.HTM': '<h1>Page</h1>',
  }
  const { get, calls } = await showInChat(<FilesView />, {
    // Any other root is refused, which the last step uses to see a failed listing.
    listDirectory: (root, path) =>
      root === '/home/person' ? folders[path]! : Promise.reject(new Error("That's outside the working folder.")),
    readWorkingFile: (_, path) => texts[path]!,
  })
  expect(screen.getByRole('heading', { name: 'Files in person' })).toBeTruthy()
  await press('empty')
  expect(screen.getByText('(empty)')).toBeTruthy()
  await press('docs')
  expect(screen.getByText(/more entries in this folder/)).toBeTruthy()
  await press('slow.txt')
  await press('notes.MD')
  // The reader of slow.txt is gone by now, so its text must not take the place of the notes.
  await act(async () => slow.resolve('Too late'))
  expect(screen.getByRole('heading', { name: 'Plans' })).toBeTruthy()
  expect(button('notes.MD').getAttribute('aria-current')).toBe('true')
  await click(screen.getByRole('radio', { name: 'Source' }))
  expect(screen.getByText('# Plans')).toBeTruthy()
  // The mode outlives the change of file: Source was chosen for the notes, so the page first
  // appears as its markup.
  await press('page.HTM')
  expect(screen.getByText('<h1>Page</h1>')).toBeTruthy()
  await click(screen.getByRole('radio', { name: 'Rendered' }))
  expect(screen.getByTitle<HTMLIFrameElement>('page.HTM').getAttribute('sandbox')).toBe('')

  // The folder is open, so the first press closes it and the second opens it. With the opening
  // further up that makes two listings.
  await press('docs')
  await press('docs')
  expect(calls('listDirectory').filter(([, path]) => path === 'docs')).toHaveLength(2)
  // A new root starts the browser afresh, so the chosen file is forgotten as well.
  act(() => get().setCwd('/elsewhere'))
  expect((await screen.findByRole('alert')).textContent).toBe("That's outside the working folder.")
  expect(screen.getByText(/^Choose a file to read it/)).toBeTruthy()
})

// The fox takes two UTF-16 units, so the texts are 17 × 9000 = 153,000 and 14 × 9000 = 126,000
// units long. The second has no line break to cut at.
test.each([
  ['log', 'What happened 🦊\n'.repeat(9000)],
  ['single line', '{"name":"🦊"},'.repeat(9000)],
])('a long %s is there whole, in stretches of which only those in sight are laid out', async (_, text) => {
  await showInChat(<FilesView />, {
    listDirectory: () => ({ folders: [], files: ['long.txt'], more: false }),
    readWorkingFile: () => text,
  })
  await press('long.txt')
  const shown = document.querySelector('pre > span')!
  const stretches = [...shown.children].map(({ textContent }) => textContent)
  expect(stretches.join('')).toBe(text)
  // A cut through the middle of a fox would leave half a surrogate pair, which isWellFormed
  // reports.
  for (const stretch of stretches) expect(stretch.length <= 10_000 && stretch.isWellFormed()).toBe(true)

  const copied = { setData: vi.fn() }
  getSelection()!.selectAllChildren(shown)
  fireEvent.copy(shown, { clipboardData: copied })
  // One call with the exact text shows that the borders between stretches add nothing to what is
  // copied.
  expect(copied.setData.mock.calls).toEqual([['text/plain', text]])
})

test('an HTML file shows itself, fetches nothing and leads nowhere', () => {
  const page = staticPage(
    '<base href="https://a.example"><meta http-equiv="refresh" content="0;url=https://b.example">' +
      '<a href="https://c.example" target="_top">away</a><a href="#end">down</a><img src="https://d.example/x.png">',
  )
  expect(page).toMatch(
    /^<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="default-src 'none'/,
  )
  // The outer link loses its address and its target, while the inner one is pointed at the frame's
  // own document.
  expect(page).toContain('<a>away</a><a href="about:srcdoc#end">down</a>')
  expect(page).not.toMatch(/refresh|<base/)
})
