/*
 * Runs main.ts as a child process twice over one folder and talks to it over HTTP. The processes
 * share nothing but that folder, so a key that the second one accepts must have been read from
 * disk.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixture.ts'

test('the service runs by itself, and a new start knows its keys again', async () => {
  const folder = temporaryFolder()
  const start = async (...args: string[]) => {
    const child = spawn(process.execPath, [join(import.meta.dirname, 'main.ts'), folder, '0', ...args])
    onTestFinished(() => void child.kill('SIGKILL'))
    let output = ''
    child.stdout.on('data', piece => {
      output += piece
    })
    // The key is printed after both addresses, so its label is awaited when the flag is given, and
    // the sign-in's otherwise.
    while (!output.includes(args.length > 0 ? 'API key: ' : 'Sign-in: ')) await once(child.stdout, 'data')
    const said = (name: string) => new RegExp(`^${name}: (\\S+)$`, 'm').exec(output)?.[1] ?? ''
    const end = async () => {
      child.kill('SIGTERM')
      // The first value of `exit` is the code, which is null when a signal ended the process; 0
      // therefore shows an orderly end.
      return (await once(child, 'exit'))[0]
    }
    return { said, end }
  }
  const first = await start('--new-api-key')
  const headers = { authorization: `Bearer ${first.said('API key')}` }
  expect((await fetch(`${first.said('API')}/v1/agents`, { headers })).status).toBe(200)
  expect((await fetch(first.said('Sign-in'))).status).toBe(404)
  expect(await first.end()).toBe(0)
  const second = await start()
  expect((await fetch(`${second.said('API')}/v1/agents`, { headers })).status).toBe(200)
  expect(await second.end()).toBe(0)
})
