/*
 * Runs the mod handlers against the commands fixture, with real files in its mods folder and a
 * mocked open dialog. The tests cover the overview of what is installed, the two steps of adding a
 * file (a preview, then a confirmation by token), the limits on what can be read, and switching
 * mods off. Several steps build on the state that the one before left behind, such as a used token
 * or a renamed folder, so their order matters.
 */
import { mkdirSync, readFileSync, renameSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { dialog } from 'electron'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { commandsFixture } from '../../commands/commands.fixture.ts'
import { listModFiles, readBoundedFile } from '../../commands/mod-files.ts'
import { MemoryFiles } from '../../memory/memory-files.ts'
import type { Services } from '../services.ts'
import { modHandlers } from './mods.ts'

/**
 * Passes its options to commandsFixture and adds the handlers, the mocked dialog and a helper to
 * what that returns. The handlers share the fixture's services, so what a test changes through
 * settings or live reaches them too.
 */
async function modsFixture(...options: Parameters<typeof commandsFixture>) {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const fixture = await commandsFixture(...options)
  const { live, program, settings, road, folder, modImports } = fixture
  const memory = new MemoryFiles(live.control)
  const mods = modHandlers({ live, program, settings, road, modImports, memory } as Services)
  const chooseFile = vi.spyOn(dialog, 'showOpenDialog')
  onTestFinished(() => chooseFile.mockRestore())
  return {
    ...fixture,
    mods,
    chooseFile,
    /** Writes a file outside and chooses it. */
    choose(name: string, content: string | Buffer) {
      const path = join(folder, name)
      writeFileSync(path, content)
      // Answers one dialog. A test that opens another has to choose again.
      chooseFile.mockResolvedValueOnce({ canceled: false, filePaths: [path] })
      return mods.chooseModFile()
    },
  }
}

test('the overview shows the files, what the runtime made of them, and what it loaded', async () => {
  const { mods, commands, modsFolder, newCompanion, live } = await modsFixture()
  // The first package is kept, without the 1 among its entries, which is no file name. The second
  // lacks a version, and the root of the third climbs out of the mods folder, since x/../../y
  // comes down to ../y. That makes the two incomplete entries reported below.
  const packages = [
    { source: 'dice', version: '1', enabled: true, root: 'dice', entries: ['a.js', 1] },
    { source: 'dice', enabled: true, root: 'dice' },
    { source: 'dice', version: '1', enabled: true, root: 'x/../../y' },
  ]
  writeFileSync(join(modsFolder, 'packages.json'), JSON.stringify({ packages }))
  writeFileSync(join(modsFolder, 'broken.js'), 'throw new Error("Not today.")')
  // A link with a mod's name: the overview lists it with its target and 0 bytes, while reading its
  // source is refused.
  symlinkSync('/etc/hostname', join(modsFolder, 'a.js'))
  // Neither may turn up in the list of files: one is hidden, the other has no mod's extension.
  for (const name of ['.hidden.js', 'notes.md']) writeFileSync(join(modsFolder, name), '')
  const agentId = await newCompanion()
  await live.control.request('write_memory_file', {
    agent_id: agentId,
    path: 'mods/own.js',
    content: "export default mod => mod.command({ id: 'own', run: () => 'Own.' })",
  })
  // The runtime has to load the new files before the overview can show their commands and errors.
  expect(await commands.runCommand(`main:${agentId}`, 'reload', '')).toMatchObject({ success: true })

  const overview = await mods.getModsOverview(agentId)
  expect(overview).toMatchObject({
    off: { active: false, reason: null, variable: null, needsRestart: false },
    machine: {
      scope: 'machine',
      directory: modsFolder,
      rule: 'default',
      exists: true,
      inspectable: true,
      readOnly: false,
      packages: [{ source: 'dice', entries: ['a.js'], root: join(modsFolder, 'dice') }],
      packagesProblem: '2 entries in packages.json are incomplete; the runtime ignores them.',
      note: null,
    },
    agent: { scope: 'agent', rule: 'agent-memory', readOnly: true, files: [{ name: 'own.js' }] },
    advertised: { agentId },
    advertisedError: null,
    executionComputer: null,
  })
  // Arrays are matched at their full length, so a fourth file would fail here. The 29 bytes are
  // the length of the throwing line written above.
  expect(overview.machine.files).toMatchObject([
    { name: 'a.js', linkTarget: '/etc/hostname', bytes: 0 },
    { name: 'broken.js', linkTarget: null, bytes: 29, tooLarge: false },
    { name: 'dice.mjs' },
  ])
  // 'own' comes from the file in the companion's memory, so both scopes feed this one list.
  expect(overview.advertised?.commands.map(({ id }) => id)).toEqual(['break', 'own', 'roll', 'tell', 'wait'])
  expect(overview.diagnostics?.entries).toEqual(
    expect.arrayContaining([expect.objectContaining({ modId: 'broken', message: 'Not today.', severity: 'error' })]),
  )
  expect(await mods.readModSource({ scope: 'machine', agentId: null, name: 'broken.js' })).toMatchObject({
    source: 'throw new Error("Not today.")',
    bytes: 29,
    truncated: false,
  })
  expect(await mods.readModSource({ scope: 'agent', agentId, name: 'own.js' })).toMatchObject({
    path: 'mods/own.js',
    source: expect.stringContaining("id: 'own'"),
  })
  await expect(mods.readModSource({ scope: 'machine', agentId: null, name: 'a.js' })).rejects.toThrow('is a link')

  // Broken JSON costs the packages alone: the overview still answers and names the problem.
  writeFileSync(join(modsFolder, 'packages.json'), '{')
  expect((await mods.getModsOverview(null)).machine).toMatchObject({
    packages: [],
    packagesProblem: 'packages.json is not valid JSON, so the runtime loads no packages.',
  })

  // Before the first companion is made, the runtime's home is empty.
  rmSync(dirname(modsFolder), { recursive: true })
  expect((await mods.getModsOverview(null)).machine).toMatchObject({ exists: false, readOnly: false, note: null })
})

test('a file is added as the person has read it, once, and replaces nothing', async () => {
  const clock = new ManualClock()
  const { mods, commands, choose, chooseFile, modsFolder, folder, newCompanion } = await modsFixture(clock)
  const source = "export default mod => mod.command({ id: 'new', run: () => 'New.' })"
  // The preview holds the source itself. That is why the file can change afterwards and the import
  // still writes what was read.
  const preview = (await choose('new.mjs', source))!
  expect(preview).toMatchObject({ name: 'new.mjs', bytes: source.length, source, from: join(folder, 'new.mjs') })
  // What happens to the file after the preview doesn't matter.
  writeFileSync(join(folder, 'new.mjs'), 'Something else')
  const target = join(modsFolder, 'new.mjs')
  expect(await mods.confirmModImport(preview.token)).toEqual({ name: 'new.mjs', path: target })
  // The mask leaves the permission bits, and 0o600 lets nobody but the owner read or write the
  // file.
  expect([readFileSync(target, 'utf8'), statSync(target).mode & 0o777]).toEqual([source, 0o600])
  // A successful import uses up its token.
  await expect(mods.confirmModImport(preview.token)).rejects.toThrow('no longer the one being added')
  const chatId = `main:${await newCompanion()}`
  await commands.runCommand(chatId, 'reload', '')
  expect(await commands.runChatCommand(chatId, 'new', '')).toMatchObject({ output: 'New.' })

  // The preview is given although the name is taken; the refusal comes with the confirmation, and
  // the first file keeps its content.
  const again = (await choose('new.mjs', 'Other'))!
  await expect(mods.confirmModImport(again.token)).rejects.toThrow('There is already a new.mjs in the mods folder.')
  expect(readFileSync(target, 'utf8')).toBe(source)

  const late = (await choose('late.js', ''))!
  // Five minutes are 300,000 ms, and this goes one past them.
  clock.advance(5 * 60_000 + 1)
  await expect(mods.confirmModImport(late.token)).rejects.toThrow('The preview expired.')
  // The expired preview was dropped by the first try, so the second no longer finds it and gives
  // the other message.
  await expect(mods.confirmModImport(late.token)).rejects.toThrow('no longer the one being added')

  chooseFile.mockResolvedValueOnce({ canceled: true, filePaths: [] })
  expect(await mods.chooseModFile()).toBeNull()
})

test('what changed between preview and import stops it', async () => {
  const { mods, choose, modsFolder, live, settings, newCompanion } = await modsFixture()
  await newCompanion()
  // Each change below is made after a fresh preview, so each refusal has one cause.
  const first = (await choose('one.js', ''))!
  settings.updateSettings({ useRealLettaHome: true })
  await expect(mods.confirmModImport(first.token)).rejects.toThrow('Tallowmere reconnected, or changed which')
  const second = (await choose('one.js', ''))!
  renameSync(modsFolder, `${modsFolder}-moved`)
  // The same files can still be reached under the old path, but now through a link, which stops a
  // confirmation and a new preview alike.
  symlinkSync(`${modsFolder}-moved`, modsFolder)
  await expect(mods.confirmModImport(second.token)).rejects.toThrow("The runtime's mods folder is a link.")
  await expect(choose('one.js', '')).rejects.toThrow("The runtime's mods folder is a link.")
  // Renames the link and not the folder behind it. Nothing is left at the path, and a preview
  // works again.
  renameSync(modsFolder, `${modsFolder}-link`)
  const third = (await choose('one.js', ''))!
  await live.connection.disconnect()
  // Disconnecting forgets the preview altogether, so the message is that of an unknown token and
  // not the one about reconnecting.
  await expect(mods.confirmModImport(third.token)).rejects.toThrow('no longer the one being added')
})

test('only a plain text file of up to 64 KB can be reviewed', async () => {
  const { mods, choose, chooseFile, folder, settings } = await modsFixture()
  // 65,536 is 64 times 1,024, the last size that is taken; one byte more is refused.
  expect(await choose('largest.js', 'x'.repeat(65_536))).toMatchObject({ bytes: 65_536 })
  await expect(choose('large.js', 'x'.repeat(65_537))).rejects.toThrow('That file is 64 KB.')
  // A zero byte is enough for a file not to count as text.
  await expect(choose('zero.js', 'a\0b')).rejects.toThrow("That file isn't text")
  await expect(choose('notes.md', '')).rejects.toThrow('A mod is a .js, .mjs, .ts or .tsx file.')
  mkdirSync(join(folder, 'folder.js'))
  // The target is a file that was accepted above, so the refusal is about the link alone.
  symlinkSync(join(folder, 'largest.js'), join(folder, 'link.js'))
  await expect(readBoundedFile(join(folder, 'folder.js'), 10)).rejects.toThrow("That isn't a mod file.")
  await expect(readBoundedFile(join(folder, 'link.js'), 10)).rejects.toThrow('is a link')
  // Its size reads as 0, and it comes in pieces.
  const { content, truncated } = await readBoundedFile('/proc/self/smaps', 20_000)
  // The content is cut exactly at the limit, and truncated tells that there was more.
  expect([content.length, truncated]).toEqual([20_000, true])

  const many = join(folder, 'many')
  mkdirSync(many)
  // Makes 250 files. With three digits in each name, the order of letters is also the order of
  // numbers, so the 200 that are listed are 100 to 299.
  for (let count = 100; count < 350; count++) writeFileSync(join(many, `${count}.js`), '')
  expect((await listModFiles(many)).map(({ name }) => name)).toEqual(
    Array.from({ length: 200 }, (_, count) => `${count + 100}.js`),
  )

  // Forgets the calls made so far, so that the check below speaks of the remote case alone.
  chooseFile.mockClear()
  settings.updateSettings({ backend: 'remote', serverUrl: 'ws://127.0.0.1:1' })
  await expect(mods.chooseModFile()).rejects.toThrow('Mod files can only be added to a runtime on this computer.')
  // The refusal comes before the dialog opens, so the person doesn't choose a file in vain.
  expect(chooseFile).not.toHaveBeenCalled()
  expect((await mods.getModsOverview(null)).machine).toMatchObject({
    inspectable: false,
    readOnly: true,
    exists: false,
  })
})

test('mods are switched off for the next runtime, but not under a reply', async () => {
  const { mods, newCompanion, send, finished, event, settings, commands, live } = await modsFixture()
  const agentId = await newCompanion()
  const chatId = `main:${agentId}`
  // Sending returns while the reply is still going on, and the next two calls are made during it.
  await send(agentId, '!pause 300\n!say Hello.')
  await expect(mods.setModsOff(true)).rejects.toThrow('switching mods on or off restarts the runtime')
  // Mods are on already, so this changes nothing and is allowed even during a reply.
  expect(await mods.setModsOff(false)).toMatchObject({ active: false, needsRestart: false })
  await finished(chatId)
  // needsRestart is true because the setting is saved while the old runtime still runs with its
  // mods.
  expect(await mods.setModsOff(true)).toEqual({ active: true, reason: 'setting', variable: null, needsRestart: true })
  expect(settings.getSettings().modsOff).toBe(true)
  // Nothing here asks for a restart: the connection begins anew by itself after the switch.
  // Awaiting that keeps ensureClient from answering with the old client.
  await event(event => event.type === 'connection' && event.state.status === 'connecting')
  await live.connection.ensureClient()
  expect((await commands.listChatCommands(chatId)).commands).toEqual([])
  // With mods off, the companion's own files aren't listed either, and the missing commands are
  // explained by a message instead of an empty list.
  expect(await mods.getModsOverview(agentId)).toMatchObject({
    agent: null,
    advertised: null,
    advertisedError: 'Mods are turned off, so the runtime has none loaded.',
  })
})
