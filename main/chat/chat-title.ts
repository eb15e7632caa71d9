/*
 * Makes a one-line title from the first message, or else from the names of its attachments.
 */
import type { Attachment } from '../../bridge/records/chat.ts'
import { cutText } from './cut-text.ts'

const TITLE_MAX_CHARS = 60
const SENT_GIF = /<sent-gif\s+title="([^"]*)"[^>]*\/>/g

/** The title of a chat whose first message this is. */
export function chatTitle(text: string, attachments: readonly Attachment[]): string {
  const words = text.replace(SENT_GIF, (_, title: string) => `GIF: ${title}`).trim()
  const candidate = words || attachments.map(({ name }) => name).join(', ') || 'New chat'
  // The text was trimmed before, so blank lines at its start can't leave the title empty.
  const [line = ''] = candidate.split(/\r?\n/, 1)
  const title = line.trim()
  return title.length > TITLE_MAX_CHARS ? `${cutText(title, TITLE_MAX_CHARS - 1).trimEnd()}...` : title
}
