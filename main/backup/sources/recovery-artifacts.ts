// What a restore needs to bring back what a companion has in mind, beyond the words of its chats.
import { resolve } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Live } from '../../live/live.ts'
import type { CloudAccess } from '../../providers/cloud-api.ts'
import { breatheNow } from '../../system/breathe.ts'
import type { CaptureArtifact } from '../captured-parts.ts'
import { captureCloudArtifacts } from '../cloud/cloud-artifacts.ts'
import { cloudAgents, cloudRestClient } from '../cloud/cloud-rest.ts'
import { captureNativeState } from '../native/capture-native-state.ts'
import { ChangedMeanwhile } from '../native/native-rules.ts'
import { nativeArtifact, withoutNativeState } from '../native/stored-archive.ts'
import type { StoreMemory } from '../store/store-memory.ts'
import type { BackupConversation } from './backup-sources.ts'

/** Somebody may sit before a question for hours, and other companions' backups wait behind this one. */
const PATIENCE = { tries: 3, waitMs: 5 * 60_000, lookMs: 500 }
/** For whoever only looks: one that works isn't as it was, and that is the answer. */
export const NO_PATIENCE = { ...PATIENCE, waitMs: 0 }

export interface ArtifactSources {
  live: Live
  cloudAccess: CloudAccess
  runtimeVersion(): string | null
  signal: AbortSignal
  memory?: Pick<StoreMemory, 'nativeFiles'>
  /** How long a reply is waited for, and how often the chats are read. */
  patience?: typeof PATIENCE
}

/** What can't be had becomes an artifact with an error, and so a note of the backup. */
export async function captureRecoveryArtifacts(
  sources: ArtifactSources,
  agentId: string,
  memoryDir: string | null,
  conversations: BackupConversation[],
): Promise<CaptureArtifact[]> {
  const { backend } = sources.live.settings.getConnectionConfig()
  if (backend === 'local') return [await nativeState(sources, agentId, memoryDir)]
  if (backend === 'remote') {
    return [
      withoutNativeState(
        'This remote runtime exposes no native-state export. Capture native state on its owning computer; projected history alone cannot reconstruct it losslessly.',
      ),
    ]
  }
  const rest = await cloudRestClient(sources.cloudAccess)
  if (rest) return captureCloudArtifacts(cloudAgents(rest, sources.signal), agentId, conversations, sources.signal)
  const error = 'Cloud credentials are unavailable for a raw context export.'
  return [{ path: 'agent-files/main.af', kind: 'agent-file', error, code: 'export-failed' }]
}

/**
 * A companion that replies is waited for, and one that wrote meanwhile is read once more: without these files no chat
 * comes back from the backup.
 */
async function nativeState(
  sources: ArtifactSources,
  agentId: string,
  memoryDir: string | null,
  tries = 1,
  waitsUntil = performance.now() + (sources.patience ?? PATIENCE).waitMs,
): Promise<CaptureArtifact> {
  const { live, runtimeVersion, signal, memory, patience = PATIENCE } = sources
  if (!memoryDir) return withoutNativeState('The native source directory is unavailable.')
  const again =
    tries < patience.tries ? () => nativeState(sources, agentId, memoryDir, tries + 1, waitsUntil) : undefined
  try {
    while ((await live.running.isAtWork(agentId)) && performance.now() < waitsUntil) {
      await wait(patience.lookMs, undefined, { signal })
    }
    const archive = await captureNativeState({
      storageDir: resolve(memoryDir, '..', '..', '..'),
      agentId,
      runtimeVersion: runtimeVersion(),
      signal,
      earlier: memory?.nativeFiles,
      async assertQuiescent() {
        if (await live.running.isAtWork(agentId)) {
          throw new ChangedMeanwhile("Wait for the companion's active turn before capturing native state.")
        }
      },
    })
    if (memory) memory.nativeFiles = archive.files
    await breatheNow()
    return { ...nativeArtifact(archive), ...(again && { again }) }
  } catch (error) {
    if (error instanceof ChangedMeanwhile && again) return again()
    return withoutNativeState((error as Error | undefined)?.message || 'Native state capture failed.')
  }
}
