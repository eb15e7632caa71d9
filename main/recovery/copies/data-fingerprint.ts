// Names what a snapshot holds of a companion, and leaves out how it was captured: so a later capture of an unchanged
// companion has the same fingerprint.

import { isRecord } from '../../../ground/is-record.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { byCodeUnits } from '../../backup/digests.ts'
import { NATIVE_MANIFEST, type SnapshotEntry } from '../../backup/store/snapshot-format.ts'
import { withoutFields } from '../../backup/values.ts'
import { jsonDigest, sha256 } from '../../system/sha256.ts'

/**
 * They tell of the capture. What snapshots hold since a later version belongs here, too: those of earlier ones lack it, and
 * would no longer have the fingerprint of their companion.
 */
export const NOT_COMPARED = ['capture.json', 'capture-observation.json', 'received-files']
/** Native files hold all of this, and an incremental backup cuts a chat into other pieces than a full one. */
const ALSO_IN_NATIVE_STATE = ['conversation', 'conversation-record', 'attachment', 'attachment-inventory']
const GIT_BUNDLES = ['memory-history', 'repository-history']
/** A later runtime makes no other companion. The receipts of the first copies were made with this one. */
const RUNTIME_VERSION = /"runtimeVersion":"[^"]*"/
const FIRST_COMPARED = '"runtimeVersion":"0.34.36"'

type ReadObject = (hash: string) => Promise<Buffer>

/** `entries` are those of a portable view. */
export async function snapshotDataFingerprint(entries: SnapshotEntry[], readObject?: ReadObject): Promise<string> {
  const hasNativeState = entries.some(({ path }) => path === NATIVE_MANIFEST)
  const counted: SnapshotEntry[] = []
  for (const entry of entries) {
    const { path, kind } = entry
    if (NOT_COMPARED.includes(path.split('/')[0]!) || (hasNativeState && ALSO_IN_NATIVE_STATE.includes(kind))) continue
    const text = readObject && (await lastingPartOf(entry, readObject))
    const { hash, size } = text === undefined ? entry : { hash: sha256(text), size: Buffer.byteLength(text) }
    counted.push({ path, hash, size, kind })
  }
  return jsonDigest(counted.sort((a, b) => byCodeUnits(a.path, b.path)))
}

/** For a piece whose bytes differ from capture to capture. */
async function lastingPartOf({ path, hash, kind }: SnapshotEntry, readObject: ReadObject): Promise<string | undefined> {
  if (GIT_BUNDLES.includes(kind)) return referencesOf(await readObject(hash))
  if (path === NATIVE_MANIFEST) return (await readObject(hash)).toString().replace(RUNTIME_VERSION, FIRST_COMPARED)
  if (path !== 'extras.json') return undefined
  const extras = parseJson((await readObject(hash)).toString())
  if (!isRecord(extras)) throw new Error('Invalid source extras inventory')
  return JSON.stringify(withoutFields(extras, ['captureObservations']))
}

/** Git packs the same history now in one way, now in another. */
function referencesOf(bundle: Buffer): string | undefined {
  const headerEnd = bundle.indexOf('\n\n')
  if (headerEnd < 0) return undefined
  const lines = bundle.toString('utf8', 0, headerEnd).split('\n')
  return lines
    .filter(line => /^[0-9a-f]{40,64} /.test(line))
    .sort()
    .join('\n')
}
