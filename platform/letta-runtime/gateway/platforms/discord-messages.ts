// A Discord message as the gateway reads it.
import { ANOTHER_CHAT, type Incoming, type IncomingFile } from './platform.ts'

export interface User {
  id: string
  username: string
  global_name?: string | null
  bot?: boolean
}

interface Content {
  content: string
  attachments: { url: string; filename: string; content_type?: string; size: number; waveform?: string }[]
  embeds?: { title?: string; description?: string; url?: string; fields?: { name: string; value: string }[] }[]
  sticker_items?: { name: string }[]
  poll?: { question: { text?: string }; answers: { poll_media: { text?: string } }[] }
}

export interface DiscordMessage extends Content {
  id: string
  type: number
  timestamp: string
  channel_id: string
  guild_id?: string
  author: User
  mentions: User[]
  mention_roles?: string[]
  referenced_message?: (Content & { id: string; author: User }) | null
  /** What a forwarded message held; Discord doesn't tell whose it was. */
  message_snapshots?: { message: Content }[]
}

/** Itself: its user, and the roles that servers made for it. */
export interface Self {
  id: string
  roles: string[]
}

/** An ordinary message and a reply; the other types tell of pins, new members and the like. */
const SPOKEN = [0, 19]

export const nameOf = (user: Pick<User, 'username' | 'global_name'>) => user.global_name || user.username

/** Null for the bot's own, and for what nobody said. */
export function fromDiscord(message: DiscordMessage, self: Self): Incoming | null {
  const { author, mentions, guild_id, referenced_message: answered } = message
  if (author.id === self.id || !SPOKEN.includes(message.type)) return null
  const forwarded = (message.message_snapshots ?? []).map(snapshot => snapshot.message)
  const contents = [message, ...forwarded]
  const text = contents
    .map(content => wordsOf(content, mentions, self))
    .filter(Boolean)
    .join('\n')
  const attachments = contents.flatMap(content => content.attachments ?? [])
  if (text === '' && attachments.length === 0) return null
  const isCalled =
    mentions.some(({ id }) => id === self.id) || (message.mention_roles ?? []).some(id => self.roles.includes(id))
  // People show it a picture by answering that with a question.
  const shown = guild_id && isCalled && answered && answered.author.id !== self.id ? (answered.attachments ?? []) : []
  return {
    id: message.id,
    chatId: message.channel_id,
    threadId: null,
    chatType: guild_id ? 'channel' : 'direct',
    serverId: guild_id,
    senderId: author.id,
    // What they are called in one server alone, its people may have chosen.
    senderName: nameOf(author),
    senderHandle: `@${author.username}`,
    fromBot: author.bot === true,
    addressed: !guild_id || isCalled || answered?.author.id === self.id,
    text,
    sentAt: Date.parse(message.timestamp) || undefined,
    files: [...attachments.map(fileOf), ...shown.map(file => ({ ...fileOf(file), ownerId: answered!.author.id }))],
    ...(answered && {
      ...(answered.author.id === self.id ? { answeredOwnId: answered.id } : { answeredId: answered.author.id }),
      replyTo: `${answered.author.id === self.id ? 'You' : nameOf(answered.author)}: ${wordsOf(answered, mentions, self) || '(a file)'}`,
    }),
    ...(forwarded.length > 0 && { forwardedFrom: ANOTHER_CHAT }),
    mentioned: Object.fromEntries(mentions.map(user => [user.id, nameOf(user)])),
  }
}

function wordsOf(
  { content, embeds = [], attachments = [], sticker_items = [], poll }: Content,
  mentions: User[],
  self: Self,
): string {
  const words = content
    .replace(/<@!?(\d+)>/g, (_, id) => {
      const user = id === self.id && mentions.find(user => user.id === id)
      return user ? `@${nameOf(user)}` : `<@${id}>`
    })
    .replace(/<@&(\d+)>/g, (tag, id) => (self.roles.includes(id) ? '@you' : tag))
  const asked =
    poll && `(A poll: ${poll.question.text} ${poll.answers.map(answer => `– ${answer.poll_media.text}`).join(' ')})`
  // With a link in the words it only shows what the link leads to.
  const cards = words || attachments.length > 0 ? [] : embeds.map(inWords)
  return [
    words,
    ...cards,
    ...(asked ? [asked] : []),
    ...(words ? [] : sticker_items.map(({ name }) => `(A sticker: ${name})`)),
  ]
    .filter(Boolean)
    .join(' ')
}

const inWords = ({ title, description, url, fields = [] }: NonNullable<Content['embeds']>[number]) =>
  `(A card: ${[title, description, ...fields.map(({ name, value }) => `${name}: ${value}`), url].filter(Boolean).join(' – ')})`

const fileOf = ({ url, filename, content_type, size, waveform }: Content['attachments'][number]): IncomingFile => ({
  kind: waveform ? 'voice' : kindOf(content_type),
  name: filename,
  mimeType: content_type,
  size,
  source: url,
})

const kindOf = (mimeType = ''): IncomingFile['kind'] =>
  (['image', 'video', 'audio'] as const).find(kind => mimeType.startsWith(`${kind}/`)) ?? 'file'
