import { beforeEach, expect, test, vi } from 'vitest'
import { MemoryFiles } from '../memory/memory-files.ts'
import { backendFixture } from './backend-fixture.ts'
import { type RepairServices, type RepairSteps, restoreCompanionPrompt } from './prompt-repair.ts'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  return () => void vi.restoreAllMocks()
})

const COPY = '---\nname: backup\ndescription: The instructions before\n---\nOld\n'

/** `before` is done in the middle of the repair, before the instructions are replaced. */
async function repairFixture(
  before: (fixture: Awaited<ReturnType<typeof backendFixture>>, id: string) => unknown = () => {},
) {
  const fixture = await backendFixture()
  const { live } = fixture
  const client = await live.connection.ensureClient()
  const id = await client.createAgent({ name: 'Wren', model: 'built-in/companion', systemPrompt: 'Old' })
  const memory = new MemoryFiles(live.control)
  const services: RepairServices = {
    assertRecoveryAdmission: vi.fn(),
    memory,
    async repair(agentId, _expected, replacement, _confirmed, steps: RepairSteps) {
      expect(await steps.readSystem(agentId)).toBe('Old')
      await steps.writeMemoryFile(agentId, 'backup.md', COPY)
      await before(fixture, id)
      await steps.updateSystem(agentId, replacement)
      return { backupPath: 'backup.md', mode: 'companion-custom' }
    },
  }
  const repair = () => restoreCompanionPrompt(live, services, id, 'Old', 'New', true)
  const system = async () => (await (await live.connection.ensureClient()).agents.retrieve(id)).system
  return { ...fixture, id, services, memory, repair, system }
}

test('instructions are replaced once their copy is kept', async () => {
  const { live, id, memory, repair, system } = await repairFixture()
  expect(await repair()).toEqual({ backupPath: 'backup.md', mode: 'companion-custom' })
  expect([await memory.readMemoryFile(id, 'backup.md'), await system()]).toEqual([COPY, 'New'])
  expect(live.contextRevision(id)).toBeGreaterThan(0)
})

test('whatever comes in between ends the repair, and the instructions stay', async () => {
  const interruptions: [Parameters<typeof repairFixture>[0], string][] = [
    [({ live }) => live.preparingTurns.set('new:1', new AbortController()), 'Pause this agent'],
    [({ live }) => live.connection.reconnect(), 'The connection changed. Refresh'],
    [
      async ({ live }, id) => (await live.connection.ensureClient()).agents.update(id, { system: "The person's own" }),
      'The system instructions changed. Refresh before repairing.',
    ],
  ]
  for (const [interruption, reason] of interruptions) {
    const { repair, system } = await repairFixture(interruption)
    await expect(repair()).rejects.toThrow(reason)
    expect(await system()).not.toBe('New')
  }
})

test('a companion that is fenced, or that answers somebody else just now, is left alone', async () => {
  const { live, id, services, memory, repair } = await repairFixture()
  const session = (await live.connection.ensureClient()).resumeSession(id, { permissionMode: 'standard' })
  await session.send('!silent', { otid: 'sent' })
  await expect(repair()).rejects.toThrow('Pause this agent before repairing its instructions.')
  await session.abort()
  services.assertRecoveryAdmission = () => {
    throw new Error('This companion is fenced for recovery.')
  }
  await expect(repair()).rejects.toThrow('This companion is fenced for recovery.')
  expect((await memory.listMemory(id)).files.map(({ path }) => path)).toEqual(['MEMORY.md'])
})
