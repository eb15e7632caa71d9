import type { Attachment } from '../../../bridge/records/chat.ts'
import { Refusal } from '../../../bridge/refusal.ts'
import { pdfText } from '../../../ground/files/pdf-text.ts'

const MOST = { pages: 300, characters: 200_000 }

type PdfAttachment = Extract<Attachment, { kind: 'pdf' }>
/** What a message can carry. */
export type ReadAttachment = Extract<Attachment, { kind: 'image' | 'text' }>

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
  const { text, pages, cut } = await pdfText(Buffer.from(data, 'base64'), MOST).catch(cause => {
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
