// The text form in which a person's message names the files, pictures and GIFs that go with it: written for the
// companion and for the row that the window shows at once, read back where the transcript shows the message.
import { readRuntimeNotice } from '../../ground/marks/runtime-notice.ts'
import { withinElements } from '../../ground/marks/within-elements.ts'
import type { Attachment } from '../records/chat.ts'

const GIF = /<sent-gif title="([^"]*)" url="([^"]*)" \/>/g
const FILE = /<attached-file name="([^"]*)">\n?([\s\S]*?)\n?<\/attached-file>/g
const IMAGE = /<attached-image name="([^"]*)" \/>/g

const replaceFiles = (text: string, change: (whole: string, name: string, body: string) => string) =>
  withinElements(text, '</attached-file>', closed => closed.replace(FILE, change))

/** As the value of an attribute, also in what the gateway writes. */
export const quoted = (value: string) =>
  `"${value.replaceAll('&', '&amp;').replaceAll('"', '&quot;').replaceAll('<', '&lt;')}"`

/** Each character is decoded once: what was written as "&amp;lt;" reads "&lt;". */
export const unquoted = (value: string) =>
  value.replaceAll('&lt;', '<').replaceAll('&quot;', '"').replaceAll('&amp;', '&')

/** Of a GIF the companion gets a picture of its frames, which the person never sees. */
export const GIF_FRAMES_NAME = 'gif-frames.jpg'

export const gifTag = (title: string, url: string) => `<sent-gif title=${quoted(title)} url=${quoted(url)} />`

/** The message as one text. A PDF has a body only once its text was read. */
export const messageText = (text: string, attachments: readonly Attachment[]): string =>
  [text.trim(), ...attachments.map(attachmentMarkup)].filter(piece => piece !== '').join('\n\n')

function attachmentMarkup(attachment: Attachment): string {
  const name = quoted(attachment.name.replace(/[\r\n]+/g, ' '))
  if (attachment.kind === 'image') return `<attached-image name=${name} />`
  const body = attachment.kind === 'text' ? attachment.text : ''
  return `<attached-file name=${name}>\n${body}\n</attached-file>`
}

export interface UserText {
  /** What the person wrote. */
  text: string
  files: { name: string; text: string }[]
  /** Their names. */
  images: string[]
  gifs: { title: string; url: string }[]
}

export function parseUserText(whole: string): UserText {
  const files: UserText['files'] = []
  const images: UserText['images'] = []
  const gifs: UserText['gifs'] = []
  // The files go first: what stands in one is not the message's own.
  const text = replaceFiles(whole, (_, name, body) => {
    files.push({ name: unquoted(name), text: body })
    return ''
  })
    .replace(GIF, (_, title: string, url: string) => {
      gifs.push({ title: unquoted(title), url: unquoted(url) })
      return ''
    })
    .replace(IMAGE, (_, name: string) => {
      images.push(unquoted(name))
      return ''
    })
    .trim()
  return { text, files, images, gifs }
}

/** The whole message in words, for where it is only quoted. */
export function inWords(whole: string): string {
  const { text, files, images, gifs } = parseUserText(whole)
  const pictures = images.filter(name => gifs.length === 0 || name !== GIF_FRAMES_NAME)
  return [
    text,
    ...gifs.map(({ title }) => `GIF: ${title}`),
    ...pictures.map(name => `(${name})`),
    ...files.map(({ name, text }) => `(${name}) ${text}`.trim()),
  ]
    .filter(piece => piece !== '')
    .join('\n')
}

/** The text with each GIF told in words. */
export const withNamedGifs = (text: string) => text.replace(GIF, (_, title: string) => `GIF: ${unquoted(title)}`)

/** For whoever looks for other markup: an attached log may hold any of it. */
export const withoutAttachedFiles = (text: string) => replaceFiles(text, () => '')

const CHANNEL_MESSAGE = /<channel-notification\b([^<>]*)>([\s\S]*?)<\/channel-notification>/g
const CHANNEL_FILE = /<attachment\b([^<>]*)>/g

const replaceChannelMessages = (text: string, change: (whole: string, about: string, body: string) => string) =>
  withinElements(text, '</channel-notification>', closed => closed.replace(CHANNEL_MESSAGE, change))

const attributeIn = (attributes: string, name: string) => new RegExp(`\\s${name}="([^"]*)"`).exec(attributes)?.[1]

/** Through which channel a message came, as the gateway names it; undefined for one that was written here. */
export function channelOf(text: string): string | undefined {
  let channel: string | undefined
  replaceChannelMessages(withoutAttachedFiles(text), (_, about) => {
    channel ??= attributeIn(about, 'source') || 'channel'
    return ''
  })
  return channel
}

/** The text with each message from Telegram or Discord told in words: who wrote, what, and the names of their files. */
export const withChannelWords = (text: string) =>
  replaceChannelMessages(text, (_, about, body) => {
    const words = body.replace(CHANNEL_FILE, (_, file: string) => `(${attributeIn(file, 'name') ?? 'a file'})`).trim()
    const sender = attributeIn(about, 'sender_name')
    return unquoted(sender ? `${sender}: ${words}` : words)
  })

/** What stands as the person's message, in words alone: theirs, a report's, or those of people on Telegram or Discord. */
export const messageWords = (whole: string) => withChannelWords(readRuntimeNotice(whole)?.words ?? inWords(whole))
