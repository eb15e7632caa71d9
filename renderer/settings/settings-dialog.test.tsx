/*
 * Tests the settings page the way a person uses it: open a tab, press and type, then check what
 * the screen says and which calls reached the bridge. The bridge is scripted through `replies`,
 * which some tests change midway so that a refusal is followed by a success. Events sent with
 * `emit` play what the bridge would push by itself.
 */
import { act, fireEvent, screen } from '@testing-library/react'
import { expect, test, vi } from 'vitest'
import { buildValues } from '../../bridge/build-values.ts'
import type { DiagnosticsReport } from '../../bridge/requests/application.ts'
import { type Replies, sampleSettings } from '../store/fixture/bridge.ts'
import { after, failure, openScreen, press, type } from '../ui/fixture/screen.tsx'
import { SettingsDialog } from './settings-dialog.tsx'

/**
 * Opens by the store's own action, as links elsewhere in the app do, so a test can start at any
 * tab or ask for one that doesn't exist.
 */
async function openSettings(tab: string, replies: Replies = {}) {
  const scripted = await openScreen(<SettingsDialog />, replies)
  await after(() => scripted.get().openSettings(tab))
  return scripted
}

/**
 * The rejected promise is made at the call and not when the script is written, so no rejection
 * lies unhandled before it is needed.
 */
const refuse = (message: string) => () => Promise.reject(new Error(message))
/**
 * Several status regions can be on the page at once; the last one in the document is taken, and
 * without any the result is undefined.
 */
const status = () => screen.getAllByRole('status').at(-1)?.textContent

test('every way in leads to a tab, and leaving keeps it', async () => {
  // An id that no tab has falls back to the first tab.
  const { get } = await openSettings('no such tab')
  expect(screen.getByRole('tab', { selected: true }).textContent).toBe('General')
  await press('About', 'tab')
  await press('Back to the chat')
  expect(get()).toMatchObject({ settingsOpen: false, settingsTab: 'about' })
})

test('a refused setting stays as it was and says why; the next change forgets that', async () => {
  const { calls, replies } = await openSettings('appearance', {
    updateSettings: refuse('A recovery copy is being made.'),
  })
  await press('Dark', 'radio')
  expect(failure()).toBe('A recovery copy is being made.')
  // The radio shows the stored theme and not the pressed one, so after the refusal System is still
  // checked.
  expect(screen.getByRole('radio', { name: 'System' }).getAttribute('aria-checked')).toBe('true')
  // From here on the reply echoes the update as the new settings, which makes the save succeed.
  replies.updateSettings = update => sampleSettings(update as object)
  await press('System', 'radio')
  // The refused call is listed as well: it did reach the bridge.
  expect(calls('updateSettings').slice(-2)).toEqual([[{ theme: 'dark' }], [{ theme: 'system' }]])
  expect(failure()).toBeUndefined()
})

test('a connection is saved with what its place needs, and secrets only when typed', async () => {
  const { calls, replies, emit } = await openSettings('general')
  // The page learns only that a key exists, never the key itself, so the hint further down has to
  // come from `hasApiKey`.
  await after(() => emit({ type: 'settings.updated', settings: sampleSettings({ hasApiKey: true }) }))
  await press('Connection', 'tab')
  expect(status()).toBe('Connected to This computer')
  await press(/^Ruror Oviva/, 'radio')
  expect(status()).toBe('Save to switch to Ruror Oviva.')
  expect(screen.getByText('A key is saved. Enter a new one to replace it.')).toBeTruthy()
  // Two spaces count as nothing typed. The first expected call at the end therefore carries no
  // key.
  type('Or use an API key', '  ')
  await press('Save')

  await press(/^Self-hosted/, 'radio')
  type('Server URL', '  ')
  expect(screen.getByRole('button', { name: 'Save' })).toHaveProperty('disabled', true)
  // Submits the form itself, past the disabled button. The list at the end has no call for it, so
  // the form must refuse a blank address by its own check.
  await after(() => fireEvent.submit(screen.getByLabelText('Server URL')))
  type('Server URL', 'ws://new')
  type('Access token', 'secret')
  // A refused save has to keep the typed token, so that it needn't be typed again. Only the
  // successful one after it empties the field and shows "Saved" in its place.
  replies.updateSettings = refuse('Nothing was saved.')
  await press('Save')
  expect(status()).toBe('Nothing was saved.')
  expect(screen.getByLabelText('Access token')).toHaveProperty('value', 'secret')
  replies.updateSettings = () => sampleSettings({ backend: 'remote', hasServerToken: true })
  await press('Save')
  expect(screen.getByLabelText('Access token')).toMatchObject({ value: '', placeholder: 'Saved' })

  await press(/^This computer/, 'radio')
  await press('Save')
  const remote = { backend: 'remote', serverUrl: 'ws://new', serverToken: 'secret' }
  // `remote` stands twice, once for the refused save and once for the accepted one. Going back to
  // this computer sends neither the address nor the token along.
  expect(calls('updateSettings').filter(([update]) => update.backend)).toEqual([
    [{ backend: 'cloud', apiBaseUrl: '', executionComputer: null }],
    [remote],
    [remote],
    [{ backend: 'local' }],
  ])
})

