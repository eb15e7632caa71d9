/*
 * Starts a fixture application and drives its page with `operate`, comparing what the page gets
 * back and what the application tells with what the desktop was asked to do. Three tests run it
 * uncontrolled: against a keyring of their own, with hardly any desktop, and with small scripts in
 * place of the desktop's programs. The last runs it under control, where a socket supplies the
 * answers and hands back the notes. Answers are queued before the action that uses them, and
 * reading the notes empties them, so the order of steps within a test matters.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixture.ts'
import { Keyring } from './fixture/keyring.ts'
import { Fixture, operate } from './fixture/start.ts'

/**
 * For tests that keep one keyring to their end: it is ended even when an expectation fails. The
 * first test also starts one directly, because it has to end it halfway.
 */
async function startKeyring(folder: string): Promise<Keyring> {
  const keyring = await Keyring.start(folder)
  onTestFinished(() => keyring.end())
  return keyring
}

/** Programs of the desktop that write down how they were called. */
function desktopPrograms(programs: Record<string, string>) {
  const folder = temporaryFolder()
  for (const [name, answer] of Object.entries(programs)) {
    const path = join(folder, name)
    // The script writes one argument a line, and the quoted `$@` keeps an argument with spaces
    // whole. `>` replaces the file, so `called` gives the arguments of the latest call only. Then
    // `answer` runs and decides the output and the exit status.
    writeFileSync(path, `#!/bin/sh\nprintf '%s\\n' "$@" >${path}.called\n${answer}\n`)
    chmodSync(path, 0o755)
  }
  // The folder stands first in the path, so these scripts are found before installed programs of
  // the same name.
  return {
    path: `${folder}:${process.env.PATH}`,
    called: (name: string) => {
      // A program that was never called has no file and gives an empty list.
      const file = join(folder, `${name}.called`)
      return existsSync(file) ? readFileSync(file, 'utf8').trimEnd().split('\n') : []
    },
  }
}

test('secrets are sealed with a key of the keyring, and a locked keyring keeps its key', async () => {
  const home = temporaryFolder()
  const folder = temporaryFolder()
  const run = async (keyring: Keyring) => {
    const fixture = new Fixture({ folder, env: keyring.env, controlled: false })
    return { fixture, page: await fixture.page() }
  }
  const keyring = await Keyring.start(home)
  const { fixture, page } = await run(keyring)
  expect(await operate(page, 'storage')).toEqual([true, 'gnome_libsecret'])
  const sealed = (await operate(page, 'seal', 'Geheimnis für später')) as string
  // Latin-1 makes one character of each byte, so the ASCII word would show up here if the text
  // were stored as it is.
  expect(Buffer.from(sealed, 'base64').toString('latin1')).not.toContain('Geheimnis')
  await fixture.end()

  keyring.lock()
  const locked = await run(keyring)
  // Locking does not change what is reported about the storage; it shows only when something is
  // sealed or unsealed.
  expect(await operate(locked.page, 'storage')).toEqual([true, 'gnome_libsecret'])
  await expect(operate(locked.page, 'seal', 'x')).rejects.toThrow('Encryption is not available.')
  await expect(operate(locked.page, 'unseal', sealed)).rejects.toThrow('Encryption is not available.')
  await locked.fixture.end()
  await keyring.end()

  // A new keyring process over the same `home` finds the stored key again, so the text sealed in
  // the first run can still be read.
  const again = await run(await startKeyring(home))
  expect(await operate(again.page, 'unseal', sealed)).toBe('Geheimnis für später')
  const changed = Buffer.from(sealed, 'base64')
  // Flips the lowest bit of the last byte. The length stays the same, and unsealing must reject
  // rather than give altered text.
  changed[changed.length - 1]! ^= 1
  await expect(operate(again.page, 'unseal', changed.toString('base64'))).rejects.toThrow()
})

test('without a desktop each thing is absent in words', async () => {
  const env = { DBUS_SESSION_BUS_ADDRESS: '', XDG_RUNTIME_DIR: '', PATH: '/usr/bin:/bin' }
  const page = await new Fixture({ controlled: false, env }).page()
  expect(await operate(page, 'storage')).toEqual([false, 'basic_text'])
  // The notification call still resolves, while the file dialog rejects with the message from
  // `choosePath`.
  expect(await operate(page, 'notify', 'Title', 'Text')).toBeUndefined()
  await expect(operate(page, 'choose')).rejects.toThrow('This computer can show no file dialog')
})

