// What the runtime, and the gateway of the channels, put into a conversation as a user's message.
import { parseUserText, unquoted, withoutAttachedFiles } from '../../bridge/chat/message-markup.ts'
import { savedAudio } from './media/found-audio.ts'

export interface ChannelAttachment {
  /** As the channel calls it; "image", "photo", "video", "voice" and "audio" are known. */
  kind: string
  name: string
  /** On the computer where the bot runs. */
  path?: string
  mimeType?: string
  size?: number
}

export interface ChannelMessage {
  source: string
  sender?: string
  text: string
  attachments: ChannelAttachment[]
}

export interface TaskNotification {
  status: string
  summary: string
  result: string
  toolName?: string
  image?: string
  audio?: string
}

export interface SkillContent {
  name: string
  content: string
  /** What stands after the skill. */
  rest: string
}

const CHANNEL = 'channel-notification'
const TASK = 'task-notification'

/** Each block of an element from its tag to the nearest closing one, with its attributes. */
function blocksOf(text: string, element: string): { attributes: string; body: string }[] {
  const blocks: { attributes: string; body: string }[] = []
  const opening = new RegExp(`<${element}(?![\\w-])`, 'g')
  while (opening.exec(text)) {
    const tagEnd = text.indexOf('>', opening.lastIndex)
    const end = tagEnd === -1 ? -1 : text.indexOf(`</${element}>`, tagEnd)
    if (end === -1) break
    const body = text.slice(tagEnd + 1, end).replace(/^\r?\n|\r?\n$/g, '')
    blocks.push({ attributes: text.slice(opening.lastIndex, tagEnd), body })
    opening.lastIndex = end
  }
  return blocks
}

const attribute = (attributes: string, name: string) => new RegExp(`\\b${name}="([^"]*)"`).exec(attributes)?.[1]

export function parseChannelMessages(whole: string): ChannelMessage[] {
  if (!whole.includes(`<${CHANNEL}`)) return []
  return blocksOf(withoutAttachedFiles(whole), CHANNEL).map(({ attributes, body }) => {
    const sender = unquoted(attribute(attributes, 'sender_name') ?? '')
    const attachments: ChannelAttachment[] = []
    const text = body.replace(/<attachment(?![\w-])([^<>]*)>/g, (_, attributes: string) => {
      attachments.push(channelAttachment(attributes))
      return ''
    })
    return {
      source: unquoted(attribute(attributes, 'source') ?? 'channel'),
      ...(sender && { sender }),
      text: unquoted(text).trim(),
      attachments,
    }
  })
}

function channelAttachment(attributes: string): ChannelAttachment {
  const path = unquoted(attribute(attributes, 'local_path') ?? '')
  const name = attribute(attributes, 'name')
  const mimeType = attribute(attributes, 'mime_type')
  const size = Number(attribute(attributes, 'size_bytes'))
  return {
    kind: attribute(attributes, 'kind') ?? 'file',
    name: name === undefined ? path.split(/[/\\]/).pop() || 'attachment' : unquoted(name),
    ...(path && { path }),
    ...(mimeType && { mimeType }),
    ...(Number.isFinite(size) && size > 0 && { size }),
  }
}

const field = (body: string, name: string) => {
  const content = blocksOf(body, name)[0]?.body.trim() ?? ''
  return unquoted(content.replaceAll('&gt;', '>').replaceAll('&apos;', "'"))
}

/** The picture that a tool says it saved. */
export function savedImage(result: string): string | undefined {
  for (const line of result.split('\n')) {
    const path = /image saved as: (.*)/i.exec(line)?.[1]?.trim()
    if (path && /\.(?:png|jpe?g|webp)$/i.test(path)) return path
  }
  return undefined
}

export function parseTaskNotifications(whole: string): TaskNotification[] {
  if (!whole.includes(`<${TASK}>`)) return []
  return blocksOf(withoutAttachedFiles(whole), TASK).flatMap(({ attributes, body }) => {
    if (attributes) return []
    const summary = field(body, 'summary')
    const result = field(body, 'result')
    const toolName = /^External tool (\S+)\s/.exec(summary)?.[1]
    const image = savedImage(result)
    const audio = savedAudio(result)
    return {
      status: field(body, 'status'),
      summary,
      result,
      ...(toolName && { toolName }),
      ...(image && { image }),
      ...(audio && { audio }),
    }
  })
}

/** The text without the blocks of an element. */
function besideBlocks(text: string, element: string): string {
  const closing = `</${element}>`
  const opening = new RegExp(`<${element}(?![\\w-])`)
  const pieces = text.split(closing)
  const last = pieces.pop()
  return (
    pieces.map(piece => (opening.test(piece) ? piece.slice(0, piece.search(opening)) : piece + closing)).join('') + last
  )
}

/**
 * Whether somebody has written words of their own around such blocks, to ask what they mean. What the runtime writes begins
 * with them, and has no id of a sender.
 */
export function quotesNotifications({ text, otid }: { text: string; otid?: string }): boolean {
  if (!text.includes(`</${TASK}>`) && !text.includes(`</${CHANNEL}>`)) return false
  const words = parseUserText([TASK, CHANNEL].reduce(besideBlocks, text)).text
  return words !== '' && (otid !== undefined || !/^\s*<(?:task|channel)-notification(?![\w-])/.test(text))
}

const SKILL_END = '</skill_content>'

/** The runtime puts a loaded skill at the start of a message. */
export function parseSkillContent(text: string): SkillContent | undefined {
  const opening = /^\s*<skill_content\s+name="([^"]*)"\s*>\r?\n?/.exec(text)
  if (!opening) return
  const end = text.indexOf(SKILL_END, opening[0].length)
  if (end === -1) return
  const name = opening[1]!.replaceAll('&quot;', '"').replaceAll('&lt;', '<').replaceAll('&gt;', '>')
  return {
    name: name.replaceAll('&amp;', '&'),
    content: text.slice(opening[0].length, end).replace(/\r?\n$/, ''),
    rest: text.slice(end + SKILL_END.length).trim(),
  }
}

/** Text by which earlier versions steered a conversation, when that is all there is. */
export const isSystemAlert = (text: string) => /^<system-alert>[^<>]*<\/system-alert>$/.test(text.trim())
