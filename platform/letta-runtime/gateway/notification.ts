// A person's message as the companion reads it. The sender is a stranger: nothing of theirs may pass for markup.
import type { Incoming } from './platforms/platform.ts'
import type { ReceivedFile } from './received-files.ts'

const REMINDER =
  '<system-reminder>The sender reads only what you send with the MessageChannel tool. Your ordinary text stays here.</system-reminder>'

const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')

function attributes(values: Record<string, string | number | null | undefined>): string {
  const inQuotes = (value: string) =>
    escaped(value)
      .replaceAll('"', '&quot;')
      .replace(/[>\r\n\u2028\u2029]/g, '')
  return Object.entries(values)
    .flatMap(([name, value]) => (value ? [`${name}="${inQuotes(String(value))}"`] : []))
    .join(' ')
}

export function notification(source: string, accountId: string, message: Incoming, files: ReceivedFile[]): string {
  const about = attributes({
    source,
    sender_name: message.senderName,
    sender_id: message.senderId,
    sender_kind: message.fromBot ? 'bot' : null,
    account_id: accountId,
    chat_id: message.chatId,
    chat_type: message.chatType,
    chat_title: message.chatName,
    thread_id: message.threadId,
    message_id: message.id,
  })
  const attachments = files.map(
    ({ kind, name, path, mimeType, size, failure }) =>
      `<attachment ${attributes({ kind, name, local_path: path, mime_type: mimeType, size_bytes: size, not_saved: failure })} />`,
  )
  const body = [escaped(message.text), ...attachments].filter(Boolean)
  return [REMINDER, `<channel-notification ${about}>`, ...body, '</channel-notification>'].join('\n')
}
