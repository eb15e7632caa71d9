/*
 * Runs ChatPreferences against real files in a fixture folder, with a clock that is moved by hand.
 * The tests follow one chat through a series of changes, carry its organisation over to new API
 * keys, and make sure that a file which can't be used is left byte for byte as it was. The last
 * one tries the icon rule on its own and then through a change.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { validChatIcon } from '../../bridge/chat/chat-icon.ts'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { settingsFixture } from '../settings/fixture/settings.ts'
import { ChatPreferences } from './chat-preferences.ts'

/**
 * The folder `kept` doesn't exist yet, so the first change has to create it.
 */
function preferencesFixture(stored: object = { backend: 'local' }) {
  const { folder, settings } = settingsFixture(stored)
  const path = join(folder, 'kept', 'chat-preferences.json')
  const clock = new ManualClock(1000)
  const preferences = new ChatPreferences(path, settings, clock)
  const view = (agentId = 'agent-local-1') =>
    preferences.getChatPreferences(agentId, settings.getSettings().connectionRevision)
  return { path, settings, clock, preferences, view }
}

test('a chat keeps what is set, from its first pin to the last thing taken away', () => {
  const { preferences, clock, view, path } = preferencesFixture()
  const { scope, revision, items } = view()
  expect([revision, items]).toEqual([0, {}])
  // As a chat id, `constructor` is a name that plain objects inherit, so a lookup that doesn't ask
  // for own keys would find a function there.
  const set = (change: object) => preferences.setChatPreference('agent-local-1', 'constructor', scope, change)

  const pinned = { pinned: true, starred: false, icon: null, pinnedAt: 1000 }
  expect(set({ pinned: true })).toEqual({ scope, revision: 1, items: { constructor: pinned } })
  clock.advance(500)
  // The chat was pinned already, so its time stays 1000 although the clock now says 1500.
  expect(set({ pinned: true, icon: '🌹' }).items).toEqual({ constructor: { ...pinned, icon: '🌹' } })
  expect(set({ pinned: false }).items.constructor).toMatchObject({ icon: '🌹', pinnedAt: null })
  expect(set({ pinned: true }).items.constructor).toMatchObject({ pinnedAt: 1500 })
  // With nothing left to keep, the entry goes, but the fifth change still counts in the revision.
  expect(set({ pinned: false, icon: null })).toEqual({ scope, revision: 5, items: {} })
  expect(readdirSync(join(path, '..'))).toEqual(['chat-preferences.json'])
})

test('after a new sign-in the chats are organised as they were last', () => {
  const { preferences, settings, view } = preferencesFixture({ backend: 'cloud', apiKey: 'raw:one' })
  const star = (chat: string, starred: boolean) =>
    preferences.setChatPreference('agent-2', chat, view('agent-2').scope, { starred })
  const starred = () => Object.keys(view('agent-2').items)
  star('a', true)
  star('b', true)
  const [{ scope }, revision] = [view(), settings.getSettings().connectionRevision]
  settings.updateSettings({ apiKey: 'two' })

  // The new key makes a new scope with nothing in it, so the stars come from the last scope that
  // knows this companion.
  expect(starred()).toEqual(['a', 'b'])
  const changed = 'The connection changed. Reopen this chat before changing its organisation.'
  expect(() => preferences.getChatPreferences('agent-2', revision)).toThrow(changed)
  expect(() => preferences.setChatPreference('agent-2', 'a', scope, {})).toThrow(changed)
  // This copies both stars into the second scope and takes one away there; the third scope must
  // inherit from the second, not the first.
  star('a', false)
  settings.updateSettings({ apiKey: 'three' })
  expect(starred()).toEqual(['b'])
  expect(view('agent-3').items).toEqual({})
})

const entry = { pinned: true, starred: false, icon: null, pinnedAt: 1 }
const fileWith = (preference: object) =>
  JSON.stringify({ version: 1, revision: 1, scopes: { s: { a: { c: preference } } } })

test.each([
  ['{', 'unreadable'],
  [fileWith(entry).replace('"version":1', '"version":2'), 'unreadable'],
  [fileWith({ ...entry, colour: 'red' }), 'unreadable'],
  [fileWith({ ...entry, icon: 'ab' }), 'unreadable'],
  [fileWith(entry).replace('"c"', '"__proto__"'), 'unreadable'],
  [fileWith(entry).replace('"revision":1', `"revision":${Number.MAX_SAFE_INTEGER}`), 'out of range'],
])('a file that can not be understood or continued stays as it is: %s', (content, reason) => {
  const { preferences, path } = preferencesFixture()
  // A scope depends on the connection alone, so one from a second fixture with the same settings
  // is accepted here and the change gets as far as reading the file.
  const { scope } = preferencesFixture().view()
  mkdirSync(join(path, '..'))
  writeFileSync(path, content)
  expect(() => preferences.setChatPreference('agent-local-1', 'c', scope, { pinned: true })).toThrow(reason)
  expect(readFileSync(path, 'utf8')).toBe(content)
})

test('an icon is one emoji or symbol', () => {
  for (const icon of ['🌹', '🇫🇷', '👩🏽‍🚀', '7️⃣', '★', '€', '❤️'])
    expect([icon, validChatIcon(icon)]).toEqual([icon, true])
  // Among these are a direction mark before a star and one half of a surrogate pair.
  for (const icon of ['', 'a', '7', ' ', '<', '🌹🌹', '🌹 ', '\u202E★', '\uD83C', '\n']) {
    expect([icon, validChatIcon(icon)]).toEqual([icon, false])
  }
  const { preferences, view } = preferencesFixture()
  const choose = () => preferences.setChatPreference('agent-2', 'c', view().scope, { icon: 'ab' })
  expect(choose).toThrow('Choose one emoji or symbol for this chat.')
})
