/*
 * Binds the general upgrade of a stored prompt to one live companion. The client is taken once at
 * the start, and checkMayGoOn runs before each step that upgradeStoredPrompt asks for, so a fence,
 * a changed connection or a running turn stops the repair between any two steps. With a backup of
 * two files a successful repair makes that check twelve times: once up front, once for the first
 * read, once for the first listing, three times per file, once before the update and twice within
 * it.
 */
import type { Live } from '../live/live.ts'
import { type UpgradedPrompt, type UpgradeSteps, upgradeStoredPrompt } from './prompt-upgrade.ts'

interface RepairServices {
  memory: Pick<UpgradeSteps, 'listMemory' | 'writeMemoryFile'>
  /** Refuses a companion that is fenced for recovery. */
  fences: { assertRecoveryAdmission(agentId: string): void }
}

export async function restoreCompanionPrompt(
  live: Live,
  { memory, fences }: RepairServices,
  agentId: string,
  expectedSystem: string,
  expectedReplacement: string,
  confirmed: boolean,
): Promise<UpgradedPrompt> {
  const { connection, control, settings } = live
  const client = await connection.ensureClient()
  const backend = await control.serverBackend()
  if (backend !== 'local' && backend !== 'api') throw new Error('Cannot verify the backend for prompt repair.')

  // Compares the client by identity: after a reconnect that yields another client, a ready status
  // alone would not do. The status comes first, so ensureClient isn't asked while the connection
  // isn't ready.
  const isSameConnection = async () =>
    connection.getConnection().status === 'ready' && (await connection.ensureClient()) === client

  async function checkMayGoOn(): Promise<void> {
    fences.assertRecoveryAdmission(agentId)
    if (settings.getConnectionConfig().executionComputer) {
      throw new Error(
        'Select this computer before repairing instructions; this action will not silently run on another computer.',
      )
    }
    if (!(await isSameConnection())) {
      throw new Error('The connection changed. Refresh before repairing instructions.')
    }
    const isAtWork = await live.running.isAtWork(agentId)
    // The idle check was awaited, so its answer counts only if the connection is still the same;
    // that is why this comes before isAtWork is used.
    if (!(await isSameConnection())) throw new Error('The connection changed during the idle check.')
    if (isAtWork) throw new Error('Pause this agent before repairing its instructions.')
  }

  const readSystem = async () => (await client.agents.retrieve(agentId)).system ?? null

  // Runs ahead of the upgrade's own tests, so a busy or fenced companion is refused even when the
  // confirmation is missing.
  await checkMayGoOn()
  return upgradeStoredPrompt(agentId, expectedSystem, expectedReplacement, confirmed, {
    async readSystem() {
      await checkMayGoOn()
      return readSystem()
    },
    async listMemory() {
      await checkMayGoOn()
      return memory.listMemory(agentId)
    },
    async writeMemoryFile(_agentId, path, content) {
      await checkMayGoOn()
      return memory.writeMemoryFile(agentId, path, content)
    },
    async updateSystem(_agentId, system) {
      await checkMayGoOn()
      // The backup's writes took time, and another editor may have saved meanwhile. The text is
      // compared once more right before it is replaced.
      if ((await readSystem()) !== expectedSystem) {
        throw new Error('The system instructions changed. Refresh before repairing.')
      }
      await checkMayGoOn()
      await client.agents.update(agentId, { system })
      // Reads back what was stored. A mismatch is thrown into upgradeStoredPrompt, which adds
      // where the backup lies; the update itself isn't undone.
      if ((await readSystem()) !== system) {
        throw new Error('The backend did not confirm the instruction change. Inspect the saved agent before retrying.')
      }
      // Reached only when the read-back matched, so a failed repair leaves the context revision as
      // it was.
      live.reviseContext(agentId)
    },
  })
}
