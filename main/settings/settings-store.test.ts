/*
 * Exercises the settings store against real files, with a keyring whose state the tests script. A
 * test gets its own folder, makes changes through `settings` and then looks at the raw file or at
 * a second store opened on the same folder where memory could hide what never reached the disk.
 * Trouble comes from a folder put in the file's place, or from a keyring that is locked or
 * weakened.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { describe, expect, test } from 'vitest'
import { settingsFixture } from './fixture/settings.ts'

describe('the file', () => {
  test('nothing is written before the first change', () => {
    const { settings, written } = settingsFixture()
    expect(settings.getSettings()).toMatchObject({
      backend: 'local',
      connectionRevision: 'initial',
      welcomed: false,
      toured: false,
      closeToTray: true,
      startAtLogin: false,
    })
    expect(written()).toBeNull()
  })

  test.each([
    ['[]', 'The settings file must contain a JSON object; nothing was saved.'],
    ['null', 'The settings file must contain a JSON object; nothing was saved.'],
    ['{"backend": ', 'JSON'],
  ])('%s is refused and left as it is', (content, message) => {
    const { settings, path } = settingsFixture(content)
    expect(() => settings.getSettings()).toThrow(message)
    // An update loads the file before it saves, so the same refusal stops it and the content stays
    // untouched.
    expect(() => settings.updateSettings({ theme: 'dark' })).toThrow(message)
    expect(readFileSync(path, 'utf8')).toBe(content)
  })

  test('that cannot be read is not taken for one that is missing', () => {
    const { settings, fillDisk } = settingsFixture({ theme: 'dark' })
    // A folder now stands where the file was, so the read fails with EISDIR. Taking that for a
    // missing file would show defaults, and a later save could replace the real settings.
    const mend = fillDisk()
    expect(() => settings.getSettings()).toThrow('EISDIR')
    mend()
    expect(settings.getSettings().theme).toBe('dark')
  })

  test('keys of a newer version survive every rewrite, in their place', () => {
    const { settings, path } = settingsFixture({ fromTomorrow: { deep: [1] }, theme: 'light', another: null })
    settings.updateSettings({ theme: 'dark', homeTown: ' Delft ' })
    settings.setAgentId('agent-1')
    // Text is compared, not objects, so the order counts: `theme` is replaced where it stood and
    // new keys follow at the end.
    expect(readFileSync(path, 'utf8')).toBe(
      JSON.stringify(
        {
          fromTomorrow: { deep: [1] },
          theme: 'dark',
          another: null,
          homeTown: 'Delft',
          agentIds: { local: 'agent-1' },
        },
        null,
        2,
      ),
    )
  })

  test('a change that cannot be written did not happen', () => {
    const { settings, folder, written, fillDisk } = settingsFixture({ theme: 'light' })
    settings.getSettings()
    settings.setAgentId('agent-1')
    const makeRoom = fillDisk()
    expect(() => settings.updateSettings({ theme: 'dark' })).toThrow(/^The settings couldn't be saved \(E/)
    // A message selects its companion, and must not fail over that.
    settings.setAgentId('agent-1')
    // The file was loaded before the disk filled up, so this answer comes from memory, and the
    // failed `dark` must not have reached it.
    expect(settings.getSettings().theme).toBe('light')
    expect(readdirSync(folder)).toEqual(['settings.json'])
    makeRoom()
    settings.updateSettings({ textSize: 'large' })
    expect(written()).toEqual({ theme: 'light', agentIds: { local: 'agent-1' }, textSize: 'large' })
  })
})

describe('an update', () => {
  test('tidies what it stores', () => {
    const { settings } = settingsFixture()
    // Trimming must come before the cut to 80: cutting first would keep two spaces and 78 letters,
    // and leave 78 after the trim.
    const computerName = `  ${'n'.repeat(100)}  `
    settings.updateSettings({ computerName, favouriteAgents: ['a', 'b', 'a'], modsOff: true })
    expect(settings.getSettings()).toMatchObject({
      computerName: 'n'.repeat(80),
      favouriteAgents: ['a', 'b'],
      modsOff: true,
    })
  })

  test('the first finished welcome settles the backend and leaves the tour to come', () => {
    const { settings, written } = settingsFixture()
    settings.updateSettings({ welcomed: true })
    // `toured` is written out as false because the backend is now stored too, and a stored backend
    // alone makes the view count the tour as done.
    expect(written()).toMatchObject({ backend: 'local', toured: false })
    expect(settings.getSettings()).toMatchObject({ welcomed: true, toured: false })
  })

  test('whoever chose a backend before, or skips the welcome, is not welcomed again', () => {
    for (const { settings } of [
      settingsFixture({ backend: 'local' }),
      settingsFixture({}, { TALLOWMERE_SKIP_WELCOME: '1' }),
    ]) {
      expect(settings.getSettings()).toMatchObject({ welcomed: true, toured: true })
    }
  })

  test('the window sees that there are secrets, the file holds them sealed', () => {
    const { settings, path } = settingsFixture({}, { LETTA_API_KEY: 'from-environment' })
    settings.updateSettings({ apiKey: ' key-1 ', serverToken: 'token-1' })
    expect(settings.getConnectionConfig()).toMatchObject({ apiKey: 'key-1', serverToken: 'token-1' })
    const view = settings.getSettings()
    expect(view).toMatchObject({ hasApiKey: true, hasServerToken: true })
    expect(JSON.stringify(view) + readFileSync(path, 'utf8')).not.toMatch(/key-1|token-1/)

    // Null removes what was stored. The environment still supplies an API key, so one remains;
    // nothing does so for the server token.
    settings.updateSettings({ apiKey: null, serverToken: null })
    expect(settings.getSettings()).toMatchObject({ hasApiKey: true, hasServerToken: false })
    expect(settings.getConnectionConfig().apiKey).toBe('from-environment')
  })

  test('without a keyring nothing of it is stored', () => {
    const { settings, keyring, written } = settingsFixture({ theme: 'light' })
    keyring.backend = 'basic_text'
    expect(() => settings.updateSettings({ theme: 'dark', apiKey: 'key-1' })).toThrow("isn't backed by a keyring")
    // The theme came in the same update as the secret, so it is refused along with it.
    expect(written()).toEqual({ theme: 'light' })
  })

  test('a keyring that is locked today costs no secret', () => {
    const { settings, keyring, open } = settingsFixture()
    settings.updateSettings({ apiKey: 'key-1' })
    keyring.state = 'locked'
    const locked = open()
    expect(locked.getSettings().hasApiKey).toBe(false)
    // Saving while the key can't be opened must carry its sealed text along unchanged; otherwise
    // the store opened last would find no key.
    locked.updateSettings({ theme: 'dark' })
    keyring.state = 'open'
    expect(open().getConnectionConfig().apiKey).toBe('key-1')
  })
})
