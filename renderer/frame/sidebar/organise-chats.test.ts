/*
 * Checks how chats are filtered by words and stars and then split into pinned and other ones, by
 * comparing the ids in each list.
 */
import { expect, test } from 'vitest'
import { DEFAULT_CHAT_PREFERENCE } from '../../store/chat-list/organisation-actions.ts'
import { sampleChat } from '../../store/fixture/bridge.ts'
import { organiseChats } from './organise-chats.ts'

const chats = [
  sampleChat('main', { title: 'Main chat', main: true }),
  sampleChat('a', { title: 'Big Project' }),
  sampleChat('b', { title: '' }),
  sampleChat('c', { title: 'Gärten' }),
  sampleChat('d', { title: 'Old pin' }),
]
/**
 * The pin times run against the order of the list, so 'c' with 10 must come before 'a' with 20.
 * 'd' is pinned without a time and belongs last.
 */
const preferences = {
  a: { ...DEFAULT_CHAT_PREFERENCE, pinned: true, pinnedAt: 20 },
  c: { ...DEFAULT_CHAT_PREFERENCE, pinned: true, pinnedAt: 10, starred: true },
  d: { ...DEFAULT_CHAT_PREFERENCE, pinned: true },
  main: { ...DEFAULT_CHAT_PREFERENCE, starred: true },
}

test.each([
  ['', false, ['c', 'a', 'd'], ['main', 'b']],
  [' PROJ ', false, ['a'], []],
  ['new chat', false, [], ['b']],
  ['', true, ['c'], ['main']],
  ['ga\u0308rten', true, ['c'], []],
])('"%s" with only the starred ones: %s', (query, starredOnly, pinned, rest) => {
  const found = organiseChats(chats, preferences, query, starredOnly)
  expect([found.pinned, found.rest].map(list => list.map(({ id }) => id))).toEqual([pinned, rest])
})
