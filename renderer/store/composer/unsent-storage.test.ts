import { expect, test } from 'vitest'
import { settled, startedStore } from '../fixture/store.ts'
import { EMPTY_CHAT } from '../state.ts'

const message = { id: 'm1', agentId: 'anna', text: 'Waits', attachments: [], cwd: '/' }
const fileOf = (text: string) => ({ kind: 'text', name: 'list.md', text }) as const

/** Somebody writes in a window until it ends; gives the next one. */
async function nextWindow(fileText: string) {
  let stored: string | null = null
  const storage = {
    getItem: () => stored,
    setItem(_key: string, text: string) {
      stored = text
    },
  }
  const { get, store, clock } = await startedStore({}, storage)
  get().setDraft('Half a thought')
  const withFile = { ...message, id: 'm2', attachments: [fileOf(fileText)] }
  store.setState({
    attachments: { 'main:anna': [fileOf(fileText)] },
    chats: { c1: { ...EMPTY_CHAT, queue: [message, withFile] } },
  })
  clock.advance(300)
  const arrived = { kind: 'user', key: 'u1', text: 'Waits', otid: 'm1' } as const
  const page = { nextBefore: null, messageKeys: {}, hasMore: false, running: false, activity: null, usage: null }
  return startedStore({ loadHistory: id => ({ ...page, rows: id === 'c1' ? [arrived] : [], approvals: [] }) }, storage)
}

test('what was written and not sent is there in the next window, and waits for the person', async () => {
  const { get } = await nextWindow('Bread')
  expect(get()).toMatchObject({
    drafts: { 'main:anna': 'Half a thought' },
    attachments: { 'main:anna': [fileOf('Bread')] },
  })
  expect(get().chats.c1).toMatchObject({
    queue: [message, { id: 'm2' }],
    queuePauseReason: 'offline',
  })
  // It had gone in the last moment of the window before.
  await get().loadHistory('c1')
  await settled()
  expect(get().chats.c1?.queue.map(({ id }) => id)).toEqual(['m2'])
})

test('words are kept although there is no room for files', async () => {
  const { get } = await nextWindow('Bread'.repeat(250_000))
  expect([get().drafts, get().attachments]).toEqual([{ 'main:anna': 'Half a thought' }, {}])
  expect(get().chats.c1?.queue.map(({ id }) => id)).toEqual(['m1'])
})
