/*
 * Runs the GIF, weather, note and picture tools as a companion would call them: a lender is asked
 * for its tools, one is picked by name and executed, and its result is compared as text. Stubbed
 * environment variables lead the web calls to local services, and the settings are changed in the
 * middle of a test to see that the next call goes by the new ones. Notes and pictures are real
 * files in a folder of the test's own. Each test makes its own settings and tools, while the
 * environment is shared and has to be put back.
 */
import { appendFileSync, readFileSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { PNG as Png } from 'pngjs'
import { afterEach, expect, test, vi } from 'vitest'
import type { AppEvent } from '../../bridge/events.ts'
import { settingsFixture } from '../settings/fixture/settings.ts'
import type { ToolLender } from './agent-tool.ts'
import { LooksFolder } from './looks.ts'
import { mediaFolder, PNG } from './media-folder.fixture.ts'
import { everydayTools, pictureTool } from './own-tools.ts'
import { pressureTrend } from './weather-report.ts'
import { webServices } from './web-services.fixture.ts'

// Without this, a service address stubbed in one test would still hold in the next.
afterEach(() => void vi.unstubAllEnvs())

const occasion = { agentId: 'wren', conversationId: 'chat', isLive: () => true }

/** Gives the result's text, after "!" for a failure. */
async function use(lender: ToolLender, name: string, args?: Record<string, unknown>): Promise<string> {
  // The lender is asked anew at each use, so a tool whose setting was switched off in between is
  // missing here, and the call throws instead of giving a "!" text.
  const { content, isError } = await lender
    .toolsFor(occasion)
    .find(tool => tool.name === name)!
    .execute('call', args)
  return `${isError ? '!' : ''}${content.map(item => item.type === 'text' && item.text)}`
}

/**
 * The variables are stubbed before the settings and tools are made, so nothing can pick up an
 * earlier address.
 */
async function withServices() {
  const services = await webServices('media.gifs.test')
  for (const [name, value] of Object.entries(services.env)) vi.stubEnv(name, value)
  const { settings } = settingsFixture(undefined, services.env)
  return { ...services, settings, tools: everydayTools(settings) }
}

test('a reply gets the tools that are switched on, and only writing a note needs a yes', async () => {
  const { settings, tools } = await withServices()
  // The default is the lender made at the start; only the first check passes another.
  const names = (lender = tools) => lender.toolsFor(occasion).map(({ name }) => name)
  // Settings made without the services' environment offer no GIFs, and no vault is set, which
  // leaves the weather.
  expect(names(everydayTools(settingsFixture().settings))).toEqual(['get_weather'])
  settings.updateSettings({ obsidianVault: '/notes' })
  // With everything on, the list is what may run unasked plus obsidian_write. A new tool in
  // neither place would fail here.
  expect(names().sort()).toEqual([...tools.alwaysAllowed!, 'obsidian_write'].sort())
  settings.updateSettings({ obsidianVault: '', gifs: false, weather: false })
  expect(names()).toEqual([])
})

test('what the person has written into a note since the chat read it isn’t replaced', async () => {
  const { settings, tools } = await withServices()
  const { folder } = mediaFolder()
  const list = join(folder, 'Shopping.md')
  settings.updateSettings({ obsidianVault: folder })
  const write = (content: string, mode: string) => use(tools, 'obsidian_write', { path: 'Shopping', content, mode })
  const read = () => use(tools, 'obsidian_read', { path: 'Shopping' })
  expect(await write('Milk', 'create')).toBe('Created Shopping.md.')
  expect(await write('Eggs', 'append')).toBe('Added to Shopping.md.')
  // With no old_string the whole note goes, so the title has to say so; the new text alone would
  // look like an addition.
  expect(tools.titleOf!('obsidian_write', { path: 'Shopping', mode: 'replace' })).toContain('replace all of Shopping')
  // No reading is needed first: the chat created the note and added to it, so it knows the whole
  // text, "Milk" and "Eggs".
  expect(await write('Eggs\n', 'replace')).toBe('Replaced Shopping.md.')
  // Written past the tools, as the person's own program would. The text on disk no longer equals
  // what the chat has seen, which is what the next replacement must notice.
  appendFileSync(list, 'Bread\n')
  expect(await write('Tea\n', 'replace')).toMatch(/^!.*nothing was replaced\./)
  expect(await read()).toBe('Eggs\nBread\n')
  // The reading just before makes the same kind of replacement allowed again. Only the start is
  // matched, since a remark about the shorter text may follow.
  expect(await write('Bread\n', 'replace')).toMatch(/^Replaced Shopping\.md\./)
  expect(readFileSync(list, 'utf8')).toBe('Bread\n')
})

test('a GIF is searched with the filter of the moment', async () => {
  const { settings, tools, asked } = await withServices()
  settings.updateSettings({ gifFilter: 'high' })
  expect(await use(tools, 'send_gif', { query: ' hug ' })).toBe(
    'GIF sent: A hug\nGIF link: https://media.gifs.test/hug.gif',
  )
  // The query arrives trimmed, and the filter is the one set after the tools were made.
  expect(Object.fromEntries(asked[0]!.searchParams)).toMatchObject({ q: 'hug', per_page: '8', content_filter: 'high' })
  // A query is cut to 100 characters before it is searched, so the message names the cut one.
  expect(await use(tools, 'send_gif', { query: 'x'.repeat(150) })).toBe(
    `!No GIF found for "${'x'.repeat(100)}". Try other words.`,
  )
  expect(await use(tools, 'send_gif')).toBe('!Say what kind of GIF to send.')
})

test('the weather of a place, or of the home town', async () => {
  const { settings, tools } = await withServices()
  // A blank place counts as none, and as no home town is set yet, the answer says where to set
  // one.
  expect(await use(tools, 'get_weather', { place: ' ' })).toMatch(/^!Which place\? .*\(Connectors → Weather\)/)
  settings.updateSettings({ homeTown: 'Edinburgh' })
  expect((await use(tools, 'get_weather')).split('\n')).toEqual([
    'Weather for Edinburgh, United Kingdom:',
    'Now: light rain, 0°C (feels like 0°C), wind ? km/h, humidity 81%, pressure 1013 hPa.',
    'Pressure: falling over the next 24 hours (1013 → 1010 hPa, range 1010–1013).',
    'Today: overcast, -1–7.5°C, 40% chance of rain, sunrise 08:43, sunset 15:44.',
    'Tomorrow: unknown, 2–8°C, 0% chance of rain, sunrise ?, sunset ?.',
    '2026-12-28: snow, 3–9°C, 5% chance of rain, sunrise ?, sunset ?.',
    'Weather data by Open-Meteo',
  ])
  // A lone name takes the first place found. What follows a comma chooses among several, in either
  // case of letters, but a region in another language doesn't stand in the way of Edinburgh.
  for (const [place, found] of [
    ['Portland', 'Portland, Oregon, United States'],
    ['Portland, maine', 'Portland, Maine, United States'],
    ['Portland, Maine, United States', 'Portland, Maine, United States'],
    ['Edinburgh, Schottland', 'Edinburgh, United Kingdom'],
    ['Edinburgh, Schottland, United Kingdom', 'Edinburgh, United Kingdom'],
  ])
    expect((await use(tools, 'get_weather', { place })).split('\n')[0]).toBe(`Weather for ${found}:`)
  // Two Portlands are found and "ME" fits neither, so the choices are listed instead of guessing.
  // This is an ordinary result without "!", unlike the service's failures below.
  for (const place of ['Portland, ME', 'Portland, ME, United States'])
    expect(await use(tools, 'get_weather', { place })).toBe(
      `Couldn't find a place called "${place}". There are: Portland, Oregon, United States; Portland, Maine, United States.`,
    )
  expect(await use(tools, 'get_weather', { place: 'Nowhere, Maine' })).toBe(
    `Couldn't find a place called "Nowhere, Maine".`,
  )
  expect(await use(tools, 'get_weather', { place: 'Busy' })).toBe('!The weather service answered 429.')
  // Stubbed after the lender was made, so the address must be read later than that. Nothing
  // answers there, which gives another message than a service that answers with an error.
  vi.stubEnv('TALLOWMERE_PLACES_API_URL', 'http://127.0.0.1:9')
  expect(await use(tools, 'get_weather')).toBe("!Tallowmere couldn't reach the weather service.")
})

test.each([
  [[1024.1, 1018.1], 'falling fast'],
  [[1021.1, 1024.1], 'rising'],
  [[1000, 1002.9], 'steady'],
  [[...Array(25).fill(1000), 900], 'steady'],
  [[1000], undefined],
])('the pressure %j is %s', (surface_pressure, words) => {
  expect(pressureTrend({ time: [], surface_pressure })?.split(' over')[0]).toBe(words)
})

test("a companion's picture is the middle of a file on this computer", async () => {
  const { folder, file } = mediaFolder()
  const looks = new LooksFolder(join(folder, 'looks'))
  const events: AppEvent[] = []
  const tools = pictureTool(looks, event => events.push(event))
  const set = (path: string) => use(tools, 'set_my_picture', { path })
  const wide = new Png({ width: 600, height: 400 })
  // White fills only columns 100 to 499, the middle square of 400, at four bytes a pixel: row 1 is
  // filled from byte 2800 up to 4400. A crop that is off to one side would bring in other pixels.
  for (let row = 0; row < 400; row++) wide.data.fill(255, (row * 600 + 100) * 4, (row * 600 + 500) * 4)
  expect(await set(file('wide.PNG', Png.sync.write(wide)))).toBe("Done: that's your picture now.")
  const stored = Png.sync.read(readFileSync(looks.avatarFileFor('wren')!))
  // Every byte is 255 only if the crop took nothing but the white square before it was scaled to
  // 256.
  expect([stored.width, stored.height, stored.data.every(byte => byte === 255)]).toEqual([256, 256, true])
  expect(events).toEqual([{ type: 'looks.changed', looks: looks.getLooks() }])

  // A device that never ends: reading it to learn its kind or size would hang the test.
  symlinkSync('/dev/zero', join(folder, 'endless.png'))
  for (const [path, refusal] of [
    [' ', 'Give the path of an image file (PNG, JPEG or WebP).'],
    ['//server/share/a.png', "Files on network shares aren't opened here."],
    ['/no/such.gif', "There's no file at /no/such.gif."],
    [file('a.gif'), 'The picture must be a PNG, JPEG or WebP file.'],
    [join(folder, 'endless.png'), 'Only files are opened here.'],
    [file('big.png', Buffer.alloc(12 * 2 ** 20 + 1)), 'That image is too large (12 MB at most).'],
    [file('torn.png', PNG), "That image couldn't be read."],
  ]) {
    // Each refusal must come from its own check. The large file is all zeros, so its size has to
    // be looked at before its kind, and the torn one has the right signature but can't be decoded.
    expect(await set(path!)).toBe(`!${refusal}`)
  }
  // A WebP is stored byte for byte, so even this one without image data passes.
  await set(file('small.webp', 'RIFF....WEBPrest'))
  expect(readFileSync(looks.avatarFileFor('wren')!, 'utf8')).toBe('RIFF....WEBPrest')
})
