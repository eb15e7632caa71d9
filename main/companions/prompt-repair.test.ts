/*
 * Puts restoreCompanionPrompt through a whole repair on a fixture backend, then through the cases
 * where it must stop. The tests build their own companion that holds OLD and ask for NEW, then
 * compare the stored instructions, the files in the memory and the words of the refusal. Those
 * words tell how far a repair got: the sentence about a remaining backup appears once a write was
 * attempted, and is absent before that.
 */
import { createHash } from 'node:crypto'
import { beforeEach, expect, test, vi } from 'vitest'
import { composeCompanionPrompt, upgradeCompanionPrompt } from '../../bridge/companion-prompt.ts'
import { MemoryFiles } from '../memory/memory-files.ts'
import { backendFixture } from './backend.fixture.ts'
import { restoreCompanionPrompt } from './prompt-repair.ts'

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => void vi.restoreAllMocks()
})

/**
 * The dash takes three bytes in UTF-8, so a manifest that counted characters instead of bytes
 * would fail the first test.
 */
const OLD = `${composeCompanionPrompt('I am Wren — and I stay Wren.')}An older release had one sentence more.\n`
const NEW = upgradeCompanionPrompt(OLD)!

async function repairFixture() {
  const fixture = await backendFixture()
  const { live } = fixture
  const client = await live.connection.ensureClient()
  const id = await client.createAgent({ name: 'Wren', model: 'built-in/companion', systemPrompt: OLD })
  const memory = new MemoryFiles(live.control)
  const fences = { assertRecoveryAdmission: vi.fn() }
  const repair = () => restoreCompanionPrompt(live, { memory, fences }, id, OLD, NEW, true)
  // Asks for the client afresh, since one case below reconnects after the setup took its own.
  const system = async () => (await (await live.connection.ensureClient()).agents.retrieve(id)).system
  const paths = async () => (await memory.listMemory(id)).files.map(({ path }) => path)
  return { ...fixture, id, fences, memory, repair, system, paths }
}

test('reviewed instructions replace the old ones, which the memory gives back to the letter', async () => {
  const { live, id, memory, repair, system, paths } = await repairFixture()
  const { backupPath, mode } = await repair()
  expect([await system(), mode]).toEqual([NEW, 'companion-custom'])
  expect(live.contextRevision(id)).toBeGreaterThan(0)

  const manifest = await memory.readMemoryFile(id, backupPath)
  const folder = backupPath.replace(/MEMORY\.md$/, '')
  // The \1 demands that a link's text and its target are the same name, relative to the manifest's
  // folder.
  const parts = [...manifest.matchAll(/^- \[(.+)\]\(\1\)$/gm)].map(([, name]) => folder + name)
  // Equal sorted lists rule out both a file the manifest doesn't link and a link without its file.
  expect((await paths()).filter(path => path.startsWith(folder))).toEqual([backupPath, ...parts].sort())
  const texts = await Promise.all(parts.map(path => memory.readMemoryFile(id, path)))
  const bytes = Buffer.from(texts.map(text => /```base64\n(.+)\n```/.exec(text)![1]).join(''), 'base64')
  expect(bytes.toString()).toBe(OLD)
  expect(manifest).toContain(`\nOriginal UTF-8 bytes: ${bytes.length}\n`)
  expect(manifest).toContain(`\nSHA-256: ${createHash('sha256').update(OLD).digest('hex')}\n`)
  // The second run still expects OLD while NEW is stored, so it ends at the first comparison,
  // before a new backup.
  await expect(repair()).rejects.toThrow('The system instructions changed. Refresh the preview before repairing.')
})

test('whatever comes in between ends the repair, and the instructions stay', async () => {
  type Fixture = Awaited<ReturnType<typeof repairFixture>>
  const interruptions: [(fixture: Fixture) => unknown, string][] = [
    [({ live }) => live.preparingTurns.set('new:1', new AbortController()), 'Pause this agent'],
    [({ live }) => live.connection.reconnect(), 'The connection changed. Refresh'],
    [
      async ({ live, id }) => (await live.connection.ensureClient()).agents.update(id, { system: "The person's own" }),
      'The system instructions changed. Refresh the preview',
    ],
  ]
  for (const [interrupt, reason] of interruptions) {
    const fixture = await repairFixture()
    const { memory, repair, system } = fixture
    const write = memory.writeMemoryFile.bind(memory)
    // The real write finishes before the interruption, so a backup file exists by the time the
    // next check refuses. The repair calls this same memory object, which is why replacing its
    // method is enough; bind keeps `this` for the original.
    memory.writeMemoryFile = async (...file) => {
      await write(...file)
      await interrupt(fixture)
    }
    await expect(repair()).rejects.toThrow(
      new RegExp(`^${reason}.* A backup may remain at: prompt-backup-.+/MEMORY\\.md\\. No rollback was attempted`),
    )
    // Compares with NEW rather than OLD because the third case stores a text of the person's own,
    // which must survive too.
    expect(await system()).not.toBe(NEW)
  }
})

test('a companion that is fenced, or that answers somebody else just now, is left alone', async () => {
  const { live, id, fences, repair, paths } = await repairFixture()
  const session = (await live.connection.ensureClient()).resumeSession(id, { permissionMode: 'standard' })
  await session.send('!silent', { otid: 'sent' })
  // Anchored at both ends: a refusal before the first write must not carry the sentence about a
  // backup.
  await expect(repair()).rejects.toThrow(/^Pause this agent before repairing its instructions\.$/)
  await session.abort()
  fences.assertRecoveryAdmission.mockImplementation(() => {
    throw new Error('This companion is fenced for recovery.')
  })
  await expect(repair()).rejects.toThrow('This companion is fenced for recovery.')
  // Neither refusal has left a backup file behind.
  expect(await paths()).toEqual(['MEMORY.md'])
})
