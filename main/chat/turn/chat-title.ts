/*
 * Derives a chat's title from the first line of its first message, or from its attachments' names
 * when there is no text.
 */
import { withNamedGifs } from '../../../bridge/chat/message-markup.ts'
import type { Attachment } from '../../../bridge/records/chat.ts'
import { cutText } from '../../../ground/cut-text.ts'

const TITLE_MAX_CHARS = 60

/** The title of a chat whose first message this is. */
export function chatTitle(text: string, attachments: readonly Attachment[]): string {
  // Trimmed before the split, or a message that begins with a line break would get an empty title.
  const candidate = withNamedGifs(text).trim() || attachments.map(({ name }) => name).join(', ') || 'New chat'
  const [line = ''] = candidate.split(/\r?\n/, 1)
  const title = line.trim()
  return title.length > TITLE_MAX_CHARS ? `${cutText(title, TITLE_MAX_CHARS - 1).trimEnd()}...` : title
}
