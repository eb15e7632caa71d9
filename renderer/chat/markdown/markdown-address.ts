// Which addresses of a Markdown text are let into the page.
import { defaultUrlTransform } from 'react-markdown'
import { buildValues } from '../../../bridge/build-values.ts'
import { isNameWithLine, isRelativePath } from '../../../bridge/relative-path.ts'

const PICTURE_DATA = /^data:image\/(?:png|jpe?g|gif|webp);base64,/i

/** A picture in a text can tell its sender that it was read, so it comes from known places only. */
function isKnownPicture(address: string, { gifMediaHost, lettaChatHost } = buildValues): boolean {
  if (PICTURE_DATA.test(address)) return true
  if (!/^https:\/\//i.test(address) || !URL.canParse(address)) return false
  const { host, pathname } = new URL(address)
  return (
    (gifMediaHost !== '' && host === gifMediaHost) ||
    (lettaChatHost !== '' && host === lettaChatHost && pathname.startsWith('/artifacts/'))
  )
}

/** The address to use, or empty text for one that isn't let in. */
export function markdownUrl(url: string, key: string, hosts = buildValues): string {
  const address = url.trim()
  if (key === 'src') return isKnownPicture(address, hosts) ? address : ''
  // Written as people say it, where a file's name would else stand.
  if (/^www\.[\w-]+\.\w/i.test(address)) return `https://${address}`
  const isFile = /^(?:file:\/\/|[a-z]:[/\\])/i.test(address) || isNameWithLine(address)
  return isFile ? address : defaultUrlTransform(address)
}

export type LinkKind = 'web' | 'letta-computer' | 'letta-chat' | 'file' | 'place'

/** What a click on a link is about: "web" is left to the desktop, a "place" is one in the same text. */
export function linkKind(address: string): LinkKind {
  if (/^#letta-computer(?![a-z0-9_])/i.test(address)) return 'letta-computer'
  const download = /letta-sandbox-download/i.test(address)
  if (/^https?:|^mailto:/i.test(address)) return 'web'
  if (/^#letta-/i.test(address) && !download) return 'letta-chat'
  if (download || /^(?:file:|[a-z]:[/\\]|\/)/i.test(address)) return 'file'
  if (address.startsWith('#')) return 'place'
  return isRelativePath(address) ? 'file' : 'web'
}
