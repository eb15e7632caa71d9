// Reads the files that the person picked, dropped or pasted into what a message can carry.
import type { Attachment } from '../../../bridge/records/chat.ts'
import { pictureType } from '../../../ground/files/picture-type.ts'
import { textEncoding } from '../../../ground/files/text-encoding.ts'
import { base64Of, shrinkImage } from './shrink-image.ts'

/** Of one message, with the frames of a GIF. */
export const MAX_ATTACHMENTS = 8

const KB = 1024
const MAX_IMAGE_BYTES = 5 * KB * KB
const MAX_PDF_BYTES = 20 * KB * KB
const MAX_TEXT_BYTES = 200 * KB
/** The longest text that can be attached. */
export const MAX_TEXT_LENGTH = 200_000

/** Read as text whatever the system calls them. */
const TEXT_EXTENSIONS = [
  ...['txt', 'md', 'markdown', 'json', 'jsonl', 'csv', 'tsv', 'log', 'xml', 'html', 'htm', 'css'],
  ...['yaml', 'yml', 'toml', 'ini', 'js', 'jsx', 'ts', 'tsx', 'mjs', 'cjs', 'py', 'rb', 'go', 'rs'],
  ...['java', 'kt', 'c', 'h', 'cpp', 'cs', 'php', 'sh', 'ps1', 'sql'],
]

/** The endings of pictures that can be attached. */
const IMAGE_ENDINGS = ['png', 'jpg', 'jpeg', 'gif', 'webp']

function nameOf({ name, type }: File): string {
  if (name) return name
  if (!type.startsWith('image/')) return 'pasted.txt'
  return `pasted-image.${type.slice('image/'.length) || 'png'}`
}

/** Whether it may be a text: the system names a type by the file's ending, which may be wrong. */
const mayBeText = (type: string, extension: string) =>
  type.startsWith('text/') || TEXT_EXTENSIONS.includes(extension) || IMAGE_ENDINGS.includes(extension)

/** An attachment, or the sentence that says why the file can't be one. */
async function readFile(file: File): Promise<Attachment | string> {
  const name = nameOf(file)
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase()
  const picture = pictureType(new Uint8Array(await file.slice(0, 12).arrayBuffer()))
  if (picture) {
    if (file.size > MAX_IMAGE_BYTES) return `${name} is too big (images can be up to 5 MB).`
    return { kind: 'image', name, ...(await shrinkImage(file, picture)) }
  }
  if (file.type === 'application/pdf' || extension === 'pdf') {
    if (file.size > MAX_PDF_BYTES) return `${name} is too big (PDFs can be up to 20 MB).`
    return { kind: 'pdf', name, data: await base64Of(file) }
  }
  if (mayBeText(file.type, extension)) {
    const isWhole = file.size <= MAX_TEXT_BYTES
    const bytes = new Uint8Array(await file.slice(0, MAX_TEXT_BYTES).arrayBuffer())
    const encoding = textEncoding(bytes, isWhole)
    const text = encoding && new TextDecoder(encoding.name).decode(bytes)
    if (text !== null) {
      if (isWhole && text.length <= MAX_TEXT_LENGTH) return { kind: 'text', name, text }
      return `${name} is too big (text files can be up to 200 KB).`
    }
  }
  return `${name} can't be attached. Images (PNG, JPEG, GIF, WebP), PDFs and text files work.`
}

const UNREADABLE = 'An attachment could not be read. Please choose it again.'

/** In the order given; one after another, so that large files aren't all held at once. Never fails. */
export async function readAttachments(files: File[]) {
  const attachments: Attachment[] = []
  const problems: string[] = []
  for (const file of files) {
    const read = await readFile(file).catch(() => UNREADABLE)
    if (typeof read === 'string') problems.push(read)
    else attachments.push(read)
  }
  return { attachments, problems }
}
