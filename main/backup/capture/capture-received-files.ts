// The photos and files that people sent through bots. A chat only names them by their paths.
import { globSync, lstatSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { stampOf } from '../file-stamp.ts'
import type { SnapshotDraft } from './snapshot-draft.ts'

const PICTURE = /\.(png|jpg|webp|gif|heic)$/

/** `folder` has one for each chat. Further down lies what strangers sent, and stays out. */
export async function captureReceivedFiles(draft: SnapshotDraft, folder: string, includePictures: boolean) {
  let leftOut = 0
  for (const { name, parentPath } of globSync('*/*.*', { cwd: folder, withFileTypes: true })) {
    const path = join(parentPath, name)
    const status = lstatSync(path, { bigint: true, throwIfNoEntry: false })
    // One that is still on its way is called so.
    if (!status?.isFile() || name.endsWith('.part')) continue
    if (!includePictures && PICTURE.test(name)) leftOut++
    else {
      const named = `${basename(parentPath)}/${name}`
      const read = () => readFile(path)
      await draft.putNamed('The file', 'received-files', named, 'received-file', read, stampOf(status))
    }
  }
  if (leftOut === 0) return
  const pictures = leftOut === 1 ? 'picture' : 'pictures'
  const text = `${leftOut} ${pictures} from Telegram or Discord left out (pictures are switched off for backups).`
  draft.note('received-pictures-left-out', text)
}
