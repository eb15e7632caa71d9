/*
 * Backs up a planted companion, kills the application halfway, backs up again twice, and then
 * opens the same backup folder from a second, fresh application with the recovery code. `here` and
 * `there` have separate user data and share nothing but that folder and the code. The folder lies
 * inside the one of `here`, which is removed when the test finishes, so `there` can still read it
 * after `here` has quit. Near the end a backup file is deleted on purpose, to see that a check
 * notices.
 */
import { globSync, readFileSync, rmSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'
import { plantChat, plantCompanion, plantMemory } from './fixture/planted-chat.ts'

async function openBackups({ page }: Application): Promise<void> {
  await page.getByRole('button', { name: 'Settings', exact: true }).click()
  await page.getByRole('tab', { name: 'Backups' }).click()
}

/**
 * The answer has to be given before the click, since the folder dialog is answered from it.
 */
async function chooseFolder({ page, controls }: Application, folder: string): Promise<void> {
  await controls.send({ command: 'answer', paths: [folder] })
  await page.getByRole('button', { name: 'Choose…' }).click()
}

test('a companion is backed up, outlives a kill during a backup, and is found on another computer', async () => {
  // `Application` keeps this very object and spreads it at each spawn, so a change takes effect at
  // the next start: the first start runs without the slowdown, the second with it, the third
  // without it again.
  const env: NodeJS.ProcessEnv = {}
  const here = await Application.start({ env })
  // The first start creates the user data; the store is then filled while nothing runs that could
  // write to it.
  await here.quit()
  const store = plantCompanion(here)
  plantMemory(store)
  plantChat(store, 'Earlier days', 20_000)
  // So that the first backup is still reading when the kill comes.
  env.LETTA_FAULTS = 'conversation_messages_list slow 300'
  await here.start()
  delete env.LETTA_FAULTS
  const folder = join(here.folder, 'Backups')
  // `here.page` is read at each call, because a restart replaces the page and a locator kept from
  // before would point at the lost one.
  const button = (name: string | RegExp) => here.page.getByRole('button', { name, exact: true })
  const shows = (text: string | RegExp) => here.page.getByText(text).first().waitFor()

  // The application's own folder already holds its data, so it is refused as not empty; the
  // `Backups` folder below it is accepted.
  await openBackups(here)
  await chooseFolder(here, here.folder)
  await shows('Pick an empty folder')
  await chooseFolder(here, folder)
  const code = (await here.page.getByRole('dialog', { name: 'Your recovery code' }).locator('code').textContent())!
  await here.page.getByRole('checkbox', { name: "I've saved it somewhere safe" }).click()
  await button('Done').click()
  await shows('Not backed up yet')

  // The refusal stands at the tab's foot, far below the button.
  await here.controls.send({ command: 'answer', paths: [here.folder] })
  await button('Change…').click()
  const refusal = here.page.getByRole('alert').filter({ hasText: 'Pick an empty folder' })
  // The distance from the alert's lower edge to the window's: an edge at 780 in a window 800 high
  // gives 20, and a negative number means it is still out of sight below.
  await eventually(async () =>
    expect(await refusal.evaluate(line => innerHeight - line.getBoundingClientRect().bottom)).toBeGreaterThanOrEqual(0),
  )

  await button('Back up now').click()
  // Progress on the first of four steps proves that the kill hits a running backup.
  await shows(/^1\/4 · Earlier days · /)
  await here.kill()
  // The kill reaches the main process alone; its children have to be gone too before the same
  // folder is used again.
  await here.nothingRuns()
  await here.start()
  await openBackups(here)
  await button('Back up now').click()
  await shows(/^Last backup .* · 2 conversations, 20,000 messages, 1 local memory file,/)

  await here.page.keyboard.press('Escape')
  await here.openMainChat()
  await here.page.keyboard.type('My name is Rosalind.')
  await here.page.keyboard.press('Enter')
  await eventually(async () =>
    expect(
      await here.page.evaluate(async () => {
        const { rows, running } = await bridge.loadHistory('main:agent-local-planted', 10)
        return !running && rows.at(-1)?.kind
      }),
    ).toBe('assistant'),
  )
  await openBackups(here)
  await button('Back up now').click()
  // The killed attempt doesn't count: two backups were finished, and two are kept.
  await button('2 backups kept').click()

  await button(/notes about the last backup$/).click()
  const notes = here.page.getByRole('listitem').filter({ has: button('What this means') })
  const explanations: string[] = []
  for (const note of await notes.all()) {
    await note.getByRole('button').scrollIntoViewIfNeeded()
    // A tooltip that doesn't show within a second makes the whole attempt repeat, click included.
    // Text is pushed only once it was read, so a failed attempt leaves no entry behind.
    await eventually(async () => {
      await note.getByRole('button').click()
      explanations.push((await here.page.getByRole('tooltip').textContent({ timeout: 1000 }))!.slice(0, 24))
    })
  }
  // Nothing is lacking but what every backup lacks.
  expect(explanations).toEqual([
    'The memory files and the',
    "The backup saves what's ",
    'To save time, this backu',
    "Letta can't pause a comp",
  ])
  await button('Check').first().click()
  await shows(/^Integrity checked · \d+ pieces$/)
  await button('Check what this connection reports').click()
  await shows(/^2 of 2 chat\(s\) listed · 30\d message\(s\)/)
  // Who has no bots gets no gateway for a backup's sake.
  expect(await here.page.evaluate(() => bridge.getChannelServiceStatus())).toMatchObject({ state: 'off' })
  expect(await here.quit()).toBe(0)

  const files = globSync('**', { cwd: folder })
    .map(path => join(folder, path))
    .filter(path => statSync(path).isFile())
  // Latin-1 turns any byte into a character, so the search also works on binary files. The name
  // typed in the chat must not be readable in any of them.
  expect(files.filter(path => /Rosalind|the garden/.test(readFileSync(path, 'latin1')))).toEqual([])
  expect(here.log()).not.toContain(code)

  const there = await Application.start()
  const { page } = there
  await openBackups(there)
  await chooseFolder(there, folder)
  // The code is shown in another form than it is typed here: lower case, with spaces for the
  // dashes, has to be accepted as well.
  await page.getByLabel('Recovery code').fill(code.toLowerCase().replaceAll('-', ' '))
  await page.keyboard.press('Enter')
  // Enter once more would otherwise make a new code, and the one on paper worthless.
  await page.getByRole('button', { name: 'Change…' }).and(page.locator(':focus')).waitFor()
  const stored = page.getByRole('region', { name: 'Wren · stored backup' })
  await stored.getByRole('button', { name: '2 backups kept' }).click()
  expect(await stored.getByRole('button', { name: 'Back up now' }).isDisabled()).toBe(true)
  await stored.getByRole('button', { name: 'Check' }).first().click()
  await stored.getByText(/^Integrity checked/).waitFor()
  // Sorted by falling size, the first is the largest file of the backup.
  rmSync(files.sort((a, b) => statSync(b).size - statSync(a).size)[0]!)
  await stored.getByRole('button', { name: 'Check' }).first().click()
  await stored.getByText(/^Missing: native-state\/files\//).waitFor()
})
