// `node platform/cloud/main.ts FOLDER [PORT] [--new-api-key]`: the service on its own; the sign-in takes the next port.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { buildRuntime } from '../letta-runtime/build.ts'
import { startCloud } from './index.ts'

const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { 'new-api-key': { type: 'boolean', default: false } },
})
const [folder, portText = '0'] = positionals
const port = Number(portText)
// The sign-in takes the port above this one, so 65534 is the highest that leaves room for it below
// the limit of 65535.
if (!folder || !Number.isInteger(port) || port < 0 || port > 65_534) {
  console.error('Usage: node platform/cloud/main.ts FOLDER [PORT] [--new-api-key]')
  process.exit(2)
}

const sandboxCommand = [process.execPath, join(await buildRuntime(), 'letta.js')]
/**
 * 8000 gives 8001 for the sign-in. 0 stays 0 for both, since 0 + 1 would ask for port 1.
 */
const cloud = await startCloud({ folder, port, signInPort: port && port + 1, sandboxCommand })
console.log(`API: ${cloud.apiUrl}`)
console.log(`Sign-in: ${cloud.signInUrl}`)
if (values['new-api-key']) console.log(`API key: ${cloud.createApiKey()}`)

// Each handler serves once, so a second signal of the same kind ends the process at once if
// closing hangs.
for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => void cloud.close())
