// What a handover compares the live companion with. It is small, and written down once for a copy: a backup folder that
// goes away in the middle of a handover, or after it, mustn't keep the old companion from coming back.
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { sha256 } from '../../../system/sha256.ts'
import type { LiveSystem } from '../live-system.ts'
import { recordFolder } from '../record-folder.ts'
import type { SnapshotView } from '../whole-fields.ts'
import { baseline } from './baseline.ts'

const COMPARED = ['agent.json', 'schedules.json', 'extras.json', 'tallowmere.json']

type Texts = Record<string, string>

export async function keptBaseline(system: LiveSystem, directory: string, receipt: RecoveryReceipt) {
  const files = recordFolder<Texts>(directory, '.baseline.json', 'Invalid receipt ID')
  let texts = files.read(receipt.id)
  if (!texts) {
    texts = await textsOf(await baseline(system, receipt))
    files.write(receipt.id, texts)
  }
  return viewOf(texts)
}

async function textsOf({ entries, readObject }: SnapshotView): Promise<Texts> {
  const texts: Texts = {}
  for (const { path, hash } of entries) if (COMPARED.includes(path)) texts[path] = (await readObject(hash)).toString()
  return texts
}

function viewOf(texts: Texts): SnapshotView {
  const pieces = Object.entries(texts).map(([path, text]) => ({ path, bytes: Buffer.from(text) }))
  const objects = new Map(pieces.map(({ bytes }) => [sha256(bytes), bytes]))
  return {
    entries: pieces.map(({ path, bytes }) => ({ path, hash: sha256(bytes), size: bytes.length, kind: path })),
    readObject: async hash => objects.get(hash)!,
  }
}
