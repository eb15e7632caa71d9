/*
 * Drives the application through its own window, mostly by keyboard, and checks that what a person
 * makes there outlasts a quit. One test makes two companions, stars one and finds the same one
 * shown after the restart. The other leaves a half-filled creation dialog twice, finishes it on
 * the third start and then has the companion write memory files. Helpers look up
 * `application.page` at each call, because a restart comes between their uses.
 */
import { expect, test } from 'vitest'
import { composeCompanionPrompt } from '../bridge/companion-prompt.ts'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'

test('companions are made by keyboard, change places, and are there again after a restart', async () => {
  const application = await Application.start()
  const { page } = application
  /** The button that shows the companion and leads to the others, closed. */
  const switcher = (name: string) =>
    application.page.getByRole('button', { name: new RegExp(`^${name}`), expanded: false })
  // Making a companion also selects it, so the wait for the switcher proves both. The dialog must
  // be gone first, or the next press could meet it still open.
  const make = async (name: string) => {
    await page.getByRole('button', { name: 'New companion' }).press('Enter')
    await page.getByRole('button', { name: 'Blank agent' }).press('Enter')
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await switcher(name).waitFor()
  }
  await page.getByText('Meet your first companion').waitFor()
  await make('Ada')
  await make('Rowan')
  await page.getByRole('heading', { name: 'Rowan' }).waitFor()

  await switcher('Rowan').press('Enter')
  await page.getByRole('button', { name: 'Star Ada' }).press('Enter')
  await page.getByRole('button', { name: 'Unstar Ada' }).waitFor()
  // Anchored at the start, the pattern finds "Ada" but not the "Unstar Ada" button beside it.
  await page.getByLabel('Companions').getByRole('button', { name: /^Ada/ }).press('Enter')
  await switcher('Ada').waitFor()
  // Comparing the favourites with the selected id shows in one step that Ada is the one starred
  // and the one chosen, without knowing her id.
  await eventually(async () => {
    const settings = await page.evaluate(() => bridge.getSettings())
    expect(settings.favouriteAgents).toEqual([settings.agentId])
  })

  expect(await application.quit()).toBe(0)
  await application.start()
  await switcher('Ada').waitFor()
  expect(application.log()).not.toContain('ERROR')
})

test('a companion is thought up over several starts, then keeps its memory as its instructions say', async () => {
  const application = await Application.start({ env: { BUILT_IN_SCRIPTS: '1' } })
  const button = (name: string) => application.page.getByRole('button', { name, exact: true })
  const answer = (label: string) => application.page.getByLabel(label).inputValue()
  // Expects the keyboard to be in the first field already, so only later answers are preceded by
  // Tab. Selecting all first makes the text replace what was kept: "Rowen" becomes "Rowan", not
  // "RowenRowan".
  const type = async (...answers: string[]) => {
    const { keyboard } = application.page
    for (const [index, text] of answers.entries()) {
      if (index > 0) await keyboard.press('Tab')
      await keyboard.press('Control+A')
      await keyboard.type(text)
    }
  }
  // Quits with the dialog unfinished and opens it again, so whatever the fields then hold was kept
  // by the application.
  const restart = async () => {
    expect(await application.quit()).toBe(0)
    await application.start()
    await button('Create a companion').press('Enter')
  }

  await button('Create a companion').press('Enter')
  await type('Rowen')
  await restart()
  expect(await answer('Name (needed)')).toBe('Rowen')
  await type('Rowan', 'A gardener who reads.')
  await restart()
  expect([await answer('Name (needed)'), await answer('Identity (needed)')]).toEqual(['Rowan', 'A gardener who reads.'])

  await button('Next').press('Enter')
  await type('Ana', 'Teaches maths.')
  await button('5 Create').press('Enter')
  await application.page.getByRole('radio', { name: /^Companion/ }).press('Space')
  await button('Create Rowan').press('Enter')
  await application.page.getByRole('dialog').waitFor({ state: 'detached' })

  const index = { path: 'people/MEMORY.md', text: '- [Ana](ana.md): family' }
  const file = { path: 'people/ana.md', text: 'Has two cats.', description: 'Read before a visit' }
  const insert = (input: object) => `!call memory_insert ${JSON.stringify(input)}`
  // Each line is one step of the companion's turn. `$results` gathers the results of both calls,
  // which gives the two "Saved" sentences awaited below.
  const script = [insert(index), '!say Now her file.', insert(file), '!say Kept: $results'].join('\n')
  await application.openMainChat()
  await application.page.getByRole('textbox', { name: /message/i }).fill(script)
  await application.page.keyboard.press('Enter')
  await application.page.getByText('Kept: Saved people/MEMORY.md. Saved people/ana.md.').waitFor()
  const { system, paths } = await application.page.evaluate(async () => {
    const { agentId } = await bridge.getSettings()
    const { files } = await bridge.listMemory(agentId!)
    return { system: (await bridge.getAgent(agentId!)).system, paths: files.map(({ path }) => path) }
  })
  // The prompt is composed without arguments, so an exact match means none of the answers typed
  // above went into it.
  expect(system).toBe(composeCompanionPrompt())
  // Other files and another order are allowed; only these five must be there.
  expect(paths).toEqual(
    expect.arrayContaining(['persona.md', 'human.md', 'relationship.md', 'people/MEMORY.md', 'people/ana.md']),
  )
  expect(application.log()).not.toContain('ERROR')
})
