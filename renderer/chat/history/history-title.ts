import type { ConversationSummary } from '../../../bridge/records/chat.ts'

/** The title of the chat whose older messages a read-only volume keeps: "History · <title> · <days>". */
export function historyChatTitle({ title, history }: ConversationSummary): string {
  if (history?.of === 'main') return 'Main chat'
  const pieces = title.split(' · ')
  return pieces.length >= 3 ? pieces.slice(1, -1).join(' · ') : title || 'Chat'
}
