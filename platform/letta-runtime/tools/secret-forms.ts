import { decoded } from '../../../ground/decoded.ts'

// What the value of a secret may look like in a text, and whether any other text would have it by chance.

/** A word, a number, or what mixes both in a way that people do: "GitHub", "oauth2", "4o", "01T10". */
const PLAIN =
  /^(?:\p{L}?[\p{Ll}\p{Lo}\p{M}]{0,14}(?:\p{Lu}\p{Ll}{2,14}){0,2}\d{0,4}|\p{Lu}{1,15}\d{0,4}|\d+(?:T\d+|\p{L}{0,2}))$/u

const hasRandomPiece = (text: string) => text.split(/[^\p{L}\p{M}\p{N}]+/u).some(piece => !PLAIN.test(piece))

/** A web or mail address up to the end of its host, which nobody chose for being hard to guess. */
const HOST = /^(?:[a-z]+:\/\/)?(?:[^\s:/@]+@)?(?:[\w-]+\.)+[a-z]{2,10}(?=[:/?]|$)/i

/** What addresses, paths, dates, names and settings are made without; or a password in an address. */
const SIGN = /[^\p{L}\p{M}\p{N}\s.,:;/\\@_+~?&=#%'-]|:[^/\s@]+@/u

const KEY = /passw|passphrase|pwd|kennwort|secret|token|credential|(?<![a-z])(?:pass|pw|pin|key)(?![a-z])/i

/** Of a secret that keeps somebody out, as its name says. */
export const isKey = (name: string) => KEY.test(name)

const SHORTEST = 7

/** Who somebody is elsewhere is no secret there, however it looks. */
const USER = /(?:^|_)(?:user(?:_?name)?|login|nick(?:name)?)$/i

/**
 * No text has it by chance: it is no word, number, date, address, path or setting. A password may be several words, or one
 * with a number or a sign.
 */
export function isUnmistakable(name: string, value: string): boolean {
  if (value.length < SHORTEST || USER.test(name)) return false
  const text = value.replace(HOST, '')
  const isPassword = isKey(name) && /\p{L}/u.test(value) && /\P{L}/u.test(value) && !/[/\\:@]|\.\p{L}/u.test(value)
  return hasRandomPiece(text) || SIGN.test(text) || isPassword
}

const escaped = (text: string, characters: RegExp) =>
  text.replace(characters, character => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`)

const HTML: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }

const longestFirst = (forms: string[]) =>
  [...new Set(forms.map(form => form.trim()))].sort((one, other) => other.length - one.length)

/** As programs print it: as it is, or in another program's writing. The longest first. */
export function formsOf(value: string): string[] {
  const json = JSON.stringify(value).slice(1, -1)
  const inAddress = encodeURIComponent(value.toWellFormed())
  const inStrictAddress = inAddress.replace(/[!'()*]/g, sign => `%${sign.charCodeAt(0).toString(16).toUpperCase()}`)
  return longestFirst([
    value,
    json,
    escaped(json, /[^\0-\x7f]/g),
    escaped(json, /[<>&]/g),
    // In quotes and without, as shells print them.
    value.replace(/[\\$`"]/g, '\\$&'),
    value.replaceAll("'", "'\\''"),
    // As YAML and source code write it between such signs.
    value.replaceAll("'", "''"),
    value.replace(/[\\']/g, '\\$&'),
    // Where a single one begins a variable, as for Docker.
    value.replaceAll('$', '$$$$'),
    value.replace(/[^\p{L}\p{N}@%+=:,./_-]/gu, '\\$&'),
    inAddress,
    inStrictAddress,
    inStrictAddress.replaceAll('%20', '+'),
    value.replace(/[&<>"']/g, sign => HTML[sign]!),
    ...inBase64(Buffer.from(value)),
  ])
}

/** What of it is shown alone, too. */
export function partsOf(value: string): string[] {
  // Keys are often kept in one line, and programs write them in several.
  const lines = value.split(/\n|\\n/)
  const ofKey = lines.length > 1 ? lines.filter(line => line.length > SHORTEST && hasRandomPiece(line)) : []
  return longestFirst([...ofKey, ...signInOf(value), ...valuesIn(value).flatMap(formsOf)])
}

/** Programs take single ones out of credentials that are JSON. Keys of several lines are told by these. */
const valuesIn = (json: string): string[] =>
  // Every text is passed as a whole: what stands between two of them is none.
  Array.from(json.matchAll(/(?:"([\w-]+)"\s*:\s*)?"((?:[^"\\\n]|\\.)*)"/g)).flatMap(([, name = '', written = '']) => {
    const value = written.replace(/\\(["/])/g, '$1')
    return !value.includes('\\') && isUnmistakable(name, value) ? value : []
  })

/** The password in an address, and as browsers send it; not one that is a common word. */
function signInOf(address: string): string[] {
  const [, name = '', written = ''] = /^[a-z][\w+.-]*:\/\/([^\s/:@]*):([^\s/@]+)@/i.exec(address) ?? []
  const password = decoded(written)
  if (!isUnmistakable('password', password)) return []
  return [written, ...formsOf(password), ...inBase64(Buffer.from(`${decoded(name)}:${password}`))]
}

/** Alone, and what is the same wherever it stands in a longer text. */
const inBase64 = (bytes: Buffer) => [
  bytes.toString('base64').replace(/=+$/, ''),
  ...[0, 1, 2].map(before => {
    const text = Buffer.concat([Buffer.alloc(before), bytes]).toString('base64')
    return text.slice(Math.ceil((before * 4) / 3), Math.floor(((before + bytes.length) * 4) / 3))
  }),
]
