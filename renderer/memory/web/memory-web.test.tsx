// Here nothing can be drawn, so the globe falls back on its list.
import { fireEvent, screen, within } from '@testing-library/react'
import { expect, test } from 'vitest'
import { CHANGES_CUT, type MemoryCommit } from '../../../bridge/requests/memory.ts'
import { after, button, failure, press, type } from '../../ui/fixture/screen.tsx'
import { sampleCommit, sampleFile } from '../fixture/memory.ts'
import { openMemory } from '../fixture/memory-screen.tsx'
import { localDateKey } from './activity/heatmap-grid.ts'

/**
 * The reference from ideas.md to people/ann.md makes the one connection, and MEMORY.md is the
 * index that the graph leaves out. The heading and the image in the first text are there for the
 * detail panel to drop and to refuse.
 */
const FILES = [
  sampleFile('ideas.md', {
    system: true,
    content: '# Ideas\n\n![A kite](https://example.com/kite.png)',
    references: ['people/ann.md'],
  }),
  sampleFile('MEMORY.md', { system: true }),
  sampleFile('people/ann.md'),
]
/**
 * The second file has no lines and is not among the files above, so it counts as changed in the
 * diff but cannot be marked in the graph.
 */
const DIFF = 'diff --git a/ideas.md b/ideas.md\n@@ -1 +1 @@\n-Kites\n+Boats\ndiff --git a/gone.md b/gone.md\n'
const DAY = 86_400_000

const sidebar = () => screen.getByRole('complementary')
/**
 * Names occur both in the list and in the sidebar, so queries are limited to one of them.
 */
const list = () => within(screen.getByRole('region', { name: 'Memory files' }))
const choose = (name: RegExp) => after(() => fireEvent.click(list().getByRole('button', { name })))

async function openWeb(...args: Parameters<typeof openMemory>) {
  const opened = await openMemory(...args)
  // The list stands in for the globe only once drawing has failed, so a test must wait for it
  // before choosing a file.
  await screen.findByText('Graphics unavailable. Browse all files below.')
  return opened
}

test('a memory with nothing to draw says so, and one that fails covers the globe', async () => {
  const { becomes, replies, get } = await openMemory([])
  await screen.findByText('No memory files yet. The agent writes them as it learns.')
  // There is a file now but still no node, which calls for a different message than having no
  // files.
  await becomes([sampleFile('MEMORY.md')])
  await screen.findByText(/^The memory index is available in Files/)
  screen.getByText('0 shown · 1 index hidden (in Files)')
  replies.listMemory = () => Promise.reject(new Error('No.'))
  await after(get().loadMemory)
  expect([failure(), screen.queryByRole('complementary')]).toEqual([
    'Memory is unavailable right now. Try refreshing.',
    null,
  ])
})

test('a file shows its text, links and last change, until it goes', async () => {
  // Holds back the history of ideas.md until another file is open, to show that a late answer
  // doesn't replace that file's own.
  const slow = Promise.withResolvers<MemoryCommit[]>()
  const { becomes } = await openWeb(FILES, {
    listMemoryHistory: (_, path) => (path === 'ideas.md' ? slow.promise : [sampleCommit('a', { author: 'Bert' })]),
  })
  expect(button('File list open').disabled).toBe(true)
  await press('Hide sidebar')
  // The sidebar was just hidden, so finding the detail in it also proves that choosing a file
  // opens it again.
  await choose(/^Ideas/)
  screen.getByText('2 memories in focus · 1 real connection')
  // Once only, as the panel's heading: the same heading in the text has been removed.
  expect(within(sidebar()).getAllByText('Ideas')).toHaveLength(1)
  screen.getByText('Image not loaded: A kite')
  await press('Ann people/ann.md')
  await after(() => slow.resolve([sampleCommit('b')]))
  screen.getByText('Last change · 2m ago · Bert')

  // Without people/ann.md the selected node is gone, and the panel must return to the activity by
  // itself.
  await becomes(FILES.slice(0, 2))
  await screen.findByRole('complementary', { name: 'Memory activity' })
  await screen.findByText('Graphics unavailable. Browse all files below.')
  await choose(/^Ideas/)
  await press('Open in editor')
  expect(screen.getByRole('heading', { level: 2 }).textContent).toBe('ideas.md')
})

