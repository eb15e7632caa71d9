import { expect, test } from 'vitest'
import { Application, eventually } from './application.ts'

test('companions are made by keyboard, change places, and are there again after a restart', async () => {
  const application = await Application.start()
  const { page } = application
  /** The button that shows the companion and leads to the others, closed. */
  const switcher = (name: string) =>
    application.page.getByRole('button', { name: new RegExp(`^${name}`), expanded: false })
  const make = async (name: string) => {
    await page.getByRole('button', { name: 'New companion' }).press('Enter')
    await page.keyboard.type(name)
    await page.keyboard.press('Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    await switcher(name).waitFor()
  }
  await page.getByText('Meet your first companion').waitFor()
  await make('Ada')
  await make('Rowan')
  await page.getByRole('heading', { name: 'Main chat' }).waitFor()

  await switcher('Rowan').press('Enter')
  await page.getByRole('button', { name: 'Star Ada' }).press('Enter')
  await page.getByRole('button', { name: 'Unstar Ada' }).waitFor()
  await page.getByLabel('Companions').getByRole('button', { name: /^Ada/ }).press('Enter')
  await switcher('Ada').waitFor()
  await eventually(async () => {
    const settings = await page.evaluate(() => bridge.getSettings())
    expect(settings.favouriteAgents).toEqual([settings.agentId])
  })

  expect(await application.quit()).toBe(0)
  await application.start()
  await switcher('Ada').waitFor()
  expect(application.log()).not.toContain('ERROR')
})
