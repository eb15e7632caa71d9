const PART = 1 << 16
/** The page has no such buffer, and looks at every character. */
const scratch = typeof Buffer === 'undefined' ? undefined : Buffer.allocUnsafe(PART)

/**
 * Whether a text holds only the characters of base64, in any order and number. Attachments have up to 28 million
 * characters and the application waits meanwhile: decoding takes a tenth of the time that a regular expression takes.
 * The decoder skips what it doesn't know, and then gives fewer bytes; only "-" and "_" it reads as well, and some
 * versions of Node read a letter outside ASCII by its lower byte.
 */
export function isBase64(data: string): boolean {
  if (data.includes('-') || data.includes('_')) return false
  for (let at = 0; at < data.length; at += PART) {
    const part = data.slice(at, at + PART)
    const complete = scratch?.write(part, 'base64') === part.length * 0.75 && Buffer.byteLength(part) === part.length
    if (!complete && /[^A-Za-z0-9+/=]/.test(part)) return false
  }
  return true
}
