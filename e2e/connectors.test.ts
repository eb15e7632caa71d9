/*
 * Connects a companion to a tool server, a voice service, a notes folder, weather and GIFs by
 * clicking through the real window, then uses them by sending script messages. The services run
 * locally, and their addresses reach the application through its build and its environment, so
 * both must be ready before the start. A restart then shows that the connections and the choice of
 * tools were kept, and that no key or token was written to the log or settings. A second test
 * checks that started programs don't outlive a killed application.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { listProcesses } from '../ground/programs/process-tree.ts'
import { everythingLine } from '../main/connectors/fixture/real-servers.ts'
import { speechService, VOICES } from '../main/connectors/fixture/speech-service.ts'
import { webServices } from '../main/tools/web-services.fixture.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { loopbackCertificate } from '../platform/loopback.fixture.ts'
import { Application } from './fixture/application.ts'
import { findingsHere } from './fixture/axe.ts'
import { ownBuild } from './fixture/own-build.ts'
import { plantCompanion } from './fixture/planted-chat.ts'

/**
 * Goes into the build, the web services and the page's route below. All three must agree, or the
 * picture is asked for at a host nobody answers for.
 */
const GIF_HOST = 'media.gifs.test'
const GIF = Buffer.from('R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7', 'base64')
/**
 * Typed in as a variable's value. The end of the test looks for it in the log and the settings.
 */
const SECRET = 'not-for-anybody'

test('a companion gets a server, a voice, notes and the weather, and has them again after a restart', async () => {
  const certificate = await loopbackCertificate()
  const speech = await speechService(certificate)
  const services = await webServices(GIF_HOST)
  const program = await ownBuild({ TALLOWMERE_GIF_MEDIA_HOST: GIF_HOST, TALLOWMERE_ELEVEN_LABS_URL: speech.url })
  const env: NodeJS.ProcessEnv = { ...services.env, BUILT_IN_SCRIPTS: '1' }
  const application = new Application({ program, env })
  // Registered before the start, so the application is also ended if starting fails.
  onTestFinished(() => application.end())
  const { folder } = application
  // The path needs the application's folder, so it is added after the object is made. Node reads
  // this variable once, when a process starts, so variable and file must both be there before
  // `start()`.
  env.NODE_EXTRA_CA_CERTS = join(folder, 'speech.pem')
  writeFileSync(env.NODE_EXTRA_CA_CERTS, certificate.cert)
  const vault = join(folder, 'vault')
  mkdirSync(vault)
  writeFileSync(join(vault, 'Garden.md'), 'The roses need water.')
  plantCompanion(application)
  await application.start()

  // Not a constant: the restart brings a new page, and the helpers below use whichever one this
  // holds.
  let { page } = application
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  const card = (name: string) => page.getByRole('article', { name })
  /** Has the companion call a tool and say its result. */
  async function use(tool: string, args: object, { allow = false } = {}): Promise<void> {
    // While "Stop" is shown the last turn is still going, so a new script waits for its end.
    await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })
    await page
      .getByRole('textbox', { name: 'Message Wren' })
      .fill(`!call ${tool} ${JSON.stringify(args)}\n!say $result`)
    await page.keyboard.press('Enter')
    // For tools that ask before they run. Without the press the call would stay open and `$result`
    // would never be said.
    if (allow) await press('Allow')
  }
  // The same words can stand in the chat more than once, so the last place counts.
  const said = (text: string | RegExp) => page.getByRole('main').getByText(text).last().waitFor()

  // A program is tried, added, and one of its tools switched off. The folder in its line tells that it is this walk's.
  await press('More')
  await press('Connectors')
  await said('No connectors yet.')
  await press(/^Add a server/)
  await page.getByRole('radio', { name: 'Program on this computer' }).click()
  await page.getByLabel('Command').fill(`${everythingLine} "${folder}"`)
  await page.getByLabel('Server name').fill('Everything')
  await press('+ Add variable')
  await page.getByLabel('Variable 1', { exact: true }).fill('API_KEY')
  await page.getByLabel('Variable 1 value').fill(SECRET)
  await press('Test connection')
  await said(/^Connected\. \d+ tools: echo, /)
  await press('Add')
  // Adding must leave the keyboard on a button of the new card; Enter then acts on it without a
  // click. What shows is the variable's name, not its value.
  await card('Everything').locator('button:focus').waitFor()
  await page.keyboard.press('Enter')
  await said('Keys: API_KEY')
  await card('Everything').getByRole('button', { name: 'Choose' }).first().click()
  // The click takes the tick away. After the restart `echo` must still be missing from the enabled
  // tools, while `get-sum` is there.
  await card('Everything').getByRole('checkbox', { name: /^echo/ }).click()

  // The voice is signed in to in the browser, and chosen.
  await press(/ElevenLabs voice/)
  await press('Sign in with ElevenLabs')
  await eventually(async () => {
    // Plays the browser's part: the first address the application wanted opened is fetched here.
    // Until there is one, the error below makes `eventually` try again.
    for (const note of await application.controls.noted()) if (note.kind === 'url') return fetch(note.target)
    throw new Error('No browser was opened.')
  })
  await card('ElevenLabs')
    .getByRole('button', { name: /Signed in/ })
    .click()
  await press('Choose from my voices')
  await page.getByRole('combobox', { name: 'Voice' }).selectOption('Sorrel')
  await card('ElevenLabs')
    .getByRole('button', { name: /Voice: Sorrel/ })
    .waitFor()

  // The answer for the folder dialog is laid ready before the press that opens it.
  await application.controls.send({ command: 'answer', paths: [vault] })
  await press('Choose vault')
  await said(`Vault: ${vault}`)
  await page.getByLabel('Home town').fill('Edinburgh')
  await page.keyboard.press('Enter')

  await application.openMainChat()
  await use('mcp__everything__get-sum', { a: 2, b: 3 }, { allow: true })
  await said('The sum of 2 and 3 is 5.')
  await use('mcp__elevenlabs__voice_message', { text: 'Good night.' }, { allow: true })
  await press('Play')
  await page.getByRole('button', { name: 'Pause' }).waitFor()
  // Arrays must match in length too, so this also says that the voice was ordered just once.
  expect(speech.orders).toMatchObject([{ prompt: 'Good night.', voice_id: VOICES[1]!.voice_id }])
  expect(await findingsHere(application)).toEqual([])
  await use('get_weather', {})
  await said(/Weather for Edinburgh, United Kingdom/)
  await use('obsidian_search', { query: 'roses' })
  await said(/The roses need water/)
  await use('obsidian_write', { path: 'Garden', content: 'Done.', mode: 'append' }, { allow: true })
  await said('Added to Garden.md.')
  // Set before the tool is called, because the picture is requested as soon as the message shows
  // it.
  await page.route(`https://${GIF_HOST}/hug.gif`, route => route.fulfill({ body: GIF, contentType: 'image/gif' }))
  await use('send_gif', { query: 'hug' })
  // A picture that failed to load has a natural width of 0, so 1 proves it was decoded and not
  // merely placed in the page.
  await page.waitForFunction(() => document.querySelector<HTMLImageElement>('img[alt=hug]')?.naturalWidth === 1)
  await press('Add')
  await page.getByRole('menuitem', { name: /^Choose a GIF/ }).click()
  await page.getByLabel('Search GIFs').fill('hug')
  await page
    .getByRole('button', { name: /^Send GIF: / })
    .first()
    .waitFor()
  expect(await findingsHere(application)).toEqual([])

  expect(await application.quit()).toBe(0)
  await application.start()
  page = application.page
  // On a busy computer a program may start more slowly than a message waits for it.
  await page.evaluate(async () => {
    // Testing every connector side by side, and waiting for all of them, gets their programs
    // started before the first message.
    const { connectors } = await bridge.listConnectors('agent-local-planted')
    await Promise.all(connectors.map(({ id }) => bridge.testConnector(id)))
  })
  await application.openMainChat()
  await use('mcp__everything__get-sum', { a: 20, b: 30 }, { allow: true })
  await said('The sum of 20 and 30 is 50.')
  await use('mcp__elevenlabs__voice_message', { text: 'Good morning.' }, { allow: true })
  // One order from before the restart and one from now. The list lives in the test's own process,
  // so quitting the application doesn't empty it.
  await eventually(() => expect(speech.orders).toHaveLength(2))
  const [everything] = (await page.evaluate(() => bridge.listConnectors('agent-local-planted'))).connectors
  expect(everything!.enabledTools).toContain('get-sum')
  expect(everything!.enabledTools).not.toContain('echo')

  // Exactly one: the connection test and the first run of the application must have left no
  // program behind.
  const servers = (await listProcesses()).filter(({ command }) => command.includes(`stdio ${folder}`))
  expect(servers).toHaveLength(1)
  expect(await application.quit()).toBe(0)
  // Read after the quit, so that what is written while closing counts as well. The pattern also
  // finds tokens of the form `access.` or `refresh.` with eight hexadecimal digits.
  const written = application.log() + readFileSync(join(application.userData, 'settings.json'), 'utf8')
  expect(written).not.toMatch(
    new RegExp(`${SECRET}|(access|refresh)\\.[0-9a-f]{8}|${services.env.TALLOWMERE_GIF_API_KEY}`),
  )
})

