// Gives a companion the technical instructions of this release, once the person has reviewed them. The old text is kept in
// the companion's memory first. These are separate writes: what was written stays when a later one fails.
import { randomUUID } from 'node:crypto'
import { upgradeCompanionPrompt } from '../../bridge/companion-prompt.ts'
import { describeError } from '../../bridge/describe-error.ts'
import type { MemoryOverview } from '../../bridge/requests/memory.ts'
import { promptBackupFiles } from './prompt-archive.ts'

export interface UpgradedPrompt {
  /** The file in the companion's memory that explains the backup. */
  backupPath: string
  mode: 'companion-custom'
}

/** What an upgrade does to the companion; each fails when it may not go on. */
export interface UpgradeSteps {
  readSystem(agentId: string): Promise<string | null>
  listMemory(agentId: string): Promise<MemoryOverview>
  writeMemoryFile(agentId: string, path: string, content: string): Promise<void>
  updateSystem(agentId: string, system: string): Promise<void>
}

/** The two expected texts are what the person saw: the stored instructions, and those that would replace them. */
export async function upgradeStoredPrompt(
  agentId: string,
  expectedSystem: string,
  expectedReplacement: string,
  confirmed: boolean,
  steps: UpgradeSteps,
): Promise<UpgradedPrompt> {
  if (confirmed !== true) throw new Error('Explicit confirmation is required. Nothing was changed.')
  const proposal = upgradeCompanionPrompt(expectedSystem)
  if (proposal === null) {
    throw new Error('This is not a recognised Tallowmere companion prompt. Nothing was changed.')
  }
  if (proposal !== expectedReplacement) {
    throw new Error('The proposed instructions changed. Refresh the preview before repairing.')
  }
  if (proposal === expectedSystem) {
    throw new Error('These Companion instructions are already current. Nothing was changed.')
  }

  async function checkUnchanged(): Promise<void> {
    if ((await steps.readSystem(agentId)) !== expectedSystem) {
      throw new Error('The system instructions changed. Refresh the preview before repairing.')
    }
  }
  await checkUnchanged()
  const backup = promptBackupFiles(expectedSystem, hasRootIndex(await steps.listMemory(agentId)), randomUUID())
  const backupPath = backup[0]!.path

  let attempted = false
  try {
    for (const { path, content } of backup) {
      await checkUnchanged()
      const { files } = await steps.listMemory(agentId)
      if (files.some(file => file.path.toLowerCase() === path.toLowerCase())) {
        throw new Error(`Refusing to replace existing memory: ${path}`)
      }
      attempted = true
      await steps.writeMemoryFile(agentId, path, content)
    }
    await checkUnchanged()
    await steps.updateSystem(agentId, proposal)
  } catch (error) {
    if (!attempted) throw error
    throw new Error(
      `${describeError(error)} Repair did not complete. A backup may remain at: ${backupPath}. No rollback was attempted; refresh the agent before retrying.`,
      { cause: error },
    )
  }
  return { backupPath, mode: 'companion-custom' }
}

/** Whether the memory keeps an index at its root, or is of the older layout; fails when it is neither. */
function hasRootIndex({ enabled, files }: MemoryOverview): boolean {
  if (!enabled) throw new Error('Enable memory before repairing companion instructions.')
  if (files.some(({ path }) => path === 'MEMORY.md')) return true
  if (files.some(({ path }) => /^(?:system|reference)\//.test(path))) return false
  throw new Error('Cannot verify the active memory layout. Nothing was changed.')
}