test('the desktop opens addresses, shows notifications and dialogs, and wakes', async () => {
  const keyring = await startKeyring(temporaryFolder())
  const programs = desktopPrograms({
    'notify-send': 'echo default',
    'xdg-open': 'exit 0',
    'xdg-mime': 'exit 0',
    zenity: 'echo "/tmp/a file"',
  })
  // The keyring's session bus also serves as the system bus, so the test can send the sleep signal
  // itself.
  const bus = keyring.env.DBUS_SESSION_BUS_ADDRESS
  const data = temporaryFolder()
  const env = { ...keyring.env, DBUS_SYSTEM_BUS_ADDRESS: bus, XDG_DATA_HOME: data, PATH: programs.path }
  const fixture = new Fixture({ controlled: false, env })
  const page = await fixture.page()

  await operate(page, 'external', 'https://example.org/?a=1&b=$(x)')
  // The address arrives as one unchanged argument; a shell in between would have acted on `&` and
  // `$(x)`.
  expect(programs.called('xdg-open')).toEqual(['https://example.org/?a=1&b=$(x)'])

  await operate(page, 'notify', '--title', '1 < 2 & <b>')
  await fixture.hears('clicked', '--title')
  await fixture.hears('notification closed', '--title')
  // `--` ends the options, so a title that begins with dashes is taken as text. The body is
  // escaped, since notifications may read markup in it; the title is not.
  expect(programs.called('notify-send').slice(-3)).toEqual(['--', '--title', '1 &lt; 2 &amp; &lt;b&gt;'])

  expect(await operate(page, 'register', 'letta-mobile')).toBe(true)
  const entry = readFileSync(join(data, 'applications/fixture-letta-mobile.desktop'), 'utf8')
  // `%u` is where the desktop puts the address, so it is cut off and the test's own address takes
  // its place.
  const command = /^Exec=(.*) %u$/m.exec(entry)![1]!
  // This second start only reports and ends; its arguments reach the running application, which
  // tells them as `second start`.
  const later = execFileSync('/bin/sh', ['-c', `${command} letta-mobile://callback`], { encoding: 'utf8' })
  expect(later).toContain('already running')
  const [, argv] = await fixture.hears('second start')
  expect(argv).toContain('letta-mobile://callback')

  const signal = ['--type=signal', '/org/freedesktop/login1', 'org.freedesktop.login1.Manager.PrepareForSleep']
  const wakes = () => {
    // `false` is what the login service sends after waking, `true` before sleep. Polling sends the
    // signal again each time, because one sent before the application listens is lost.
    execFileSync('dbus-send', [`--bus=${bus}`, ...signal, 'boolean:false'])
    return fixture.told.some(([what]) => what === 'resume')
  }
  await expect.poll(wakes).toBe(true)
})

test('under control nothing is opened: it is noted, and dialogs get the given answers', async () => {
  const fixture = new Fixture({ env: { ELECTRON_STANDIN_PACKAGED: '1' } })
  const page = await fixture.page()
  const controls = await fixture.controls()
  expect(fixture.told[0]).toEqual(['ready', 'Fixture', '1.2.3', true])

  // One answer for two dialogs: the second finds the queue empty and counts as cancelled.
  await controls.send({ command: 'answer', paths: ['/tmp/chosen.zip'] })
  expect(await operate(page, 'choose')).toEqual({ canceled: false, filePaths: ['/tmp/chosen.zip'] })
  expect(await operate(page, 'choose')).toEqual({ canceled: true, filePaths: [] })
  for (const yes of [true, false]) {
    // Given beforehand, because `confirm` holds the page until it has its answer.
    await controls.send({ command: 'answer', yes })
    expect(await page.evaluate(() => confirm('Really?'))).toBe(yes)
  }
  await operate(page, 'external', 'https://example.org/')
  await operate(page, 'notify', 'Anna replied', 'Hello')
  // `defaultPath` and `filters` are undefined, and JSON leaves such fields out on the way through
  // the socket. The cancelled dialog is noted just like the answered one.
  const dialog = { kind: 'open dialog', title: 'Choose a file', properties: ['openFile'] }
  expect(await controls.noted()).toEqual([
    dialog,
    dialog,
    { kind: 'question', message: 'Really?' },
    { kind: 'question', message: 'Really?' },
    { kind: 'url', target: 'https://example.org/' },
    { kind: 'notification', id: 1, title: 'Anna replied', body: 'Hello' },
  ])
  expect(await controls.noted()).toEqual([])

  // Without an `id` this meets the latest notification, and taking the notes has not removed it
  // from those shown.
  await controls.send({ command: 'notification', action: 'click' })
  await controls.send({ command: 'resume' })
  await fixture.hears('clicked', 'Anna replied')
  await fixture.hears('resume')

  const sealed = (await operate(page, 'seal', 'secret')) as string
  expect(await operate(page, 'unseal', sealed)).toBe('secret')
  const modes = {
    keyring: [true, 'gnome_libsecret'],
    none: [false, 'basic_text'],
    unprotected: [true, 'basic_text'],
    refuses: [true, 'gnome_libsecret'],
    unreadable: [true, 'gnome_libsecret'],
  } as const
  for (const [mode, state] of Object.entries(modes)) {
    await controls.send({ command: 'storage', mode: mode as keyof typeof modes })
    expect(await operate(page, 'storage'), mode).toEqual(state)
  }
  // The loop has left the mode at `unreadable`, its last entry, and this expectation depends on
  // that order.
  await expect(operate(page, 'unseal', sealed)).rejects.toThrow('Error while decrypting')
  await controls.send({ command: 'storage', mode: 'refuses' })
  await expect(operate(page, 'seal', 'x')).rejects.toThrow('Error while encrypting')
  await controls.send({ command: 'storage', mode: 'throws' })
  // This mode is not in the table above because asking for the state already rejects.
  await expect(operate(page, 'storage')).rejects.toThrow('does not answer')
})
