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
  await expect(ask()).rejects.toThrow(/certificate/)
  vi.stubEnv('TALLOWMERE_CERTIFICATES', `${folder}/trusted.pem`)
  await ask()
})
