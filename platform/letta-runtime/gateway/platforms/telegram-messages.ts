// A Telegram message as the gateway reads it.
import type { Message, UserFromGetMe } from 'grammy/types'
import type { Incoming, IncomingFile } from './platform.ts'

/** Null for what isn't meant for the bot: talk in a group, other bots, notices of who joined. */
export function fromTelegram(message: Message, me: UserFromGetMe): Incoming | null {
  const { chat, from } = message
  const isDirect = chat.type === 'private'
  // An anonymous administrator writes as the group, through one of Telegram's own bots.
  if (!from || (from.is_bot && !message.sender_chat) || !(isDirect || isAddressed(message, me))) return null
  const text = message.text ?? message.caption ?? inWords(message)
  const files = filesOf(message)
  if (text === '' && files.length === 0) return null
  return {
    id: String(message.message_id),
    chatId: String(chat.id),
    // Replies in a group without topics have a thread's id too.
    threadId: !isDirect && message.is_topic_message ? String(message.message_thread_id) : null,
    chatType: isDirect ? 'direct' : 'group',
    chatName: chat.title,
    senderId: String(from.id),
    senderName: message.sender_chat?.title ?? [from.first_name, from.last_name].filter(Boolean).join(' '),
    fromBot: false,
    addressed: true,
    text,
    files,
  }
}

function isAddressed(message: Message, me: UserFromGetMe): boolean {
  const answered = message.reply_to_message
  // In a topic every message counts as a reply to the one that opened it.
  if (answered?.from?.id === me.id && !answered.forum_topic_created) return true
  const text = message.text ?? message.caption ?? ''
  const handle = `@${me.username}`.toLowerCase()
  return (message.entities ?? message.caption_entities ?? []).some(entity => {
    const words = text.slice(entity.offset, entity.offset + entity.length).toLowerCase()
    if (entity.type === 'bot_command') return entity.offset === 0 && (!words.includes('@') || words.endsWith(handle))
    return entity.type === 'text_mention' ? entity.user.id === me.id : entity.type === 'mention' && words === handle
  })
}

function inWords({ sticker, location, contact }: Message): string {
  if (sticker) return `(A sticker ${sticker.emoji ?? ''})`
  if (location) return `(A place: ${location.latitude}, ${location.longitude})`
  return contact ? `(A contact: ${contact.first_name}, ${contact.phone_number})` : ''
}

interface TelegramFile {
  file_id: string
  file_name?: string
  mime_type?: string
  file_size?: number
}

function filesOf({ photo, voice, audio, video, video_note, document }: Message): IncomingFile[] {
  const one = (kind: IncomingFile['kind'], file: TelegramFile, mimeType = file.mime_type) => [
    { kind, name: file.file_name, mimeType, size: file.file_size, source: file.file_id },
  ]
  // A photo comes in several sizes, the largest last.
  if (photo?.length) return one('image', photo.at(-1)!, 'image/jpeg')
  if (voice) return one('voice', voice, voice.mime_type ?? 'audio/ogg')
  if (audio) return one('audio', audio)
  if (video) return one('video', video)
  if (video_note) return one('video', video_note, 'video/mp4')
  return document ? one(document.mime_type?.startsWith('image/') ? 'image' : 'file', document) : []
}
