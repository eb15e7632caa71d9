/*
 * Tests upgradeStoredPrompt with mocked steps in place of a backend, and promptBackupFiles
 * directly. The mocks share one array of paths: a write adds to it and the next listing shows it,
 * as a real memory would. Which steps were called tells whether a refusal came before anything was
 * touched.
 */
import { expect, test, vi } from 'vitest'
import { upgradeCompanionPrompt } from '../../bridge/companion-prompt.ts'
import { promptBackupFiles } from './prompt-archive.ts'
import { upgradeStoredPrompt } from './prompt-upgrade.ts'

const OLD = `Me\n${'-'.repeat(20)}\n## Context Architecture\nShort.\n`
const NEW = upgradeCompanionPrompt(OLD)!

/**
 * `paths` is changed by the writes, so a test passes a new array for each companion. readSystem
 * keeps answering OLD even after updateSystem, which works because the upgrade leaves the
 * read-back to its steps.
 */
function companion(paths: string[], enabled = true) {
  const file = { system: false, content: '', size: 0, kind: 'markdown', references: [] }
  return {
    readSystem: vi.fn(async () => OLD),
    listMemory: vi.fn(async () => ({ enabled, files: paths.map(path => ({ ...file, path })) })),
    writeMemoryFile: vi.fn(async (_agentId: string, path: string) => void paths.push(path)),
    updateSystem: vi.fn(async () => {}),
  }
}

// Each row passes the guards before its own. In the third, OLD is recognised but its proposal is
// NEW, not OLD; in the fourth, the proposal equals the expected replacement and fails only because
// it equals the stored text as well.
test.each([
  [[OLD, NEW, false], 'Explicit confirmation is required. Nothing was changed.'],
  [['Mine', 'Mine', true], 'This is not a recognised Tallowmere companion prompt. Nothing was changed.'],
  [[OLD, OLD, true], 'The proposed instructions changed. Refresh the preview before repairing.'],
  [[NEW, NEW, true], 'These Companion instructions are already current. Nothing was changed.'],
] as const)('what was not reviewed changes nothing: %#', async ([system, proposal, confirmed], reason) => {
  const steps = companion(['MEMORY.md'])
  await expect(upgradeStoredPrompt('a', system, proposal, confirmed, steps)).rejects.toThrow(reason)
  expect(steps.readSystem).not.toHaveBeenCalled()
})

test('the copy goes where this memory keeps such files, or nothing is touched', async () => {
  const upgrade = (steps: ReturnType<typeof companion>) => upgradeStoredPrompt('a', OLD, NEW, true, steps)
  // Without MEMORY.md at the root, a path under system/ marks the older layout, and the copy goes
  // under reference/.
  const older = companion(['system/persona.md'])
  const { backupPath } = await upgrade(older)
  expect(backupPath).toMatch(/^reference\/prompt-backup-[0-9a-f-]{36}\.md$/)
  expect(older.updateSystem).toHaveBeenCalledWith('a', NEW)
  // A root MEMORY.md decides the layout even when system/ files exist beside it.
  expect((await upgrade(companion(['MEMORY.md', 'system/persona.md']))).backupPath).toMatch(/\/MEMORY\.md$/)

  // The pattern ends at "changed.", so no backup sentence may follow: the layout is judged before
  // the first write.
  await expect(upgrade(companion(['notes/a.md']))).rejects.toThrow(
    /^Cannot verify the active memory layout.*changed\.$/,
  )
  await expect(upgrade(companion([], false))).rejects.toThrow('Enable memory before repairing companion instructions.')

  const full = companion(['MEMORY.md'])
  // The failed write still counts as attempted, since the flag is set before the call; part of a
  // file could have been stored.
  full.writeMemoryFile.mockRejectedValue(new Error('The disk is full.'))
  await expect(upgrade(full)).rejects.toThrow(/^The disk is full\. Repair did not complete\. A backup may remain at: /)
  expect(full.updateSystem).not.toHaveBeenCalled()
})

test('a text is cut into parts only when one file could not hold it', () => {
  const lengths = (system: string, v2: boolean) => promptBackupFiles(system, v2, 'id').map(file => file.content.length)
  // The frame around the text takes 108 characters in the layout with a root index and 207 in the
  // older one, so both texts fill a file to exactly 16,000.
  expect([lengths('x'.repeat(15_892), true), lengths('x'.repeat(15_793), false)]).toEqual([[16_000], [16_000]])
  // One character more gives a manifest and two parts, as 15,893 bytes become 21,192 characters of
  // base64.
  expect(lengths('x'.repeat(15_893), true)).toHaveLength(3)

  // The é takes two bytes, which makes 28,724 bytes or 38,300 characters of base64: three parts of
  // 12,000 and a fourth of 2,300.
  const [manifest, first, ...others] = promptBackupFiles(`é${'x'.repeat(28_722)}`, false, 'id')
  expect(others.map(({ path }) => path)).toEqual([2, 3, 4].map(part => `reference/prompt-backup-id-part-00${part}.md`))
  expect(manifest!.content).toContain('- [prompt-backup-id-part-001.md](prompt-backup-id-part-001.md)\n')
  expect(first!.content).toMatch(
    /^---\ndescription: "Archived Companion.+; base64 archive part"\n---\n\n```base64\n.{12000}\n```\n$/,
  )
})
