/*
 * Connects the application to a separate server through a line that the test can cut and mend. A
 * permission is asked for before the break and given after it, and a message written in between
 * has to wait. The last steps tell files on the server from files on this computer.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { TestServer } from '../platform/letta-runtime/server.fixture.ts'
import { lineTo } from '../platform/line.fixture.ts'
import { Application } from './fixture/application.ts'

test('a companion on a server of one’s own asks again after a break, and works in the folders there', async () => {
  const server = await TestServer.start()
  writeFileSync(join(server.home, 'on-the-server.md'), '# Far away')
  const owner = await server.connect()
  await owner.request('agent_create', { body: { name: 'Ada', model: 'built-in/companion' } })
  const line = await lineTo(Number(new URL(server.url).port))
  const application = await Application.start()
  const { page } = application
  // The address is that of the line, not of the server, so cutting the line breaks the connection
  // while the server and its reply live on.
  await page.evaluate(
    ([serverUrl, serverToken]) => bridge.updateSettings({ backend: 'remote', serverUrl, serverToken }),
    [`ws://127.0.0.1:${line.port}`, server.token] as const,
  )
  await application.openMainChat()
  const write = async (...lines: string[]) => {
    await page.getByRole('textbox', { name: 'Message Ada' }).fill(lines.join('\n'))
    await page.keyboard.press('Enter')
  }

  await write('!ask Write {"file_path":"a.txt","content":"x"} => Done', '!say Written now.')
  const asked = page.getByRole('region', { name: 'Allow Write?' })
  await asked.waitFor()
  line.cut()
  // The break has to be noticed before the next message is written, or that message might still go
  // out over the old connection.
  await page.getByText('Not connected', { exact: true }).waitFor()
  await write('!say And later.')
  line.mend()
  await asked.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('Written now.', { exact: true }).waitFor()
  // The reply was only interrupted on the way, so the chat must not report it as lost.
  expect(await page.getByText('The connection was lost').count()).toBe(0)
  // What was written during the break isn't sent by itself after the mend; the person sends it.
  await page.getByRole('button', { name: 'Send now' }).click()
  await page.getByText('And later.', { exact: true }).waitFor()
  // This computer has a file of that name too, and it is another one.
  await write('!say [The hosts](/etc/hosts)')
  await page.getByRole('link', { name: 'The hosts' }).click()
  await page.getByRole('alert').getByText("isn't on this computer").waitFor()

  await page.getByRole('button', { name: 'More', exact: true }).click()
  await page.getByRole('button', { name: 'Files', exact: true }).click()
  await page.getByRole('button', { name: 'on-the-server.md' }).click()
  await page.getByRole('heading', { name: 'Far away' }).waitFor()
})