test('the unnamed category is explored like any other, page by page', async () => {
  // Files outside any folder fall into the category whose name is the empty text. The number 81
  // leaves a remainder in both lists, which have pages of different sizes.
  const loose = Array.from({ length: 81 }, (_, index) => sampleFile(`note-${index}.md`))
  const { becomes } = await openWeb([...loose, FILES[2]!])
  await after(() => type('Explore memory category', '0'))
  screen.getByText('Other memory · 81 files')
  await press('Next')
  // The first page of the main list took 60 of the 81 files, so 21 remain and there is no further
  // page.
  expect([list().getAllByRole('button', { pressed: false }).length, button('Next').disabled]).toEqual([21, true])
  type('Search memory titles and paths', ' NOTE ')
  list().getByText('Page 1 of 2')

  await press('Next memories')
  await press('Next memories')
  // The sidebar has pages of 40, so two steps forward leave a single file on the third.
  expect(within(sidebar()).getAllByRole('button', { name: /^note-/ })).toHaveLength(1)
  type('Search category memories', 'note')
  // All 81 files match, so there are still three pages, but typing has gone back to the first.
  screen.getByText('Page 1 of 3')
  await becomes([FILES[2]!])
  await screen.findByRole('complementary', { name: 'Memory activity' })
})

test('commits and dreams open what they changed, and mark it among the files', async () => {
  const earlier = Date.now() - 3 * DAY
  const dream = sampleCommit('d', { message: 'MERGE(reflection): ', timestamp: earlier })
  const slow = Promise.withResolvers<string>()
  const { calls } = await openWeb(FILES, {
    listMemoryActivity: () => [dream, sampleCommit('a'), sampleCommit('b')],
    // Commit a answers late, b has an empty diff, and the dream's diff ends with the cut mark.
    readMemoryCommitDiff: (_, sha) =>
      sha.endsWith('a') ? slow.promise : sha.endsWith('b') ? '' : `${DIFF}\n${CHANGES_CUT}\n`,
  })
  screen.getByText('3 recorded changes · 1 dream')
  await press(/^Change a/)
  await press(/^Change b/)
  // By now b is open, so the diff of a must not appear under it.
  await after(() => slow.resolve(DIFF))
  screen.getByText('No file changes in this commit.')

  await press(/Dream: A dream 3d ago · Anna/)
  // The diff names two files, but only ideas.md is in the graph.
  list().getByText('2 files · 1 changed')
  await press('Show what it changed')
  const changes = within(screen.getByRole('region', { name: 'Latest dream changes' }))
  changes.getByText('+ Boats')
  changes.getByText(/^This commit is too large to show whole/)
  // One read for each of the three commits. Opening the dream in its own block after the list
  // keeps the same sha, so its diff isn't read again.
  expect(calls('readMemoryCommitDiff')).toHaveLength(3)

  // Choosing a day closes the open commit, which is why its lines vanish, and leaves out the
  // commits of other days.
  await press(`${localDateKey(new Date(earlier))}: 1 change`)
  expect([screen.queryByText('+ Boats'), screen.queryByText('Change a')]).toEqual([null, null])
  await press(/show all$/)
  screen.getByText('Change a')
  await press('Dreams only (1)')
  expect(screen.queryByText('Change a')).toBeNull()
})

test('the activity follows the memory, keeps what it has on a failure, and rests while sync is paused', async () => {
  // As many as ACTIVITY_LIMIT allows, so the heading speaks of the latest ones and not of all.
  const commits = Array.from({ length: 1000 }, (_, index) => sampleCommit(index))
  const { replies, calls, becomes } = await openWeb(FILES, { listMemoryActivity: () => commits })
  screen.getByText('Latest 1000 recorded changes · 0 dreams')
  replies.listMemoryActivity = () => Promise.reject(new Error('Git is busy.'))
  await becomes(FILES)
  // The failure appears above the commits read before, which stay. Of the thousand, 200 are in the
  // list.
  expect([failure(), screen.getAllByText(/^Change \d/).length]).toEqual(['Git is busy.', 200])

  await choose(/^Ideas/)
  // Pausing drops the selected file, so the sidebar shows the message for the activity and not the
  // detail of ideas.md.
  await becomes(FILES, { syncPaused: true })
  screen.getByText(/^Activity history is unavailable while sync is paused/)
  // Counts both kinds of history request, since neither the activity nor a file's last change may
  // be asked for during a pause.
  const asked = () => calls('listMemoryActivity').length + calls('listMemoryHistory').length
  const before = asked()
  await choose(/^Ideas/)
  await becomes(FILES, { syncPaused: true })
  // The file can still be opened from its panel, under the button's other name.
  expect([asked(), button('Open in Files').disabled]).toEqual([before, false])
})
