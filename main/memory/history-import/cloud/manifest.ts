// A history repository's own list of what finished imports have put there.
import type { HistorySource } from '../../../../bridge/requests/history-import.ts'
import { isRecord } from '../../../../ground/is-record.ts'
import { SOURCES } from '../export/parsed-export.ts'
import type { HistoryCloudAccess } from './cloud-access.ts'

export const MANIFEST_PATH = '.tallowmere/history.json'

export interface ManifestEntry {
  /** SHA-256 of the content that was last uploaded or found there. */
  sha?: string
  /** Only a conversation file has these. */
  title?: string
  messages?: number
}

export interface HistoryManifest {
  version: 1
  files: Map<string, ManifestEntry>
  /** The sources that have an import record. */
  records: HistorySource[]
}

export const repositoryName = (agentId: string) =>
  `tallowmere-history-${agentId.replace(/[^A-Za-z0-9-]/g, '').slice(-40)}`

/** One that makes no sense counts as empty: that costs uploads, and loses nothing. */
export async function readManifest(cloud: HistoryCloudAccess, repositoryId: string): Promise<HistoryManifest> {
  const stored = versionOneWithFiles(await cloud.readFile(repositoryId, MANIFEST_PATH))
  if (!stored) return { version: 1, files: new Map(), records: [] }
  const files = Object.entries(stored.files).filter((entry): entry is [string, ManifestEntry] => isRecord(entry[1]))
  const records = Array.isArray(stored.records) ? stored.records.filter(source => SOURCES.includes(source)) : []
  return { ...stored, version: 1, files: new Map(files), records }
}

export const manifestText = (manifest: HistoryManifest) =>
  `${JSON.stringify({ ...manifest, files: Object.fromEntries(manifest.files) }, null, 1)}\n`

/** What the manifest and a checkpoint have in common; null for any other text. */
export function versionOneWithFiles(text: string | null): (Record<string, unknown> & { files: object }) | null {
  try {
    const stored = JSON.parse(text ?? '')
    return stored.version === 1 && isRecord(stored.files) ? stored : null
  } catch {
    return null
  }
}
