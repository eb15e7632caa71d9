/*
 * Plays three journeys of a person with a new companion: importing old chats from an export, going
 * on with an import that the cloud refused part-way, and adding and removing skills. Each starts
 * from `withAda`, which makes the companion and returns helpers bound to that one page. Cloud and
 * GitHub are started by the tests themselves, and the application learns their addresses through
 * its environment, so these must be running before `withAda` is called. Each journey also goes to
 * the main chat, where the companion has to use what was brought in.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { chatGptConversation, claudeConversation, said, zipOf } from '../main/memory/history-import/fixture/exports.ts'
import { playGitHub, skillText } from '../main/memory/skills/github.fixture.ts'
import { startCloud } from '../platform/cloud/index.ts'
import { Application } from './fixture/application.ts'
import { findingsHere } from './fixture/axe.ts'

/** A person with a new companion, Ada, whose main chat is open. */
async function withAda(env: NodeJS.ProcessEnv = {}) {
  // `env` is spread last, so a test can add to the script setting or override it.
  const application = await Application.start({ env: { BUILT_IN_SCRIPTS: '1', ...env } })
  const { page } = application
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  await press('New companion')
  await press(/^Blank agent/)
  // Typed without picking a field, so this needs the name field to have the focus as soon as the
  // form opens.
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await application.openMainChat()

  async function write(...lines: string[]) {
    // `fill` sets the text with its line breaks in one go; the Enter after it sends all lines as a
    // single message.
    await page.getByRole('textbox', { name: 'Message Ada' }).fill(lines.join('\n'))
    await page.keyboard.press('Enter')
  }
  async function openImport() {
    await press('Memory')
    await page.getByRole('tab', { name: 'Files' }).click()
    await press('Import past conversations…')
  }
  async function choose(name: string, content: string | Buffer) {
    const file = join(application.folder, name)
    writeFileSync(file, content)
    // The answer is handed over before the button is pressed, so that it is ready when the
    // application asks for a file.
    await application.controls.send({ command: 'answer', paths: [file] })
    await press('Choose export file')
  }
  return { application, page, press, write, openImport, choose }
}

test('a person brings their past conversations, and the companion finds them', async () => {
  const { application, page, press, write, openImport, choose } = await withAda()
  // The queen's name comes after 360 characters of filler, so an excerpt cut from the start of the
  // message would miss it.
  const bees = chatGptConversation('bees', 'Keeping bees', [
    said('system', 'Be kind'),
    `${'Well. '.repeat(60)}\n\nMy queen is called Beatrix.`,
  ])
  // A second branch from node `n0`. Neither it nor the system line is counted below: the 2
  // messages are the one about Beatrix and "Never mind."
  bees.mapping.other = { parent: 'n0', message: said('assistant', 'An earlier try.') }
  const archived = chatGptConversation('old', 'Old quarrel', ['Never mind.'], { is_archived: true })

  await openImport()
  // The wrong zip comes first: its refusal must leave the form usable, since the next `choose`
  // presses the same button again.
  await choose('photos.zip', await zipOf({ 'sea.png': '' }))
  await page.getByRole('alert').getByText('That zip has no conversations.json.').waitFor()
  await choose('export.zip', await zipOf({ 'conversations.json': JSON.stringify([bees, archived]) }))
  await page.getByText('2 conversations, 2 messages, from 2024-05-03 to 2024-05-03.').waitFor()
  await page.keyboard.press('Tab')
  // Tab has to land on the name field. If the focus were elsewhere, the combined locator would
  // match nothing and `fill` would time out.
  await page.getByLabel('Your name in these chats').and(page.locator(':focus')).fill('Robin')
  // The box starts ticked, so this click leaves the archived chat out: of 2 conversations 1
  // remains, which is the number on the import button.
  await page.getByRole('checkbox', { name: 'Include archived chats (1)' }).click()
  expect(await findingsHere(application)).toEqual([])
  await press('Import 1 conversation')
  await page.getByText("Done: 1 conversation is in Ada's memory under history/.").waitFor()
  await page.keyboard.press('Escape')
  // Closing the dialog must give the focus back to the button that opened it.
  await page.getByRole('button', { name: 'Import past conversations…' }).and(page.locator(':focus')).waitFor()

  const files = page.getByRole('navigation', { name: 'Memory files' })
  await files.getByText(/03-keeping-bees-bees/).click()
  await page.getByText('My queen is called Beatrix.').waitFor()
  // `count` does not wait, so it stands after the bees file has been opened, when the list is
  // known to be filled.
  expect(await files.getByText(/old-quarrel/).count()).toBe(0)

  await application.openMainChat()
  await write('What is my queen called?')
  await page.getByText(/In my memory I found.*Beatrix/).waitFor()
  expect(await application.quit()).toBe(0)
})

