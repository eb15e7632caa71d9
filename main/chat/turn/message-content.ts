// What a message says to the companion. The window reads the same markup back to show the attachments.
import type { MessageContent } from '#letta-client'
import { messageText } from '../../../bridge/chat/message-markup.ts'
import type { ReadAttachment } from './pdf-text.ts'

/** A text, or with pictures a list of parts; PDFs were turned into text before (`resolvePdfs`). */
export function messageContent(text: string, attachments: readonly ReadAttachment[]): MessageContent {
  const whole = messageText(text, attachments)
  const images = attachments.filter(attachment => attachment.kind === 'image')
  if (images.length === 0) return whole
  return [
    { type: 'text', text: whole },
    ...images.map(({ mediaType, data }) => ({
      type: 'image' as const,
      source: { type: 'base64' as const, media_type: mediaType, data },
    })),
  ]
}