test('a failed connection can be tried again', async () => {
  const { emit, calls } = await openSettings('connection', { reconnect: refuse('No.') })
  await act(async () =>
    emit({ type: 'connection', state: { status: 'error', backend: 'local', error: 'It is gone.' } }),
  )
  // The button lies inside the status region, so its label runs on straight after the message.
  expect(status()).toBe('It is gone.Retry')
  await press('Retry')
  expect(calls('reconnect')).toHaveLength(1)
})

test('updates are looked for and installed, and each outcome is told', async () => {
  const { emit, replies } = await openSettings('general', { getAppVersion: () => '1.0' })
  // Pairs of a scripted reply and the sentence it must lead to. A rejected call reads the same as
  // a reply with the status "error".
  const outcomes: [Replies['checkForUpdates'], string][] = [
    [() => ({ status: 'up-to-date', version: '1.0' }), 'You have the latest version.'],
    [() => ({ status: 'not-installed' }), 'Updates work in the installed app, not in development.'],
    [() => ({ status: 'error', message: 'No network.' }), "Couldn't check for updates: No network."],
    [refuse('Busy.') as never, "Couldn't check for updates: Busy."],
    [
      () => ({ status: 'downloading', version: '2.0' }),
      'Version 2.0 is downloading. A "Restart to update" button appears here when it\'s ready.',
    ],
  ]
  // All run in the same open page, so each sentence also has to replace the one before it.
  for (const [reply, text] of outcomes) {
    replies.checkForUpdates = reply
    await press('Check for updates')
    expect(status()).toBe(text)
  }
  await act(async () => emit({ type: 'update.ready', version: '2.0', notes: null }))
  expect(status()).toBe('Version 2.0 is ready.')
  // After the wrapper text this error has no message of its own, so a general sentence must stand
  // in for it.
  replies.installUpdate = refuse("Error invoking remote method 'app:installUpdate': Error: ")
  await press('Restart to update to 2.0')
  expect(status()).toBe('The update could not be installed. Try again in a moment.')
})

/**
 * The null version and the empty log are there on purpose: they must show as "unknown" and
 * "(empty)".
 */
const REPORT: DiagnosticsReport = {
  appVersion: '1.0',
  shellVersion: '45',
  runtimeVersion: null,
  platform: 'linux x64',
  logPath: '/logs/tallowmere.log',
  logTail: '',
  lettaHome: '/data/sandbox-home',
  sandbox: true,
}

test("the runtime's home moves only after a yes, and the outcome is told", async () => {
  const { calls, replies } = await openSettings('diagnostics', {
    getDiagnostics: () => REPORT,
    setUseRealLettaHome: () => ({ backup: '/backup' }),
  })
  expect(screen.getByText('unknown')).toBeTruthy()
  expect(screen.getByText('(empty)')).toBeTruthy()
  const home = /^Use my existing/
  await press(home, 'switch')
  expect(screen.getByRole('alertdialog', { name: /^Tallowmere will copy your .* Continue\?$/ })).toBeTruthy()
  await press('Cancel')
  // Cancelling must leave the bridge uncalled; the same switch pressed again asks anew.
  expect(calls('setUseRealLettaHome')).toEqual([])
  await press(home, 'switch')
  await press('Continue')
  expect(calls('setUseRealLettaHome')).toEqual([[true]])
  expect(status()).toBe('Backed up to /backup. Now using your ~/.letta.')
  // One reading when the tab opens and a second after the move, since the report names the home in
  // use.
  expect(calls('getDiagnostics')).toHaveLength(2)

  replies.updateSettings = refuse('A reply is still being written.')
  await press('Detailed runtime log', 'switch')
  expect(failure()).toBe('A reply is still being written.')
  // The failure also has to take away the sentence about the backup.
  expect(screen.getByRole('status').textContent).toBe('')
  vi.unstubAllGlobals()
})

test("the makers' address is copied, which shows for two seconds from the first time", async () => {
  // This object is shared by whatever imports it, so the address is emptied again at the end.
  buildValues.contactEmail = 'hello@makers.example'
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await openSettings('about', { getAppVersion: refuse('Unknown.') })
  expect(screen.getByText('Tallowmere')).toBeTruthy()
  vi.useFakeTimers()
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Copy' })))
  // 1500 ms, a second press, then 500 ms make 2000 ms from the first press, and the label is back.
  // Had the second press started the time anew, "Copied" would stay until 3500 ms.
  await act(() => vi.advanceTimersByTimeAsync(1500))
  await act(async () => fireEvent.click(screen.getByRole('button', { name: 'Copied' })))
  await act(() => vi.advanceTimersByTimeAsync(500))
  expect(screen.getByRole('button', { name: 'Copy' })).toBeTruthy()
  expect(copied.mock.calls).toEqual([['hello@makers.example'], ['hello@makers.example']])
  vi.useRealTimers()
  buildValues.contactEmail = ''
})
