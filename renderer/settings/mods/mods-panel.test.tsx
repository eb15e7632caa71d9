/*
 * Tests the mods panel as a whole, on a screen whose bridge replies are set per test. The folder
 * and overview builders supply a plain, empty state, and a test changes just the fields it is
 * about. Tests swap entries in replies midway to make the next request end differently, then check
 * both the visible text and the recorded calls. Covered are importing, reloading, late answers,
 * mods switched off by the environment, and the wording of sizes.
 */
import { act, screen } from '@testing-library/react'
import { expect, test } from 'vitest'
import type { ModFolderView, ModsOverview } from '../../../bridge/requests/mods.ts'
import { settled } from '../../store/fixture/store.ts'
import { failure, openScreen, press } from '../../ui/fixture/screen.tsx'
import { sizeText } from './mod-wording.ts'
import { ModsPanel } from './mods-panel.tsx'

/**
 * The change is spread last so that it wins over the defaults. It is shallow: a given list
 * replaces the default one.
 */
const folder = (change: Partial<ModFolderView> = {}): ModFolderView => ({
  scope: 'machine',
  directory: '/mods',
  rule: 'default',
  exists: true,
  inspectable: true,
  readOnly: false,
  files: [],
  packages: [],
  packagesProblem: null,
  note: null,
  ...change,
})

const overview = (change: Partial<ModsOverview> = {}): ModsOverview => ({
  off: { active: false, reason: null, variable: null, needsRestart: false },
  machine: folder(),
  agent: null,
  diagnostics: null,
  capabilities: [],
  advertised: null,
  advertisedError: null,
  executionComputer: null,
  ...change,
})

/**
 * 300,000 / 1024 is about 292.97, which is why the screen is expected to say 293 KB.
 */
const file = { name: 'a.js', path: '/mods/a.js', bytes: 300_000, modifiedAt: 1, linkTarget: null, tooLarge: true }
const preview = { token: 't', name: 'b.js', bytes: 9, source: 'let b = 1', from: '/home/b.js', target: '/mods/b.js' }

test('a file is added only after it was read, and a refusal leaves it on screen', async () => {
  const { calls, replies } = await openScreen(<ModsPanel />, {
    // Both files have the same name and differ in path, which is what the list uses as its key.
    getModsOverview: () =>
      overview({ machine: folder({ files: [file, { ...file, path: '/l', linkTarget: '/x.js' }] }) }),
    chooseModFile: () => preview,
    confirmModImport: () => Promise.reject(new Error('The preview expired. Choose the mod file again.')),
  })
  expect(screen.getByText(/^293 KB · changed .* · too big to show in full$/)).toBeTruthy()
  // One button for two files: the second is a link and can't be read from here.
  expect(screen.getAllByRole('button', { name: /^Read it/ })).toHaveLength(1)
  await press('Add a mod file…')
  await press("I've read it — add it")
  expect(failure()).toBe('The preview expired. Choose the mod file again.')
  // The preview has to survive the refusal, so that the user can try again without choosing the
  // file anew.
  expect(screen.getByText('let b = 1')).toBeTruthy()
  replies.confirmModImport = () => ({ name: 'b.js', path: '/mods/b.js' })
  await press("I've read it — add it")
  // Both attempts send the token alone, not the name or the source.
  expect(calls('confirmModImport')).toEqual([['t'], ['t']])
  expect(screen.getByText(/^Added b.js\. It loads the next time/)).toBeTruthy()
  expect(screen.queryByText('let b = 1')).toBeNull()
})

test('a reload needs a chat, tells how it went, and its doubt refreshes no commands', async () => {
  const { store, calls, replies } = await openScreen(<ModsPanel />, { getModsOverview: () => overview() })
  const conversations = store.getState().conversations
  // With no open chat the reload must stop before the bridge; the later count of reloadMods calls
  // would show a third one.
  act(() => store.setState({ activeId: null, conversations: [] }))
  await press('Reload mods')
  expect(failure()).toBe('Open a chat first, so there is a companion to reload for.')

  act(() => store.setState({ conversations }))
  // A turn that started but didn't finish leaves the outcome open, even with success true.
  const result = { output: '', success: true, startedTurn: true, turnFinished: false, uncertain: false }
  replies.reloadMods = () => result
  // Taken before both reloads, so the final count of one more shows that the doubtful reload
  // refreshed nothing and the finished one did so once.
  const before = calls('listChatCommands').length
  await press('Reload mods')
  expect(screen.getByText('Reload may still be running. Wait for the runtime to confirm its status.')).toBeTruthy()
  replies.reloadMods = () => ({ ...result, turnFinished: true })
  await press('Reload mods')
  expect(screen.getByText('Asked the runtime to reload.')).toBeTruthy()
  expect(calls('reloadMods')).toEqual([['main:anna'], ['main:anna']])
  expect(calls('listChatCommands')).toHaveLength(before + 1)
})

test('what was asked for another companion or connection is dropped', async () => {
  // Held open by hand, so that the first answer can arrive after the panel has already moved on.
  const late = Promise.withResolvers<ModsOverview>()
  const { store, replies } = await openScreen(<ModsPanel />, { getModsOverview: () => late.promise })
  // Set before the epoch changes, because that change sets off the second request at once.
  replies.getModsOverview = () => Promise.reject(new Error('Not connected to Letta.'))
  await act(async () => {
    // The new request has to fail before the late answer comes in; otherwise the test wouldn't
    // show that the old answer leaves the newer error alone.
    store.setState({ backendEpoch: 99 })
    await settled()
    late.resolve(overview())
    await settled()
  })
  expect(failure()).toBe('Not connected to Letta.')
  expect(screen.queryByText('This computer')).toBeNull()
  // With no overview on screen the panel offers Retry, which must be able to recover from the
  // failure.
  replies.getModsOverview = () => overview()
  await press('Retry')
  expect(screen.getByText('This computer')).toBeTruthy()
})

test('mods that the environment has switched off stay off', async () => {
  await openScreen(<ModsPanel />, {
    getModsOverview: () =>
      overview({ off: { active: true, reason: 'environment', variable: 'LETTA_DISABLE_MODS', needsRestart: false } }),
  })
  // The switch remains visible but is marked as disabled, and the variable responsible is named.
  expect(screen.getByRole('switch').getAttribute('aria-disabled')).toBe('true')
  expect(screen.getByText('LETTA_DISABLE_MODS')).toBeTruthy()
})

test('sizes are told in bytes, then in kilobytes', () => {
  expect([1023, 1024, 300_000].map(sizeText)).toEqual(['1023 B', '1 KB', '293 KB'])
})
