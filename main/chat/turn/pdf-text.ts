import type { Attachment } from '../../../bridge/records/chat.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import { cutText } from '../../../ground/cut-text.ts'

const MAX_PAGES = 300
const MAX_CHARS = 200_000

type PdfAttachment = Extract<Attachment, { kind: 'pdf' }>
export type ReadAttachment = Exclude<Attachment, PdfAttachment>

interface PdfText {
  text: string
  pages: number
  /** The document holds more than the text. */
  cut: boolean
}

/** Sent again, the message would fail again: the person has to take the file out. */
class UnreadableAttachment extends Refusal {
  constructor(message: string, options?: ErrorOptions) {
    super(message, { ...options, reason: 'unreadable-attachment' })
  }
}

/** Puts the text of each PDF in its place; fails as a whole when one can't be read. */
export const resolvePdfs = (attachments: readonly Attachment[]): Promise<ReadAttachment[]> =>
  Promise.all(attachments.map(one => (one.kind === 'pdf' ? pdfAttachmentText(one) : one)))

async function pdfAttachmentText({ name, data }: PdfAttachment): Promise<ReadAttachment> {
  const { text, pages, cut } = await pdfText(Buffer.from(data, 'base64')).catch(cause => {
    throw new UnreadableAttachment(`${name} couldn't be read. It may be damaged or password-protected.`, { cause })
  })
  if (text === '') {
    throw new UnreadableAttachment(
      `${name} has no text to read (it may be scanned pages). Try sending the pages as images instead.`,
    )
  }
  const note = cut ? `\n\n(Only the first part of this ${pages}-page PDF was included.)` : ''
  return { kind: 'text', name, text: text + note }
}

async function pdfText(bytes: Uint8Array): Promise<PdfText> {
  // Large, and seldom needed.
  const { getDocumentProxy } = await import('unpdf')
  const pdf = await getDocumentProxy(new Uint8Array(bytes), { disableFontFace: true, verbosity: 0 })
  try {
    const pieces: string[] = []
    let length = 0
    for (let number = 1; number <= Math.min(pdf.numPages, MAX_PAGES) && length < MAX_CHARS; number++) {
      const page = await pdf.getPage(number)
      const { items } = await page.getTextContent()
      const lines = items.map(item => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
      const text = lines
        .join('')
        .replace(/(?<![ \t])[ \t]+\n/g, '\n')
        .trim()
      if (text === '') continue
      pieces.push(`--- Page ${number} ---\n${text}`)
      length += text.length
    }
    const text = pieces.join('\n\n')
    return {
      text: cutText(text, MAX_CHARS),
      pages: pdf.numPages,
      cut: pdf.numPages > MAX_PAGES || text.length > MAX_CHARS,
    }
  } finally {
    await pdf.loadingTask.destroy()
  }
}
