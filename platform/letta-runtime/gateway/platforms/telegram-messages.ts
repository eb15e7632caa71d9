// A Telegram message as the gateway reads it.
import type { Message, MessageEntity, MessageOrigin, User, UserFromGetMe } from 'grammy/types'
import type { Incoming, IncomingFile } from './platform.ts'

/**
 * Telegram's clients cut a longer text into messages sent one right after the other: at a paragraph, line or word, mostly in
 * the second half of what fits, and without the blanks at the cut.
 */
const LONGEST_TEXT = 4096
const AT_ONCE_SECONDS = 5
/** Forwards follow the words that were written above them, and each other. */
const FORWARDS_SECONDS = 2

/** The messages as they were sent: an album, a cut text, and forwards with their comment are each one, told in several. */
export function sentTogether(messages: Message[]): Message[][] {
  const groups: Message[][] = []
  for (const message of messages) {
    // In a busy group others write in between.
    const group = groups.findLast(([first]) => isOfSame(first!, message))
    if (group && continues(group.at(-1)!, message)) group.push(message)
    else groups.push([message])
  }
  return groups
}

const isOfSame = (one: Message, other: Message) =>
  one.chat.id === other.chat.id && one.from?.id === other.from?.id && one.message_thread_id === other.message_thread_id

function continues(before: Message, message: Message): boolean {
  const seconds = message.date - before.date
  if (message.media_group_id && message.media_group_id === before.media_group_id) return true
  if (message.forward_origin) return seconds <= FORWARDS_SECONDS
  // In a topic every message counts as a reply to the one that opened it.
  const isReply = message.reply_to_message?.forum_topic_created === undefined && message.reply_to_message !== undefined
  if (!before.text || !message.text || before.forward_origin || isReply) return false
  const isCut = isLong(before) || before.text.length + message.text.length >= LONGEST_TEXT
  return isCut && seconds <= AT_ONCE_SECONDS
}

const isLong = ({ text = '' }: Message) => text.length > LONGEST_TEXT / 2

const UNSEEN = ['story', 'checklist', 'invoice', 'giveaway', 'paid_media']

/** How long others may still be on their way that were sent with this one. */
export const restWithin = (message: Message) => (message.media_group_id || isLong(message) ? 700 : 250)

/** Null for what isn't meant for the bot: talk in a group, other bots, notices of who joined. */
export function fromTelegram(parts: Message[], me: UserFromGetMe): Incoming | null {
  const message = parts[0]!
  const { chat, from } = message
  const isDirect = chat.type === 'private'
  // An anonymous administrator writes as the group, through one of Telegram's own bots.
  if (!from || (from.is_bot && !message.sender_chat)) return null
  if (!isDirect && !parts.some(part => isAddressed(part, me))) return null
  const text = parts.reduce((before, part, index) => {
    const words = wordsOf(part, me) ?? inWords(part)
    return before && words ? before + between(parts[index - 1]!, part) + words : before + words
  }, '')
  const files = [...parts.flatMap(filesOf), ...answeredFiles(message, me)]
  if (text === '' && files.length === 0) return null
  return {
    id: String(message.message_id),
    chatId: String(chat.id),
    // Replies in a group without topics have a thread's id too.
    threadId: !isDirect && message.is_topic_message ? String(message.message_thread_id) : null,
    chatType: isDirect ? 'direct' : 'group',
    chatName: chat.title,
    senderId: String(from.id),
    senderName: message.sender_chat?.title ?? nameOf(from),
    senderHandle: from.username && `@${from.username}`,
    fromBot: false,
    addressed: true,
    text,
    files,
    sentAt: message.date * 1000,
    replyTo: answered(message, me),
    ...whoseIsAnswered(message, me),
    ...forwardedIn(parts),
    mentioned: Object.fromEntries(parts.flatMap(part => namedIn(part, me).map(({ user }) => [user.id, nameOf(user)]))),
  }
}

function between(before: Message, { forward_origin }: Message): string {
  // Whose words they are the message says as a whole.
  if (forward_origin) return '\n(Forwarded:)\n'
  const { text = '' } = before
  // Only what has no blank is cut within a word.
  return text.length === LONGEST_TEXT && !/\s/.test(text.slice(LONGEST_TEXT / 2)) ? '' : '\n'
}

/** Of several people's words nobody can be named as theirs alone. */
function forwardedIn(parts: Message[]): Pick<Incoming, 'forwardedFrom' | 'forwardedId'> {
  const origins = parts.flatMap(({ forward_origin }) => forward_origin ?? [])
  if (origins.length === 0) return {}
  const ids = new Set(origins.map(origin => (origin.type === 'user' ? `${origin.sender_user.id}` : undefined)))
  return {
    forwardedFrom: [...new Set(origins.map(sourceOf))].join(', '),
    forwardedId: ids.size === 1 ? [...ids][0] : undefined,
  }
}

/** Who has no "@name" is mentioned by what they call themselves. */
const namedIn = ({ entities, caption_entities }: Message, me: UserFromGetMe) =>
  (entities ?? caption_entities ?? []).flatMap(entity =>
    entity.type === 'text_mention' && entity.user.id !== me.id ? [entity] : [],
  )