test('on Ruror Oviva an upload that stopped goes on, and the companion finds what it brought', async () => {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const { application, page, press, write, openImport, choose } = await withAda({
    LETTA_BASE_URL: cloud.apiUrl,
    LETTA_API_KEY: cloud.createApiKey(),
  })
  const conversations = [
    claudeConversation('boat', 'Boat', ['My boat is called Marigold.']),
    claudeConversation('tea', 'Tea', ['Green, please.']),
  ]
  await openImport()
  await choose('conversations.json', JSON.stringify(conversations))
  await page.getByText(/^Ada lives on Ruror Oviva/).waitFor()
  // The pattern matches the path of the tea file alone. The boat is not refused, which is how the
  // import comes to stop part-way.
  cloud.fail('POST /v1/repositories/*-tea-tea.md', { status: 403, detail: 'Not today.' })
  await press('Import 2 conversations')
  await page
    .getByRole('alert')
    .getByText(/^The import stopped part-way: Letta kept refusing .*403 Not today/)
    .waitFor()
  // The file is not chosen again: the form still holds both conversations, and the closing message
  // counts both although the first attempt was broken off.
  await press('Import 2 conversations')
  await page.getByText("Done: 2 conversations are in Ada's history folder on Ruror Oviva.").waitFor()
  await page.keyboard.press('Escape')

  await application.openMainChat()
  // The first line calls the tool and the second says its result, so the text matched below comes
  // from the memory search and not from the question.
  await write('!call Memory {"query":"Marigold"}', '!say Found $result')
  await page.getByText(/^Found attached.*My boat is called Marigold\.$/).waitFor()
})

test('a person adds skills, the companion reads one, and they are removed again', async () => {
  // The tea skill names a command that should exist on no computer, so its details can be expected
  // to say "not installed". Bread is there to be filtered out by the search.
  const github = await playGitHub({
    'letta-ai/skills': {
      'kitchen/tea/SKILL.md': skillText('tea', 'Warm the pot first. Use `no-such-kettle`.\n\n## Setup\n- Buy a kettle'),
      'kitchen/bread/SKILL.md': skillText('bread'),
    },
    'robin/knots': { 'SKILL.md': skillText('knots') },
  })
  const { application, page, press, write } = await withAda({
    TALLOWMERE_GITHUB_API_URL: github.apiUrl,
    TALLOWMERE_GITHUB_RAW_URL: github.rawUrl,
  })
  const told = (text: string) => page.getByRole('status').getByText(text).waitFor()
  const added = page.getByRole('region', { name: 'Added skills' })
  const removeButton = (name: string) => added.getByRole('listitem').filter({ hasText: name }).getByText('Remove')

  await press('Skills')
  await page.getByText('None yet. Add one below.').waitFor()
  await page.getByLabel('Search skills').fill('tea')
  // Playwright refuses to click when a locator matches two buttons, so this passes only if the
  // search has left tea alone in the collection.
  await page.getByRole('region', { name: "Letta's collection" }).getByRole('button', { name: 'Add' }).click()
  await told('Added "tea" for Ada.')
  await added.getByRole('button', { name: 'tea details' }).click()
  await added.getByText('no-such-kettle · not installed').waitFor()

  // Tea was added for Ada, knots goes to all agents. The latter is the one whose folder under
  // `userData` is checked after the removal.
  await page.getByRole('radio', { name: 'For all agents on this computer' }).click()
  await page.getByLabel('From a GitHub link').fill('https://github.com/robin/knots')
  await page.keyboard.press('Enter')
  await told('Added "knots" for all agents on this computer.')
  expect(await findingsHere(application)).toEqual([])

  await application.openMainChat()
  await write('!call Skill {"skill":"tea"}', '!say $result')
  await page.getByText(/^Warm the pot first\./).waitFor()

  // Left unsent: the request that "Ask" puts into the chat at the end must neither take this draft
  // along nor wipe it.
  await page.getByRole('textbox', { name: 'Message Ada' }).fill('Half a thought')
  await press('Skills')
  for (const name of ['tea', 'knots']) {
    await removeButton(name).click()
    await told(`Removed "${name}".`)
  }
  await page.getByText('None yet. Add one below.').waitFor()
  // That the list is empty is not enough; the skill's folder has to be gone from the disk too.
  expect(existsSync(join(application.userData, 'skills', 'knots'))).toBe(false)

  await page.getByLabel('Ask Ada to make one').fill('Juggling')
  await press('Ask')
  await page.getByText('What it should help with: Juggling').first().waitFor()
  expect(await page.getByRole('textbox', { name: 'Message Ada' }).inputValue()).toBe('Half a thought')
})
