/*
 * Runs real git commands through `accountGit` against a server on this computer, and checks which
 * certificates git accepts and that a refused sign-in starts no other program. The tests steer
 * this through stubbed environment variables and judge it by whether the call fails.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { loopbackCertificate, serveOnLoopback } from '../../../loopback.fixture.ts'
import { temporaryFolder } from '../../../temporary-folder.fixture.ts'
import { accountGit } from './account-git.ts'

test('git trusts what the application trusts, also where a virus scanner reads along', async () => {
  const certificate = await loopbackCertificate()
  const list = `${'a'.repeat(40)}\trefs/heads/main\n`
  const { url } = await serveOnLoopback((_, response) => response.end(list), certificate)
  const folder = temporaryFolder({ 'trusted.pem': certificate.cert })
  vi.stubEnv('GIT_SSL_CAINFO', undefined)
  const ask = () => accountGit({ baseUrl: url, token: () => 't' }, url, folder, ['ls-remote', url, 'main'])
  // Without this failure first, the success below would not show that the added certificate made
  // the difference.
  await expect(ask()).rejects.toThrow(/certificate/)
  vi.stubEnv('TALLOWMERE_CERTIFICATES', `${folder}/trusted.pem`)
  await ask()
})

test('a refused sign-in opens no window that asks for a password', async () => {
  const folder = temporaryFolder()
  const asked = join(folder, 'asked')
  const program = join(folder, 'ask')
  writeFileSync(program, `#!/bin/sh\necho "$*" >> '${asked}'\n`, { mode: 0o755 })
  const { url } = await serveOnLoopback((_, response) =>
    response.writeHead(401, { 'www-authenticate': 'Basic realm="git"' }).end(),
  )
  // Covers both ways in which git asks for a password: the askpass program and a credential
  // helper, set through git's numbered configuration variables. Either would leave the file
  // `asked` behind.
  const own = { GIT_ASKPASS: program, GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'credential.helper' }
  for (const [name, value] of Object.entries({ ...own, GIT_CONFIG_VALUE_0: program })) vi.stubEnv(name, value)
  const access = { baseUrl: url, token: () => 't' }
  await expect(accountGit(access, url, folder, ['ls-remote', url])).rejects.toThrow()
  expect(existsSync(asked)).toBe(false)
})
