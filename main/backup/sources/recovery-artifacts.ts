// What a restore needs to bring back what a companion has in mind, beyond the words of its chats.
import { resolve } from 'node:path'
import type { Live } from '../../live/live.ts'
import type { CloudAccess } from '../../providers/cloud-api.ts'
import type { CaptureArtifact } from '../captured-parts.ts'
import { captureCloudArtifacts } from '../cloud/cloud-artifacts.ts'
import { cloudAgents, cloudRestClient } from '../cloud/cloud-rest.ts'
import { captureNativeState } from '../native/capture-native-state.ts'
import { nativeArtifact, withoutNativeState } from '../native/stored-archive.ts'
import type { BackupConversation } from './backup-sources.ts'

export interface ArtifactSources {
  live: Live
  cloudAccess: CloudAccess
  runtimeVersion(): string | null
  signal: AbortSignal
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

async function nativeState(
  { live, runtimeVersion, signal }: ArtifactSources,
  agentId: string,
  memoryDir: string | null,
) {
  if (!memoryDir) return withoutNativeState('The native source directory is unavailable.')
  try {
    const archive = await captureNativeState({
      storageDir: resolve(memoryDir, '..', '..', '..'),
      agentId,
      runtimeVersion: runtimeVersion(),
      signal,
      async assertQuiescent() {
        if (await live.running.isAtWork(agentId))
          throw new Error("Wait for the companion's active turn before capturing native state.")
      },
    })
    return nativeArtifact(archive)
  } catch (error) {
    return withoutNativeState((error as Error | undefined)?.message || 'Native state capture failed.')
  }
}