/** With the addresses that lie behind words. */
function wordsOf(message: Message, me?: UserFromGetMe): string | undefined {
  const links = (message.entities ?? message.caption_entities ?? []).filter(({ type }) => type === 'text_link')
  // From the last, so that the places of the others hold.
  return [...links, ...(me ? namedIn(message, me) : [])]
    .toSorted((one, other) => other.offset - one.offset)
    .reduce((text, entity) => {
      const [start, end] = [entity.offset, entity.offset + entity.length]
      const words = text?.slice(start, end)
      const told = entity.type === 'text_mention' ? `<@${entity.user.id}>` : withAddress(words, entity)
      return text && text.slice(0, start) + told + text.slice(end)
    }, message.text ?? message.caption)
}

const withAddress = (words = '', entity: MessageEntity) =>
  entity.type === 'text_link' && entity.url !== words ? `${words} (${entity.url})` : words

const nameOf = ({ first_name, last_name }: Pick<User, 'first_name' | 'last_name'>) =>
  [first_name, last_name].filter(Boolean).join(' ')

/** What it answers, perhaps in another chat. In a topic every message counts as a reply to the one that opened it. */
function answeredBy({ reply_to_message: message, external_reply }: Message, me: UserFromGetMe): Message | undefined {
  if (message && !message.forum_topic_created) return message
  if (!external_reply) return undefined
  const { origin } = external_reply
  const isOfUser = origin.type === 'user' && origin.sender_user.id !== me.id
  // Telegram gives nobody the id 0, so this sender is taken for nobody whom the person has approved.
  const from = isOfUser ? origin.sender_user : { id: 0, is_bot: false, first_name: sourceOf(origin) }
  return { ...external_reply, from } as object as Message
}

function isAddressed(message: Message, me: UserFromGetMe): boolean {
  if (answeredBy(message, me)?.from?.id === me.id) return true
  const text = message.text ?? message.caption ?? ''
  const handle = `@${me.username}`.toLowerCase()
  return (message.entities ?? message.caption_entities ?? []).some(entity => {
    const words = text.slice(entity.offset, entity.offset + entity.length).toLowerCase()
    if (entity.type === 'bot_command') return entity.offset === 0 && (!words.includes('@') || words.endsWith(handle))
    return entity.type === 'text_mention' ? entity.user.id === me.id : entity.type === 'mention' && words === handle
  })
}

function answered(answer: Message, me: UserFromGetMe): string | undefined {
  const message = answeredBy(answer, me)
  if (!message) return undefined
  const unseen = filesOf(message).length > 0 ? '(a file)' : '(a message)'
  const words = answer.quote?.text ?? wordsOf(message) ?? (inWords(message) || unseen)
  const { from, sender_chat } = message
  const who = from?.id === me.id ? 'You' : (sender_chat?.title ?? (from ? nameOf(from) : 'Somebody'))
  return `${who}: ${words}`
}

function whoseIsAnswered(answer: Message, me: UserFromGetMe) {
  const message = answeredBy(answer, me)
  if (!message?.from) return {}
  return message.from.id === me.id
    ? { answeredOwnId: String(message.message_id) }
    : { answeredId: String(message.from.id) }
}

/**
 * Of a group the bot hears only what is meant for it, and of other chats nothing: people show it a picture by answering
 * that with a question. In its own chat it has seen what they answer.
 */
function answeredFiles(answer: Message, me: UserFromGetMe): IncomingFile[] {
  const message = answeredBy(answer, me)
  const isSeen = answer.chat.type === 'private' && !answer.external_reply
  if (!message?.from || message.from.id === me.id || isSeen) return []
  return filesOf(message as Message).map(file => ({ ...file, ownerId: `${message.from!.id}` }))
}

function sourceOf(origin: MessageOrigin): string {
  if (origin.type === 'user') return nameOf(origin.sender_user)
  if (origin.type === 'hidden_user') return origin.sender_user_name
  const { title } = origin.type === 'chat' ? origin.sender_chat : origin.chat
  return title ?? 'somebody'
}

/** Empty for a text, a file, and what Telegram itself notes in a chat. */
function inWords(message: Message): string {
  const { sticker, venue, location, contact, poll, dice, game } = message
  if (sticker) return `(A sticker ${sticker.emoji ?? ''})`
  if (venue) return `(A place: ${venue.title}, ${venue.address}, ${at(venue.location)})`
  if (location) return `(A place: ${at(location)})`
  if (poll) return `(A poll: ${poll.question} ${poll.options.map(({ text }) => `– ${text}`).join(' ')})`
  if (dice) return `(${dice.emoji} shows ${dice.value})`
  if (game) return `(A game: ${game.title})`
  if (contact) return `(A contact: ${nameOf(contact)}, ${contact.phone_number})`
  return UNSEEN.some(kind => kind in message) ? '(Something that only Telegram can show)' : ''
}

const at = ({ latitude, longitude }: { latitude: number; longitude: number }) => `${latitude}, ${longitude}`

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
