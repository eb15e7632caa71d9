// A companion's memory on the real runtime, on any of the three backends, with its folder at hand.
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { startCloud } from '../../platform/cloud/index.ts'
import { TestServer } from '../../platform/letta-runtime/server.fixture.ts'
import { liveFixture } from '../live/live.fixture.ts'
import { createMemory } from './create-memory.ts'
import { clonedMemoryDir, localMemoryDir } from './memory-folder.ts'

export const BACKENDS = ['local', 'cloud', 'remote'] as const
type Backend = (typeof BACKENDS)[number]

/**
 * The front matter has both name and description. note('tea', 'Green') describes itself as "About
 * tea" and has Green as its body.
 */
export const note = (name: string, body = '') => `---\nname: ${name}\ndescription: About ${name}\n---\n${body}\n`

/**
 * The settings that lead to the backend. Just the remote one has a home as well, since its runtime
 * keeps the folder on its own side.
 */
async function farSide(backend: Backend): Promise<{ stored: object; home?: string }> {
  if (backend === 'local') return { stored: { backend } }
  if (backend === 'remote') {
    const { url, token, home } = await TestServer.start()
    return { stored: { backend, serverUrl: url, serverToken: `raw:${token}` }, home }
  }
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  return { stored: { backend, apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` } }
}

export async function memoryOn(backend: Backend) {
  // Keeps console.log quiet until the test has finished.
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  onTestFinished(() => log.mockRestore())
  const { stored, home } = await farSide(backend)
  const fixture = await liveFixture({ stored })
  const agentId = await fixture.newCompanion()
  const room = createMemory(fixture)
  // The first text of tea.md, which the tests find as "before" when they write another over it.
  await room.memory.writeMemoryFile(agentId, 'tea.md', note('tea', 'Green'))
  const runtimeHome = home ?? fixture.program.effectiveRuntimeHome()
  // For the cloud the folder is a clone; local and remote memories lie directly in their runtime's
  // home.
  const folder = (backend === 'cloud' ? clonedMemoryDir : localMemoryDir)(agentId, runtimeHome)!
  return {
    ...room,
    agentId,
    folder,
    control: fixture.live.control,
    /** Past the runtime, as the companion's own commands do it. */
    put: (path: string, text: string) => writeFileSync(join(folder, path), text),
    // Throws when git fails. Trimmed, so that the output of rev-parse equals a bare commit hash.
    git: (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' }).trim(),
    // Takes one rule per line.
    setFaults: (rules: string) => fixture.live.control.request('set_faults', { rules }),
  }
}
