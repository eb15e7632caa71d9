/*
 * Takes one companion through its settings dialog, from creation over the bridge to deletion, and
 * checks where the changes arrive. A scripted model server answers the application, so
 * `models.asked` shows which model and which prompt were really sent. The dialog is filled, saved
 * and closed first, then a single chat message makes the changes observable. The deletion comes
 * last because the other checks need the companion.
 */
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { startModelServer } from '../platform/model-server.fixture.ts'
import { Application } from './fixture/application.ts'

/**
 * A personal line, a rule of 134 dashes and a technical section. The test rewrites the first and
 * has the last replaced, so the two need wording that can be told apart in a request.
 */
const OLDER_PROMPT = `You are patient.\n${'-'.repeat(134)}\n## Context Architecture\nAn older text.\n`

test("a companion's settings change how it looks, what it thinks with, what it knows and what it can use", async () => {
  // A request that doesn't end in a tool result gets a Bash call, and the follow-up quotes the
  // tool's output. The command prints the variable and then its length, so the reply tells both
  // what the model was shown and what the shell had.
  const models = await startModelServer(({ messages }) =>
    messages.at(-1)!.role === 'tool'
      ? `The gate says ${JSON.stringify(messages.at(-1)!.content)}.`
      : { tool: 'Bash', input: { command: `echo "<$GARDEN_KEY> \${#GARDEN_KEY}"` } },
  )
  const application = await Application.start()
  const { page } = application
  await page.evaluate(
    async ({ baseUrl, systemPrompt }) => {
      await bridge.updateSettings({ permissionMode: 'unrestricted' })
      await bridge.connectProvider({ providerId: 'openai-compatible', fields: { baseUrl } })
      await bridge.createAgent({ name: 'Rowan', systemPrompt, model: 'openai-compatible/small' })
    },
    { baseUrl: models.url, systemPrompt: OLDER_PROMPT },
  )
  await eventually(async () => {
    expect((await page.evaluate(() => bridge.listModels(true))).map(({ label }) => label)).toContain('large')
  })
  await page.reload()

  const settings = page.getByRole('dialog', { name: 'Agent settings' })
  const open = async () => {
    await page.getByRole('button', { name: /Rowan/, expanded: false }).press('Enter')
    await page.getByRole('button', { name: 'Agent settings...' }).press('Enter')
    await settings.getByLabel('Name', { exact: true }).waitFor()
  }
  await open()
  await settings.getByRole('combobox', { name: /^Default model/ }).press('Enter')
  // The list opens and takes the keyboard a moment later.
  await page.getByRole('option', { name: /large/ }).waitFor()
  await page.locator('input[role=combobox]:focus').waitFor()
  await page.keyboard.type('large')
  // Once `small` is gone the filter has taken effect; an earlier Enter could pick the wrong
  // option.
  await page.getByRole('option', { name: /small/ }).waitFor({ state: 'detached' })
  await page.keyboard.press('Enter')
  await expect.poll(() => settings.getByRole('combobox', { name: /^Default model/ }).textContent()).toContain('large')
  // The field counts in thousands: 50 here is read back as 50_000 below.
  await settings.getByLabel(/^Custom context window/).fill('50')
  await settings.getByLabel(/personal part/).fill('You are patient and kind.')
  await settings.getByRole('button', { name: 'Save', exact: true }).press('Enter')
  await settings.getByText('Saved', { exact: true }).waitFor()

  await settings.getByText('I reviewed both prompts').click()
  await settings.getByRole('button', { name: /^Confirm and update/ }).press('Enter')
  await settings.getByText('Companion technical instructions updated.').waitFor()

  const photo = { name: 'photo.png', mimeType: 'image/png', buffer: await page.screenshot() }
  await settings.getByLabel('Picture file').setInputFiles(photo)
  await settings.getByRole('button', { name: 'Remove picture' }).waitFor()
  // Notifications have it too, and can't show every kind.
  expect(readdirSync(join(application.userData, 'looks'))).toContainEqual(expect.stringMatching(/avatar.*\.png$/))
  await settings.getByRole('button', { name: 'Colour #10b981' }).press('Enter')
  // The name is normalised: `garden key` is listed, and reaches the shell, as `GARDEN_KEY`.
  await settings.getByLabel('Secret name').fill('garden key')
  // The value has 11 characters, the number awaited in the chat, where the value itself has to
  // appear as `[secret GARDEN_KEY]`.
  await settings.getByLabel('Secret value').fill('open sesame')
  await settings.getByLabel('Secret value').press('Enter')
  await settings.getByText('GARDEN_KEY').waitFor()
  await page.keyboard.press('Escape')
  await settings.waitFor({ state: 'detached' })

  expect(await page.evaluate(() => document.documentElement.style.getPropertyValue('--companion'))).toBe('#10b981')
  await page.getByRole('img', { name: 'Picture of Rowan' }).first().waitFor()
  const { contextWindow } = await page.evaluate(async () => bridge.getAgent((await bridge.getSettings()).agentId!))
  expect(contextWindow).toBe(50_000)
  await application.openMainChat()
  await page.getByPlaceholder(/^Message Rowan/).fill('Open the gate')
  await page.keyboard.press('Enter')
  // The command has it, and nobody reads it.
  await page.getByText('<[secret GARDEN_KEY]> 11').waitFor()
  const [request] = models.asked
  expect(request!.model).toBe('large')
  // The first message carries the prompt: the new personal line has to be in it, and the older
  // technical section gone.
  expect(JSON.stringify(request!.messages[0])).toContain('You are patient and kind.')
  expect(JSON.stringify(request!.messages[0])).not.toContain('An older text.')

  await open()
  await settings.getByRole('button', { name: 'Delete...' }).press('Enter')
  // Cancelling has to hand the focus back to the Delete button, because the next Enter goes to
  // whatever has it. That Enter asks again, and the typed name with one more Enter confirms.
  await settings.getByRole('button', { name: 'Cancel', exact: true }).press('Enter')
  // The keyboard is at the button that came back.
  await page.keyboard.press('Enter')
  await page.keyboard.type('Rowan')
  await page.keyboard.press('Enter')
  await settings.waitFor({ state: 'detached' })
  await page.getByText('Meet your first companion').waitFor()
  expect(application.log()).not.toContain('ERROR')
})
