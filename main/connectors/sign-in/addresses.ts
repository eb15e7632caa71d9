// Which addresses a sign-in may lead to.
import { isIP } from 'node:net'
import { sha256 } from '../../system/sha256.ts'

const LOOPBACK = ['localhost', '127.0.0.1', '[::1]']
/** Under a country's two letters, these are shared by everybody: co.uk, com.au. */
const SECOND_LEVELS = ['co', 'com', 'net', 'org', 'gov', 'ac', 'edu', 'ne', 'or']

export function isBrowserUrl(text: string): boolean {
  const url = URL.parse(text)
  if (!url || url.username || url.password) return false
  return url.protocol === 'https:' || (url.protocol === 'http:' && LOOPBACK.includes(url.hostname))
}

function siteOf({ hostname }: URL): string {
  const host = hostname.toLowerCase().replace(/\.$/, '')
  if (isIP(host)) return host
  const labels = host.split('.')
  const isUnderCountry = labels.at(-1)!.length === 2 && SECOND_LEVELS.includes(labels.at(-2) ?? '')
  return labels.slice(isUnderCountry ? -3 : -2).join('.')
}

/** What is no address is on no site. */
export function isSameSite(a: string, b: string): boolean {
  const [one, other] = [URL.parse(a), URL.parse(b)]
  return one !== null && other !== null && siteOf(one) === siteOf(other)
}

/** A service may send a person to the host of their region. */
export function regionalUrl(address: string, resource: string): string {
  if (!isSameSite(address, resource)) return address
  const url = new URL(address)
  const { host, hostname, port } = new URL(resource)
  return host === url.host ? address : Object.assign(url, { hostname, port }).href
}

export const withoutTrailingSlashes = (text: string) => text.replace(/(?<!\/)\/+$/, '')

/** Under this key an earlier version kept a connector's sign-in. */
export function savedSignInKey(name: string, address: string): string {
  const url = URL.parse(address)
  const written = url?.pathname === '/' ? url.href.replace(/^(\w+:\/\/[^/]*)\//, '$1') : (url?.href ?? address)
  return `mcp-oauth-${sha256(`tallowmere\0${name}\0${written}`).slice(0, 32)}`
}
