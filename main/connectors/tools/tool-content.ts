// A companion reads text and sees pictures; whatever else a server answers with becomes one of those, or nothing.
import type { ClientToolResult, ToolServerResult } from '#letta-client'
import { errorCode } from '../../../ground/error-code.ts'
import { isRecord } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { VoiceFolder } from '../voice/voice-folder.ts'

type Item = ClientToolResult['content'][number]

const text = (text: string): Item => ({ type: 'text', text })
const textOr = (value: unknown, absent = '') => (typeof value === 'string' && value !== '' ? value : absent)

export async function toContent(items: ToolServerResult['content'], voices: VoiceFolder): Promise<Item[]> {
  const content: Item[] = []
  for (const item of items) {
    const mapped = await toItem(item, voices)
    if (mapped) content.push(mapped)
  }
  return content.length > 0 ? content : [text('(no output)')]
}

function toItem(item: ToolServerResult['content'][number], voices: VoiceFolder): Item | Promise<Item> | undefined {
  const data = textOr(item.data)
  if (item.type === 'text') return text(textOr(item.text))
  if (item.type === 'image' && data) return { type: 'image', data, mimeType: textOr(item.mimeType, 'image/png') }
  if (item.type === 'audio' && data) return savedAudio(data, textOr(item.mimeType, 'audio/mpeg'), voices)
  if (item.type === 'resource' && isRecord(item.resource)) return resourceItem(item.resource, voices)
  return item.type === 'resource_link' ? addressItem(item.uri) : undefined
}

function resourceItem(resource: Record<string, unknown>, voices: VoiceFolder): Item | Promise<Item> | undefined {
  const blob = textOr(resource.blob)
  const mimeType = textOr(resource.mimeType)
  if (blob && mimeType.startsWith('audio/')) return savedAudio(blob, mimeType, voices)
  if (blob && mimeType.startsWith('image/')) return { type: 'image', data: blob, mimeType }
  return typeof resource.text === 'string' ? text(resource.text) : addressItem(resource.uri)
}

const addressItem = (uri: unknown) => (textOr(uri) ? text(textOr(uri)) : undefined)

/** The call has happened, whatever becomes of its audio: the rest of its result still counts. */
const savedAudio = (data: string, mimeType: string, voices: VoiceFolder): Promise<Item> =>
  voices.saveAudio(Buffer.from(data, 'base64'), mimeType).then(
    path => text(`Audio saved as: ${path}`),
    error => text(`The tool made audio, but Tallowmere couldn't save it (${errorCode(error) ?? messageOf(error)}).`),
  )
