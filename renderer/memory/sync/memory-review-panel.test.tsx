/*
 * Walks the reviewed memory save through the rendered screen, with replies faked at the bridge.
 * openReview lands on the list of changes, and saveFirst goes on from there through ticking,
 * preview, approval and saving. A test varies the replies that matter to it, then reads the
 * screen, the store and the recorded calls. Together they pin down when memory stays locked, which
 * failure texts reach the person, and that late answers change nothing.
 */
import { fireEvent, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { MemorySaveOutcome } from '../../../bridge/requests/memory.ts'
import type { Replies } from '../../store/fixture/bridge.ts'
import { after, button, failure, press, type } from '../../ui/fixture/screen.tsx'
import { sampleFile } from '../fixture/memory.ts'
import { openFiles } from '../fixture/memory-screen.tsx'

/**
 * The letters matter: upper-casing this token gives a different text, which the receipt field must
 * refuse.
 */
const token = 'abcdef00-0000-4000-8000-000000000000'
const overview = { enabled: true, files: [sampleFile('saved.md')], localSnapshot: true as const }
const SAVED: MemorySaveOutcome = {
  token,
  state: 'local_saved',
  sync: 'pending',
  message: 'Saved.',
  commitSha: 'c0ffee',
  overview,
}
/**
 * Ten changes are two more than can be chosen. With eight ticked, 8.md is off because the limit is
 * reached, while 9.md is off because of its blocker, whatever is ticked.
 */
const changes = Array.from({ length: 10 }, (_, n) => ({
  path: `${n}.md`,
  status: 'new',
  ...(n === 9 && { blocker: 'Too big.' }),
}))

const tick = (name: RegExp) => after(() => fireEvent.click(screen.getByText(name)))
/**
 * The state is read from the data-disabled attribute of the element with the checkbox role, not
 * from a disabled property as for buttons.
 */
const isOff = (name: RegExp) => screen.getByRole('checkbox', { name }).hasAttribute('data-disabled')

async function openReview(replies: Replies, paused = true) {
  // A null after makes this snapshot a deletion, which is the wording saveFirst looks for in the
  // preview.
  const snapshot = { path: '0.md', before: 'Old', staged: null, after: null, bytes: 0, sha256: '' }
  const opened = await openFiles(
    [sampleFile('a.md')],
    {
      inspectMemoryChanges: () => ({ token, changes }),
      previewMemorySave: () => ({ token, files: [snapshot] }),
      ...replies,
    },
    paused ? { syncPaused: true } : {},
  )
  await press('Review and save changes')
  return opened
}

async function saveFirst() {
  await tick(/^0\.md/)
  await press('Preview selected snapshots')
  screen.getByText('Current snapshot: deletion')
  // A preview alone must not allow saving; the approval tick has to come first.
  expect(button('Save approved snapshots').disabled).toBe(true)
  await tick(/^I approve/)
  await press('Save approved snapshots')
}

test('eight changes can be chosen, and a failure shows only what was written for the person', async () => {
  const { replies, calls } = await openReview({})
  // Ticking from 7 down to 0 shows later that the preview request keeps the order of ticking, not
  // that of the list.
  for (const n of [7, 6, 5, 4, 3, 2, 1, 0]) await tick(new RegExp(`^${n}\\.md`))
  expect([isOff(/^8/), isOff(/^0/)]).toEqual([true, false])
  // Unticking one of eight frees a place, so 8.md can be chosen again, but 9.md remains blocked.
  await tick(/^3\.md/)
  expect([isOff(/^8/), isOff(/^9\.md \(new\) ?— Too big/)]).toEqual([false, true])

  // The text before the marker must be dropped, and the 500 characters after it cut to 400.
  replies.previewMemorySave = () => Promise.reject(new Error(`Before [Memory review] ${'x'.repeat(500)}`))
  await press('Preview selected snapshots')
  expect(calls('previewMemorySave')[0]![2].join()).toBe('7.md,6.md,5.md,4.md,2.md,1.md,0.md')
  expect(failure()).toBe('x'.repeat(400))
  // Without the marker the message may hold private details such as a path, so the fixed sentence
  // has to replace it.
  replies.previewMemorySave = () => Promise.reject(new Error('/home/person/secret'))
  await press('Preview selected snapshots')
  expect(failure()).toMatch(/^The reviewed operation is unavailable/)
})

test('a clean save unlocks editing without claiming a sync', async () => {
  await openReview({ applyMemorySave: () => SAVED })
  await saveFirst()
  screen.getByText(/^Showing verified local memory/)
  screen.getByText(/^Saved locally; remote upload has not been verified/)
  expect([button('saved.md').disabled, button('New file').disabled]).toEqual([false, false])
})

test('a save that leaves other notes unsaved locks no memory that was open', async () => {
  // Memory starts unpaused here, and the outcome brings no overview to replace it with. The save
  // must not turn that into a lock.
  await openReview({ applyMemorySave: () => ({ ...SAVED, clean: false, overview: undefined }) }, false)
  await saveFirst()
  screen.getByText(/^Local commit receipt/)
  expect(button('New file').disabled).toBe(false)
})

test('an uncertain save locks the memory and can only be looked up', async () => {
  // With a candidateSha but no commitSha, the outcome card has to say that publication isn't
  // confirmed.
  const unsure: MemorySaveOutcome = {
    token,
    state: 'uncertain',
    sync: 'not_attempted',
    message: 'Lost.',
    candidateSha: 'abc',
  }
  const { get, calls } = await openReview({ applyMemorySave: () => unsure, memorySaveOutcome: () => SAVED }, false)
  await saveFirst()
  expect(get().memory).toMatchObject({ syncPaused: true, localStatus: 'Lost.' })
  screen.getByText(/^Do not repeat this save/)
  screen.getByText(/^Candidate only/)
  await press('Check save outcome')
  screen.getByText(/^Local commit receipt/)

  // Upper-case letters and a length of 35 each keep the lookup button off.
  for (const wrong of [token.toUpperCase(), token.slice(1)]) {
    type('Retained save receipt ID', wrong)
    expect(button('Look up retained outcome').disabled).toBe(true)
  }
  type('Retained save receipt ID', token)
  await press('Look up retained outcome')
  // One save and two lookups: neither way of asking for the outcome may send the save again.
  expect([calls('applyMemorySave').length, calls('memorySaveOutcome').length]).toEqual([1, 2])
  // Both lookups answered with a finished save and an overview, yet the pause from the uncertain
  // save holds.
  expect(get().memory?.syncPaused).toBe(true)
})

test.each(['a newer read', 'leaving the screen'])('an outcome changes nothing after %s', async meanwhile => {
  // The promise is held open so that the save is still under way when the newer read or the
  // unmounting happens.
  const slow = Promise.withResolvers<MemorySaveOutcome>()
  const { get, unmount } = await openReview({ applyMemorySave: () => slow.promise })
  await saveFirst()
  await after(meanwhile === 'a newer read' ? get().loadMemory : unmount)
  await after(() => slow.resolve(SAVED))
  // The file is still a.md; had the late outcome been taken over, its overview would have put
  // saved.md there.
  expect(get().memory).toMatchObject({ syncPaused: true, files: [{ path: 'a.md' }] })
})

test('coming back to the window checks a paused memory, but not over and over', async () => {
  const { calls } = await openReview({ checkMemoryStatus: () => ({ status: 'conflict' }) })
  // The first focus is checked at once, and the next two fall within the pause between checks.
  for (let times = 0; times < 3; times++) await after(() => fireEvent.focus(window))
  expect(calls('checkMemoryStatus')).toHaveLength(1)
  screen.getByText(/^A Git conflict or unfinished operation/)
  // The button isn't held back by that pause, so a second check follows right away.
  await press('Check local status')
  expect(calls('checkMemoryStatus')).toHaveLength(2)
})
