/*
 * Checks that drafts, picks, files and queued messages outlast the window they were written in.
 * writtenWords fills one store and closes its window; starting another store over what was kept
 * stands for the next window. Saves and retries wait for the fixture's clock, so a test advances
 * it by the pause that it means to pass.
 */
import { expect, test } from 'vitest'
import { settled, startedStore } from '../fixture/store.ts'
import { keptStorage } from '../fixture/window-storage.ts'
import { EMPTY_CHAT } from '../state.ts'
import { wordsOfThisWindow } from './kept-words.ts'

const message = { id: 'm1', agentId: 'anna', text: 'Waits', attachments: [], cwd: '/' }
/**
 * 2,000,000 characters, so that the words would show it if the file's text were among them.
 */
const file = { kind: 'text', name: 'list.md', text: 'Bread'.repeat(400_000) } as const

/** Somebody writes in a window until it closes, at once. */
async function writtenWords() {
  const kept = keptStorage()
  const { get, store } = await startedStore({}, kept.storage)
  get().setDraft('Half a thought')
  get().setCwd('/boats')
  get().setModel('sea-large')
  store.setState({ attachments: { 'main:anna': [file] } })
  store.setState({
    chats: {
      c1: { ...EMPTY_CHAT, queue: [message, { ...message, id: 'm2', attachments: [file] }] },
      c2: { ...EMPTY_CHAT, queue: [{ ...message, id: 'm3' }], queuePauseReason: 'stopped' },
    },
  })
  // Saves at once, without the pause of 300 ms that follows a change.
  window.dispatchEvent(new Event('pagehide'))
  await settled()
  return kept
}

test('what was written and not sent is there in the next window with its files, and waits for the person', async () => {
  const { storage, words, files } = await writtenWords()
  // The composer and m2 hold the same object, which gets one id and so is stored once.
  expect([words().length < 2000, files.size]).toEqual([true, 1])
  const arrived = { kind: 'user', key: 'u1', text: 'Waits', otid: 'm1' } as const
  const page = { nextBefore: null, messageKeys: {}, hasMore: false, running: false, activity: null, usage: null }
  const { get } = await startedStore(
    { loadHistory: id => ({ ...page, rows: id === 'c1' ? [arrived] : [], approvals: [] }) },
    storage,
  )
  expect(get()).toMatchObject({ drafts: { 'main:anna': 'Half a thought' }, attachments: { 'main:anna': [file] } })
  expect(get()).toMatchObject({
    cwdOverrides: { 'main:anna': '/boats' },
    modelOverrides: { 'main:anna': 'sea-large' },
  })
  // c1 had no reason to pause, so its queue comes back with the default one; c2 keeps its own.
  expect(get().chats.c1).toMatchObject({
    queue: [message, { id: 'm2', attachments: [file] }],
    queuePauseReason: 'offline',
  })
  expect(get().chats.c2).toMatchObject({ queue: [{ id: 'm3' }], queuePauseReason: 'stopped' })
  // It had gone in the last moment of the window before.
  await get().loadHistory('c1')
  expect(get().chats.c1?.queue.map(({ id }) => id)).toEqual(['m2'])
})

test('words outlast their files, which are dropped with them', async () => {
  const { storage, files } = await writtenWords()
  files.clear()
  const { get, clock } = await startedStore({}, storage)
  // m2 has lost its file, so its text moves to the draft of c1, while m1 had none and stays
  // queued.
  expect(get()).toMatchObject({
    drafts: { 'main:anna': 'Half a thought', c1: 'Waits' },
    attachments: { 'main:anna': [] },
  })
  expect(get().chats.c1?.queue).toEqual([message])

  await get().addAttachments([new File(['Eggs'], 'more.md')] as never)
  // The file is written as soon as it is chosen, before the clock has moved.
  expect(files.size).toBe(1)
  get().removeAttachment(0)
  // The save after the pause finds no file in use and drops the stored one.
  clock.advance(300)
  await settled()
  expect(files.size).toBe(0)
})

test('words and files that a full disk refused are kept once there is room', async () => {
  const kept = keptStorage()
  const { words, files } = kept.storage
  let isFull = false
  const full = () => Promise.reject(new Error('No space left on device.'))
  const { get, store, clock } = await startedStore(
    {},
    {
      words: { ...words, keep: text => (isFull ? full() : words.keep(text)) },
      files: { ...files, write: (id, given) => (isFull ? full() : files.write(id, given)) },
    },
  )
  isFull = true
  get().setDraft('Half a thought')
  store.setState({ attachments: { 'main:anna': [file] } })
  // First the save after the change, then its retry; both are refused.
  for (const ms of [300, 5000]) {
    clock.advance(ms)
    await settled()
  }
  // The empty list was kept at the start, before the disk was full.
  expect([kept.words(), kept.files.size]).toEqual(['[]', 0])
  isFull = false
  clock.advance(5000)
  await settled()
  expect(kept.words()).toContain('Half a thought')
  expect(kept.files.size).toBe(1)
})

test('what an earlier version kept in the window itself is there after the update, and moves to the file', async () => {
  const before = await writtenWords()
  const { storage, words } = keptStorage()
  localStorage.setItem('tallowmere.unsentWords', before.words())
  const { read, keep } = storage.words
  // The old words name files by id, so they need the storage that holds those ids.
  const updated = {
    files: before.storage.files,
    words: wordsOfThisWindow({ readUnsentWords: read, keepUnsentWords: keep }),
  }
  const { get } = await startedStore({}, updated)
  expect(get()).toMatchObject({ drafts: { 'main:anna': 'Half a thought' }, attachments: { 'main:anna': [file] } })
  expect(get().chats.c2).toMatchObject({ queue: [{ id: 'm3' }], queuePauseReason: 'stopped' })
  await settled()
  expect(words()).toContain('Half a thought')
  // The first save after reading has removed the former copy.
  expect(localStorage).toHaveLength(0)
})
