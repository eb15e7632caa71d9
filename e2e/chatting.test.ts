import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { eventually } from '../platform/eventually.fixture.ts'
import { Application } from './fixture/application.ts'

const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAoAAAAKCAYAAACNMs+9AAAAFUlEQVR42mP8z8BQz0AEYBxVSF+FABJADveWkH6oAAAAAElFTkSuQmCC',
  'base64',
)
const QUESTION = {
  questions: [
    {
      question: 'Which boat?',
      options: ['Early boat', 'Late boat', 'Slow boat', 'Fast boat'].map(label => ({
        label,
        description: 'At the pier.',
      })),
    },
  ],
}

test('a person chats: files, tools, a question, Stop, a queue, and all of it again after a restart', async () => {
  const application = await Application.start({ env: { BUILT_IN_SCRIPTS: '1' } })
  const { page } = application
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).click()
  /** A paragraph of the companion's, whole. */
  const said = (text: string) => application.page.getByText(text, { exact: true })
  const field = page.getByRole('textbox', { name: 'Message Ada' })
  const write = async (...lines: string[]) => {
    await field.fill(lines.join('\n'))
    await page.keyboard.press('Enter')
  }
  const replied = () => page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'detached' })

  await press('New companion')
  await press(/^Blank agent/)
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await application.openMainChat()
  await page.getByText('Talk with Ada.').waitFor()

  // The working folder, a picture and a file.
  const folder = join(application.folder, 'work')
  mkdirSync(folder)
  const files = [join(application.folder, 'sea.png'), join(application.folder, 'list.md')]
  writeFileSync(files[0]!, PICTURE)
  writeFileSync(files[1]!, '# Bread and butter')
  await application.controls.send({ command: 'answer', paths: [folder] })
  await press(/^Working folder/)
  await page.getByRole('menuitem', { name: 'Choose folder...' }).click()
  await page.getByRole('button', { name: `Working folder: ${folder}` }).waitFor()
  const chooser = page.waitForEvent('filechooser')
  await press('Add')
  await page.getByRole('menuitem', { name: /^Attach files/ }).click()
  await (await chooser).setFiles(files)
  await page.getByRole('button', { name: 'Remove list.md' }).waitFor()
  await write('What do you see?', '!stream 80 20', '!say that is all.')
  await page.getByText(/word9 /).waitFor()
  await page.getByRole('button', { name: 'Stop' }).waitFor()
  await replied()
  await page.getByText(/word80 that is all\.$/).waitFor()
  for (const name of ['sea.png', 'list.md']) await page.getByText(name).waitFor()

  // One tool is allowed, another denied.
  await write(
    '!call Bash {"command":"echo kept > kept.txt"}',
    '!call Bash {"command":"echo lost > lost.txt"}',
    '!say Both settled.',
  )
  const asked = page.getByRole('region', { name: 'Allow Bash?' })
  await asked.getByText('1 more waiting').waitFor()
  await asked.getByText('echo kept > kept.txt', { exact: true }).waitFor()
  // What was meant for a sentence is no answer.
  await page.keyboard.type('And then')
  expect(await field.inputValue()).toBe('And then')
  // Words, not letters: once in a hundred times the browser cuts them in two, in a bare text area as well.
  for (let step = 0; step < 2; step++) await page.keyboard.press('Control+z')
  expect(await field.inputValue()).toBe('')
  // More than needed leads to nothing that was sent.
  for (const key of ['z', 'y', 'y']) await page.keyboard.press(`Control+${key}`)
  expect(await field.inputValue()).toBe('And then')
  await field.fill('')
  // With the largest words in the smallest window, the sidebar leaves the room to what asks.
  await page.setViewportSize({ width: 380, height: 260 })
  const sidebar = page.getByRole('complementary')
  await sidebar.waitFor({ state: 'hidden' })
  expect((await asked.boundingBox())!.width).toBeGreaterThan(250)
  await press('Sidebar')
  await sidebar.getByRole('button', { name: 'Settings' }).waitFor()
  await page.keyboard.press('Escape')
  await sidebar.waitFor({ state: 'hidden' })
  await page.setViewportSize({ width: 1200, height: 800 })
  await press('Allow')
  await asked.getByText('echo lost > lost.txt', { exact: true }).waitFor()
  await press('Deny')
  await said('Both settled.').waitFor()
  expect(readFileSync(join(folder, 'kept.txt'), 'utf8')).toBe('kept\n')
  expect(existsSync(join(folder, 'lost.txt'))).toBe(false)

  // What is copied from an answer has the numbers that it shows.
  await write('!say Birthdays:\\n\\n12. May: Tim\\n3. June: Ana')
  await replied()
  await said('May: Tim').evaluate(item => getSelection()!.selectAllChildren(item.parentElement!))
  await page.keyboard.press('Control+c')
  await field.click()
  await page.keyboard.press('Control+v')
  await expect.poll(() => field.inputValue()).toBe('12. May: Tim\n3. June: Ana')
  // Also together with the question.
  await said('June: Ana').evaluate(end => {
    const question = document.createTreeWalker(document.querySelector('[data-transcript]')!, NodeFilter.SHOW_TEXT)
    while (!question.nextNode()!.nodeValue!.startsWith('!say Birthdays')) {}
    getSelection()!.setBaseAndExtent(question.currentNode, 0, end, end.childNodes.length)
  })
  await page.keyboard.press('Control+c')
  await field.fill('')
  await page.keyboard.press('Control+v')
  await expect.poll(() => field.inputValue()).toMatch(/^!say Birthdays.*\s+Birthdays:\s+12\. May: Tim\n3\. June: Ana$/)
  // A line that is chosen whole takes nothing of the next.
  const copied = async () => {
    await page.evaluate(() => {
      const read = ({ clipboardData }: ClipboardEvent) => {
        document.body.dataset.copied = clipboardData!.getData('text/html')
      }
      document.addEventListener('copy', read, { once: true })
    })
    await page.keyboard.press('Control+c')
    return page.evaluate(() => document.body.dataset.copied)
  }
  await said('Birthdays:').click({ clickCount: 3 })
  // In a letter it gets the letter's look, and stays in the middle of a sentence.
  expect(await copied()).toBe('Birthdays:')
  await field.fill('')
  await page.keyboard.press('Control+v')
  await expect.poll(async () => (await field.inputValue()).trim()).toBe('Birthdays:')
  // A word of a table goes into a sentence.
  await write('!say | Pier |\\n|---|\\n| Ferry |')
  await replied()
  await said('Ferry').dblclick({ position: { x: 8, y: 12 } })
  expect(await copied()).toBe('Ferry')
  // A story keeps its scenes apart.
  await write('!say He slept.\\n\\n* * *\\n\\n- Morning came.\\n## End')
  await replied()
  await said('He slept.').evaluate(scene => getSelection()!.selectAllChildren(scene.parentElement!))
  expect(await copied()).toContain('<hr>')
  await field.fill('')
  await page.keyboard.press('Control+v')
  await expect.poll(() => field.inputValue()).toBe('He slept.\n\n* * *\n\n- Morning came.\n\nEnd')
  // What the person typed keeps its lines there.
  await page.getByText('What do you see?').evaluate(own => getSelection()!.selectAllChildren(own))
  expect(await copied()).toContain('What do you see?<br>!stream')

  // Behind the text of a recording, one long line in letters that the window's font lacks, one writes on at once.
  await field.fill('Широкая река течёт мимо старых домов. '.repeat(2000))
  const waited = await field.evaluate(() => {
    const began = performance.now()
    document.execCommand('insertText', false, 'ж')
    return performance.now() - began
  })
  expect(waited).toBeLessThan(800)

  await write(`!call ask_user_question ${JSON.stringify(QUESTION)}`, '!say $result')
  // With little room the question scrolls, and nothing around it.
  await page.setViewportSize({ width: 1200, height: 500 })
  await page.getByRole('button', { name: 'Late boat' }).waitFor()
  const chat = page.locator('main section').first()
  expect(await chat.evaluate(({ scrollHeight, clientHeight }) => scrollHeight - clientHeight)).toBe(0)
  await page.setViewportSize({ width: 1200, height: 800 })
  await press(/^Late boat/)
  await page.getByText(/Answer: Late boat/).waitFor()
  await replied()

  await write('!stream 2000 20')
  await page
    .getByText(/word5 /)
    .last()
    .waitFor()
  await press('Stop')
  await replied()

  // What is written meanwhile is answered in its turn.
  await write('!pause 1500', '!say First things first.')
  await write('!say Then the second.')
  await write('!say And the third.')
  const queue = page.getByRole('region', { name: 'Queued messages' })
  expect(await queue.getByRole('listitem').count()).toBe(2)
  await said('And the third.').waitFor()
  await queue.waitFor({ state: 'detached' })
  await replied()

  /** All that was said. The times come a little later. */
  const whole = () =>
    application.page.locator('main').evaluate(main => {
      const copy = main.cloneNode(true) as HTMLElement
      for (const other of copy.querySelectorAll('time, [data-tour=composer]')) other.remove()
      return copy.textContent
    })
  const before = await whole()
  await field.fill('Half a thought')
  expect(await application.quit()).toBe(0)
  await application.start()
  await application.openMainChat()
  await said('And the third.').waitFor()
  await eventually(async () => expect(await whole()).toBe(before))
  await application.page.keyboard.type(', and the rest')
  const draft = await application.page.getByRole('textbox', { name: 'Message Ada' }).inputValue()
  expect(draft).toBe('Half a thought, and the rest')
  expect(application.log()).not.toContain('ERROR')
})
