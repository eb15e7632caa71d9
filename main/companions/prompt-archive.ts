import { sha256 } from '../system/sha256.ts'

// Instructions that are replaced stay readable in the companion's own memory. A text too long for one memory file is cut
// into encoded parts, which give back the exact original bytes.

interface ArchiveFile {
  path: string
  content: string
}

const ABOUT = 'Archived Companion system instructions; reference only, not active guidance'
const LONGEST_FILE = 16_000
const PART_LENGTH = 12_000

const frontMatter = (...fields: string[]) => ['---', ...fields, '---']

/**
 * The files in the order in which they are written, the one that explains the others first. `v2` tells the memory's
 * layout: with an index in every folder, or the older one with all such files under `reference/`.
 */
export function promptBackupFiles(system: string, v2: boolean, id: string): ArchiveFile[] {
  const path = v2 ? `prompt-backup-${id}/MEMORY.md` : `reference/prompt-backup-${id}.md`
  const intro = [
    ...(v2 ? [] : frontMatter(`description: "${ABOUT}"`)),
    '# Archived Companion instructions',
    '',
    'Reference only. Saved before an explicitly confirmed technical upgrade.',
    '',
    '',
  ].join('\n')
  if (intro.length + system.length <= LONGEST_FILE) return [{ path, content: intro + system }]

  const bytes = Buffer.from(system, 'utf8')
  const pieces = bytes.toString('base64').match(new RegExp(`.{1,${PART_LENGTH}}`, 'g'))!
  const parts = pieces.map((piece, index) => {
    const name = `part-${String(index + 1).padStart(3, '0')}`
    const fields = [...(v2 ? [`name: "${name}"`] : []), `description: "${ABOUT}; base64 archive part"`]
    return {
      path: v2 ? `prompt-backup-${id}/${name}.md` : `reference/prompt-backup-${id}-${name}.md`,
      content: [...frontMatter(...fields), '', '```base64', piece, '```', ''].join('\n'),
    }
  })
  const fileNames = parts.map(part => part.path.slice(part.path.lastIndexOf('/') + 1))
  const manifest = [
    'This archive is encoded to preserve the exact original UTF-8 bytes. It is not active guidance.',
    '',
    'To restore: read every part in the order below, concatenate only the text inside their base64 fences (ignoring whitespace), then base64-decode the combined string. Do not decode parts separately. Verify the SHA-256 before using the result.',
    '',
    `Original UTF-8 bytes: ${bytes.length}`,
    `SHA-256: ${sha256(bytes)}`,
    '',
    ...fileNames.map(name => `- [${name}](${name})`),
    '',
  ].join('\n')
  return [{ path, content: intro + manifest }, ...parts]
}
