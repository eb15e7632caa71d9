// A companion reads text and sees pictures; whatever else a server answers with becomes one of those, or nothing.
import type { ClientToolResult, ToolServerResult } from '#letta-client'
import { cutText } from '../../../ground/cut-text.ts'
import { errorCode } from '../../../ground/error-code.ts'
import { pictureType } from '../../../ground/files/picture-type.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { VoiceFolder } from '../voice/voice-folder.ts'

/** In characters. No model reads as much, and a chat whose file grew over 1 GB would have no backup any more. */
const LARGEST_ANSWER = 32_000_000
const TOO_LARGE = 'left out here: the answer is too large to keep.]'

type Item = ClientToolResult['content'][number]

const text = (text: string): Item => ({ type: 'text', text })
const textOr = (value: unknown, absent = '') => (typeof value === 'string' && value !== '' ? value : absent)

export async function toContent(items: ToolServerResult['content'], voices: VoiceFolder): Promise<Item[]> {
  const content: Item[] = []
  for (const item of items) {
    const mapped = await toItem(item, voices)
    if (mapped) content.push(mapped)
  }
  return content.length > 0 ? withinRoom(content) : [text('(no output)')]
}

function withinRoom(content: Item[]): Item[] {
  let room = LARGEST_ANSWER
  return content.map(item => {
    const { length } = item.type === 'text' ? item.text : item.data
    if (length <= room) {
      room -= length
      return item
    }
    if (item.type === 'image') return text(`[A picture is ${TOO_LARGE}`)
    const kept = cutText(item.text, room)
    room = 0
    return text(`${kept}\n[${(length - kept.length).toLocaleString('en')} more characters are ${TOO_LARGE}`)
  })
}

function toItem(item: ToolServerResult['content'][number], voices: VoiceFolder): Item | Promise<Item> | undefined {
  const data = textOr(item.data)
  if (item.type === 'text') return text(textOr(item.text))
  if (item.type === 'image' && data) return picture(data, textOr(item.mimeType, 'image/png'))
  if (item.type === 'audio' && data) return savedAudio(data, textOr(item.mimeType, 'audio/mpeg'), voices)
  if (item.type === 'resource' && isRecord(item.resource)) return resourceItem(item.resource, voices)
  return item.type === 'resource_link' ? addressItem(item.uri) : undefined
}

function resourceItem(resource: Record<string, unknown>, voices: VoiceFolder): Item | Promise<Item> | undefined {
  const blob = textOr(resource.blob)
  const mimeType = textOr(resource.mimeType)
  if (blob && mimeType.startsWith('audio/')) return savedAudio(blob, mimeType, voices)
  if (blob && mimeType.startsWith('image/')) return picture(blob, mimeType)
  return typeof resource.text === 'string' ? text(resource.text) : addressItem(resource.uri)
}

/** Not every server names the type that its picture has. */
const picture = (data: string, said: string): Item => ({
  type: 'image',
  data,
  mimeType: pictureType(Buffer.from(data.slice(0, 16), 'base64')) ?? said,
})

const addressItem = (uri: unknown) => (textOr(uri) ? text(textOr(uri)) : undefined)

/** The call has happened, whatever becomes of its audio: the rest of its result still counts. */
const savedAudio = (data: string, mimeType: string, voices: VoiceFolder): Promise<Item> =>
  voices.saveAudio(Buffer.from(data, 'base64'), mimeType).then(
    path => text(`Audio saved as: ${path}`),
    error => text(`The tool made audio, but Tallowmere couldn't save it (${errorCode(error) ?? messageOf(error)}).`),
  )
