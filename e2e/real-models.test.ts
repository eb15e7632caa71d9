/*
 * Carries one chat from a played OpenAI provider to a played Anthropic one, with a restart between
 * them. Each provider picks its answer by searching the text of the request, so the replies on the
 * page also show that the right history was sent. The first half leaves a thought, a tool call and
 * its result in the chat, and the second half checks how these reach the other provider.
 */
import { expect, test } from 'vitest'
import { KEY, listOf, playProvider } from '../platform/letta-runtime/models/fixture/played-provider.ts'
import { messagesStream, refusal, responsesStream } from '../platform/letta-runtime/models/fixture/wire-formats.ts'
import { Application } from './fixture/application.ts'

test('a companion thinks and uses a tool with one provider, and goes on with another after a restart', async () => {
  const openAi = await playProvider({
    '/v1/models': listOf('gpt-4-0613', 'whisper-1', 'gpt-6.2-sol'),
    '/v1/responses'({ text }) {
      // The shell has to work out 6 * 7, so "42 seedlings" can't come from the command's own text.
      const call = { id: 'call_Zx81kQ', name: 'Bash', input: { command: 'echo "$((6 * 7)) seedlings"' } }
      // The first request has no tool output and gets the call. The second has it, and must also
      // bring back the signature SEALED or it is refused with 400.
      if (!text.includes('function_call_output')) {
        return responsesStream({ thinking: 'I had better count them.', signature: 'SEALED', call })
      }
      if (!text.includes('SEALED')) return refusal(400, 'A call came without its thought.')
      return responsesStream({ signature: 'SILENT', text: `You have ${/\d+ seedlings/.exec(text)}.` })
    },
  })
  const anthropic = await playProvider({
    '/v1/models': listOf('claude-sonnet-5-5'),
    '/v1/messages': ({ text }) =>
      text.includes('Tell me all')
        ? messagesStream({ text: 'First of all', end: 'max_tokens' })
        : messagesStream({ thinking: 'It was counted.', signature: 'OWN', text: 'Still forty-two.' }),
  })
  const application = await Application.start()
  // Used before and after the restart, so it reads application.page anew. It waits for the form to
  // go before Escape closes the settings.
  const connect = async (name: RegExp, address: string) => {
    const { page } = application
    await page.getByRole('button', { name: 'Settings', exact: true }).click()
    await page.getByRole('tab', { name: 'Model providers' }).click()
    await page.getByRole('button', { name }).click()
    await page.getByLabel('API key').fill(KEY)
    await page.getByLabel('Server address').fill(address)
    await page.keyboard.press('Enter')
    await page.getByLabel('Server address').waitFor({ state: 'detached' })
    await page.keyboard.press('Escape')
  }
  const say = async (text: string) => {
    await application.page.getByRole('textbox', { name: 'Message Rowan' }).fill(text)
    await application.page.keyboard.press('Enter')
  }

  await connect(/^OpenAI/, openAi.url)
  await expect.poll(() => application.page.evaluate(() => bridge.listModels(true)), { timeout: 15_000 }).not.toEqual([])
  await application.page.evaluate(async () => {
    // With this mode the Bash call runs without a press on Allow, which this test never makes.
    await bridge.updateSettings({ permissionMode: 'unrestricted' })
    await bridge.createAgent({ name: 'Rowan' })
  })
  await application.page.reload()
  await application.openMainChat()
  await say('How many seedlings do I have?')
  await application.page.getByText('You have 42 seedlings.').waitFor()
  // Two requests, one answered by the call and one by the text; neither went to another of the
  // listed models.
  expect(openAi.chats().map(({ body }) => body.model)).toEqual(['gpt-6.2-sol', 'gpt-6.2-sol'])

  expect(await application.quit()).toBe(0)
  await application.start()
  const { page } = application
  await application.openMainChat()
  await page.getByText('You have 42 seedlings.').waitFor()
  await connect(/^Claude API/, anthropic.url)
  await page.getByRole('combobox', { name: /^Model/ }).click()
  await page.getByRole('option', { name: /^Claude Sonnet 5\.5/ }).click()
  await say('And now?')
  await page.getByText('Still forty-two.').waitFor()
  const [{ text } = { text: '' }] = anthropic.chats()
  // The order matters: question, tool call, result, then the new question.
  expect(text).toMatch(/<sent-at>\w+day 20\d\d-.*How many seedlings.*"tool_use".*42 seedlings.*And now\?/)
  // The signatures came from the first provider and must not be passed on to the second.
  expect(text).not.toMatch(/SEALED|SILENT/)

  await say('Tell me all')
  await page.getByText('The answer was cut off').waitFor()
  await page.getByText('First of all').waitFor()
  await page.getByRole('complementary').getByText('Claude Sonnet 5.5').waitFor()
  await page.reload()
  await application.openMainChat()
  await page.getByText('This answer is incomplete.').waitFor()
  await page
    .getByRole('combobox', { name: /^Model/ })
    .getByText('Claude Sonnet 5.5')
    .waitFor()
  expect(application.log()).not.toContain(KEY)
})
