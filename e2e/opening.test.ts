/*
 * Checks the life of the application as a process: starting, hiding, being started a second time,
 * crashing, being killed and refusing to start. `controls` acts as the desktop around it, pressing
 * tray and menu items, answering dialogs and reporting what was shown, while `bridge` calls in the
 * page tell what the application itself holds. `startAgain` gives the exit code of a further
 * start, which either hands over to the running instance or fails by itself. State is compared
 * across restarts, so the order of the steps within a test matters.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { RequestFailure } from '../bridge/reply.ts'
import { startCloud } from '../platform/cloud/index.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'

test('the application opens, remembers, lives on in the tray, and leaves nothing behind', async () => {
  const application = await Application.start()
  // Reads `application.page` at each call, because a restart brings a new page and a stored one
  // would be dead.
  const dark = () => application.page.evaluate(() => matchMedia('(prefers-color-scheme: dark)').matches)
  const becomes = (state: string) =>
    eventually(async () => expect(await application.page.evaluate(() => document.visibilityState)).toBe(state))
  const theme = () => application.page.evaluate(async () => (await bridge.getSettings()).theme)

  expect(await theme()).toBe('system')
  expect(await application.page.evaluate(() => bridge.updateSettings({ theme: 'dark' }))).toMatchObject({
    theme: 'dark',
    backend: 'local',
  })
  await eventually(async () => expect(await dark()).toBe(true))
  // Turns the rejection into a plain result inside the page, so that the fields of the failure can
  // be compared. Had the update been accepted, the settings would come back instead and not match.
  const refused = application.page.evaluate(() =>
    bridge.updateSettings({ useRealLettaHome: true }).then(null, (failure: RequestFailure) => failure),
  )
  expect(await refused).toMatchObject({ message: expect.stringContaining('Nothing was changed.'), outcome: 'unknown' })

  await application.controls.send({ command: 'answer', paths: ['/tmp'] })
  const chosen = () => application.page.evaluate(() => bridge.selectDirectory())
  // One answer was prepared for two dialogs: the first call gets the folder, the second gets null,
  // as when nothing is chosen.
  expect([await chosen(), await chosen()]).toEqual(['/tmp', null])
  await application.page.evaluate(() => bridge.openLogFolder())
  expect(await application.controls.noted()).toMatchObject([
    { kind: 'open dialog', properties: ['openDirectory', 'createDirectory'] },
    { kind: 'open dialog' },
    { kind: 'path', target: join(application.userData, 'logs') },
  ])

  await application.controls.send({ command: 'window', action: 'close' })
  await becomes('hidden')
  expect(await application.controls.noted()).toMatchObject([{ title: 'Tallowmere is still running' }])
  await application.controls.send({ command: 'notification', action: 'click' })
  await becomes('visible')
  await application.controls.send({ command: 'window', action: 'close' })
  await becomes('hidden')
  // The second start ends with 0 because it hands over, and the window of the first one comes up
  // although `--hidden` was given.
  expect(await application.startAgain('--hidden')).toBe(0)
  await becomes('visible')
  expect(application.log()).toContain('WARN  [tallowmere] already running; handing over to the existing instance')

  await application.controls.send({ command: 'window', action: 'close' })
  // The notice about still running came with the first close only; closing again adds no note.
  expect(await application.controls.noted()).toEqual([])
  // The handle keeps the array in the page, where the listener goes on filling it, so it can be
  // read after the tray item was pressed.
  const events = await application.page.evaluateHandle(() => {
    const seen: unknown[] = []
    bridge.onEvent(event => seen.push(event))
    return seen
  })
  await application.controls.send({ command: 'tray', item: 'New chat' })
  await eventually(async () => expect(await events.jsonValue()).toEqual([{ type: 'menu', command: 'new-chat' }]))
  await becomes('visible')

  expect(await application.quit()).toBe(0)
  await application.start()
  expect(await theme()).toBe('dark')
  await eventually(async () => expect(await dark()).toBe(true))

  // Unlike `quit`, this gives the application no chance to clean up after itself. The browser
  // processes must be gone before the next start.
  await application.kill()
  await application.nothingRuns('chromium')
  // A runtime that lost its application ends with the next start.
  await application.start(['--hidden'])
  await becomes('hidden')
  expect(await application.quit()).toBe(0)
})

test('a page that crashed is back when it is asked for', async () => {
  const application = await Application.start()
  const crash = async (times: number) => {
    await application.controls.send({ command: 'window', action: 'crash' })
    // The log grows over the whole test, so `times` is the total of crashes so far, not the number
    // since the last call.
    await eventually(() => expect(application.log().match(/ERROR Window crashed/g)).toHaveLength(times))
  }
  await crash(1)
  expect(await application.startAgain()).toBe(0)
  await application.attach()
  expect(await application.page.evaluate(() => bridge.getSettings())).toMatchObject({ backend: 'local' })

  // What it was asked for isn't lost on a page that has yet to begin.
  await crash(2)
  await application.controls.send({ command: 'menu', item: 'Settings...' })
  await application.attach()
  await application.page.getByRole('dialog', { name: 'Settings' }).waitFor()
  expect(await application.quit()).toBe(0)
})

test('the browser brings a Letta sign-in back through a second start', async () => {
  const cloud = await startCloud()
  const application = await Application.start({
    env: { TALLOWMERE_LETTA_SIGN_IN_URL: cloud.signInUrl, TALLOWMERE_LETTA_OAUTH_CLIENT_ID: 'tallowmere' },
  })
  try {
    await application.controls.send({ command: 'storage', mode: 'keyring' })
    // Not awaited yet: the promise stays open until the browser's answer comes in through a second
    // start further down.
    const signedIn = application.page.evaluate(() => bridge.signInWithLetta())
    const address = await eventually(async () => {
      for (const note of await application.controls.noted()) if (note.kind === 'url') return note.target
      // The throw makes `eventually` try again until the address has been noted.
      throw new Error('No browser was opened.')
    })
    // An answer with a foreign `state` belongs to no sign-in that was begun here. It must leave
    // the open one waiting, so that the right answer after it still succeeds.
    await application.startAgain('letta-mobile://oauth/callback?state=another&code=1')
    await application.startAgain(cloud.authorize(address))
    expect(await signedIn).toMatchObject({ backend: 'cloud', hasLettaSignIn: true })
    const stored = readFileSync(join(application.userData, 'settings.json'), 'utf8')
    // What lies on disk carries the mark of an encrypted value, not the sign-in as plain JSON.
    expect(JSON.parse(stored).lettaOAuth).toMatch(/^enc:/)
    expect(await application.page.evaluate(() => bridge.signOutOfLetta())).toMatchObject({ hasLettaSignIn: false })
  } finally {
    await cloud.close()
  }
})

test('a start that cannot succeed says why, changes nothing and ends', async () => {
  // Made but not started, since each needs its folder spoiled before the first start.
  const homeless = new Application()
  const unreadable = new Application()
  const windowless = new Application()
  onTestFinished(() => Promise.all([homeless, unreadable, windowless].map(one => one.end())).then(() => {}))

  writeFileSync(homeless.userData, 'a file in the place of the folder')
  expect(await homeless.startAgain()).toBe(1)

  const path = join(unreadable.userData, 'settings.json')
  mkdirSync(unreadable.userData)
  // Valid JSON, but a list where settings belong. The start has to fail and leave the file exactly
  // as it was, so that nothing of the person's is overwritten.
  writeFileSync(path, '[1]')
  expect(await unreadable.startAgain()).toBe(1)
  expect(readFileSync(path, 'utf8')).toBe('[1]')

  // The window's own folder can't be made.
  mkdirSync(windowless.userData)
  writeFileSync(join(windowless.userData, 'Chromium'), '')
  // The start itself counts as done and ends with 0, so the failure shows only in the log.
  expect(await windowless.startAgain()).toBe(0)
  expect(windowless.log()).toContain('ERROR [tallowmere] the window could not be made')
  await windowless.nothingRuns()
})