test('a program that starts and a package that installs both end when the application is killed', async () => {
  const env: NodeJS.ProcessEnv = {}
  const application = new Application({ env })
  onTestFinished(() => application.end())
  const { folder } = application
  const stubborn = join(folder, 'node_modules/npm/bin/npm-cli.js')
  mkdirSync(dirname(stubborn), { recursive: true })
  // Ignores the polite signal, and the timer keeps it from ending by itself. Only a harder end
  // gets rid of it.
  writeFileSync(stubborn, "process.on('SIGTERM', () => {}); setInterval(() => {}, 1000)")
  writeFileSync(join(folder, 'npx'), '')
  // In front of the usual path, so this folder's `npx` is found before an installed one.
  env.PATH = `${folder}:${process.env.PATH}`
  await application.start()
  for (const commandLine of ['npx notes', `"${process.execPath}" "${stubborn}"`]) {
    await application.page.evaluate(commandLine => {
      // Not awaited: the script never answers, so waiting would hold up the kill.
      void bridge.testConnectorInput({ name: '', kind: 'command', commandLine, agentIds: [] })
    }, commandLine)
  }
  // Both command lines must end up running the same script, hence two processes. Killing before
  // both are there would prove nothing.
  await eventually(async () =>
    expect((await listProcesses()).filter(({ command }) => command.includes(stubborn))).toHaveLength(2),
  )
  await application.kill()
  await application.nothingRuns(stubborn)
})
