import { expect, test } from 'vitest'
import { startedStore } from './scripted-store.ts'
import { EMPTY_CHAT } from './state.ts'

const file = { kind: 'text', name: 'list.md', text: 'Bread' } as const
const message = { id: 'm1', agentId: 'anna', text: 'Waits', attachments: [], cwd: '/' }
const withFile = { ...message, id: 'm2', attachments: [file] }

/** Somebody writes in a window until it ends; gives what the next one begins with. */
async function nextWindow(hasRoom: (text: string) => boolean) {
  let stored: string | null = null
  const storage = {
    getItem: () => stored,
    setItem(_key: string, text: string) {
      if (!hasRoom(text)) throw new Error('Full.')
      stored = text
    },
  }
  const { get, store, clock } = await startedStore({}, storage)
  get().setDraft('Half a thought')
  store.setState({
    attachments: { 'main:anna': [file] },
    chats: { c1: { ...EMPTY_CHAT, queue: [message, withFile] } },
  })
  clock.advance(300)
  return (await startedStore({}, storage)).get()
}

test('what was written and not sent is there in the next window, and waits for the person', async () => {
  const next = await nextWindow(() => true)
  expect(next).toMatchObject({ drafts: { 'main:anna': 'Half a thought' }, attachments: { 'main:anna': [file] } })
  expect(next.chats.c1).toMatchObject({ queue: [message, withFile], queuePaused: true, queuePauseReason: 'offline' })
})

test('words are kept although there is no room for files', async () => {
  const next = await nextWindow(text => !text.includes('Bread'))
  expect([next.drafts, next.attachments]).toEqual([{ 'main:anna': 'Half a thought' }, {}])
  expect(next.chats.c1?.queue.map(({ id }) => id)).toEqual(['m1'])
})
