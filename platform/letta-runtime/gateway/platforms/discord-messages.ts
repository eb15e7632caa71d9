// A Discord message as the gateway reads it.
import type { Incoming, IncomingFile } from './platform.ts'

interface User {
  id: string
  username: string
  global_name?: string | null
  bot?: boolean
}

export interface DiscordMessage {
  id: string
  type: number
  channel_id: string
  guild_id?: string
  author: User
  member?: { nick?: string | null }
  content: string
  mentions: User[]
  attachments: { url: string; filename: string; content_type?: string; size: number; waveform?: string }[]
  referenced_message?: { author: User } | null
  sticker_items?: { name: string }[]
}

/** An ordinary message and a reply; the other types tell of pins, new members and the like. */
const SPOKEN = [0, 19]

const nameOf = (user: User) => user.global_name || user.username

/** Null for the bot's own, and for what nobody said. */
export function fromDiscord(message: DiscordMessage, ownId: string): Incoming | null {
  const { author, mentions, guild_id } = message
  if (author.id === ownId || !SPOKEN.includes(message.type)) return null
  const words = message.content.replace(/<@!?(\d+)>/g, (tag, id) => {
    const user = mentions.find(user => user.id === id)
    return user ? `@${nameOf(user)}` : tag
  })
  const text = words || (message.sticker_items ?? []).map(({ name }) => `(A sticker: ${name})`).join(' ')
  if (text === '' && message.attachments.length === 0) return null
  return {
    id: message.id,
    chatId: message.channel_id,
    threadId: null,
    chatType: guild_id ? 'channel' : 'direct',
    serverId: guild_id,
    senderId: author.id,
    senderName: message.member?.nick || nameOf(author),
    fromBot: author.bot === true,
    addressed: !guild_id || mentions.some(({ id }) => id === ownId) || message.referenced_message?.author.id === ownId,
    text,
    files: message.attachments.map(({ url, filename, content_type, size, waveform }) => ({
      kind: waveform ? 'voice' : kindOf(content_type),
      name: filename,
      mimeType: content_type,
      size,
      source: url,
    })),
  }
}

const kindOf = (mimeType = ''): IncomingFile['kind'] =>
  (['image', 'video', 'audio'] as const).find(kind => mimeType.startsWith(`${kind}/`)) ?? 'file'
