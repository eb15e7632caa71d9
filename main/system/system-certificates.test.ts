import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, test } from 'vitest'
import { loopbackCertificate, serveOnLoopback } from '../../platform/loopback.fixture.ts'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'

const SCRIPT = `
import { execFileSync } from 'node:child_process'
import { haveProgramsTrustSystemCertificates, trustSystemCertificates } from '${new URL('system-certificates.ts', import.meta.url)}'
const [url] = process.argv.slice(1)
const answer = async () => (await fetch(url)).text()
const before = await answer().catch(({ cause }) => cause.code)
trustSystemCertificates()
haveProgramsTrustSystemCertificates()
const program = execFileSync(process.execPath, ['-e', \`fetch("\${url}").then(r => r.text()).then(console.log)\`])
console.log(before, await answer(), String(program).trim())
`

// Elsewhere the system's certificates can't be played.
test.runIf(process.platform === 'linux')(
  'what the computer trusts, the application and its programs trust',
  async () => {
    const certificate = await loopbackCertificate()
    const file = join(temporaryFolder({ 'scanner.pem': certificate.cert }), 'scanner.pem')
    const { url } = await serveOnLoopback((_, response) => response.end('read'), certificate)
    const { NODE_EXTRA_CA_CERTS: _, ...env } = process.env
    const run = promisify(execFile)(process.execPath, ['--input-type=module', '-e', SCRIPT, url], {
      env: { ...env, SSL_CERT_FILE: file },
    })
    expect((await run).stdout.trim()).toBe('DEPTH_ZERO_SELF_SIGNED_CERT read read')
  },
)
