// What a connector was entrusted with. A server that refuses a request often quotes it.
import { existsSync } from 'node:fs'
import type { StoredConnector } from '../../settings/connector-settings.ts'

/** A part of a path as long as this is a key rather than a word. */
const SHORTEST_KEY_IN_PATH = 16
const KEY_OPTION = /^-[\w-]*(?:key|token|secret|password)(?:=(.*))?$/i

export function keysOf({ env = {}, headers = {}, oauth, url = '', args = [] }: StoredConnector): string[] {
  const keys = [
    // A variable that names a file is no secret, and a server's failure often makes no sense without it.
    ...Object.values(env).filter(value => !isPath(value)),
    // "Bearer abc" may come back as "abc".
    ...Object.values(headers).flatMap(value => [value, value.split(' ').at(-1)]),
    ...[oauth?.accessToken, oauth?.refreshToken, oauth?.clientSecret],
    ...[url, ...args, ...Object.values(env)].flatMap(keysInAddress),
    ...args.map((arg, at) => {
      const option = KEY_OPTION.exec(arg)
      return option ? (option[1] ?? args[at + 1]) : undefined
    }),
  ]
  return keys.filter(key => key !== undefined)
}

/** Also of a file that isn't there, as after a typo: that is what the failure is about. */
function isPath(text: string): boolean {
  const topFolder = /^(?:[a-z]:)?[\\/][^\\/]+/i.exec(text)?.[0]
  return /^(?:~\/|\\\\)/.test(text) || (topFolder !== undefined && existsSync(topFolder))
}

/** Many services hand out an address that has the key in it. */
function keysInAddress(text: string): string[] {
  const address = URL.parse(text)
  if (!address?.host) return []
  const { password, search, searchParams, pathname } = address
  const asWritten = search.split('&').map(pair => pair.slice(pair.indexOf('=') + 1))
  const inPath = pathname.split('/').filter(part => part.length >= SHORTEST_KEY_IN_PATH)
  return [password, ...searchParams.values(), ...asWritten, ...inPath]
}
