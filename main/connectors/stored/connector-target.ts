// What a connector points at. Its keys, its sign-in and its choice of tools belong to that, and to nothing else.
import type { StoredConnector } from '../../settings/connector-settings.ts'

type Target = Pick<StoredConnector, 'kind' | 'command' | 'args' | 'url' | 'transport' | 'preset'>

export const isWebAddress = (text: string) => /^https?:\/\//.test(text)

const isSse = (url: string) => /\/sse\/*$/.test(url)

export const transportOf = ({ transport, url = '' }: Target) => transport ?? (isSse(url) ? 'sse' : 'http')

export function isSameTarget(a: Target, b: Target): boolean {
  if (a.kind !== b.kind || (a.preset ?? '') !== (b.preset ?? '')) return false
  if (a.kind === 'url') return a.url === b.url && transportOf(a) === transportOf(b)
  return a.command === b.command && JSON.stringify(a.args ?? []) === JSON.stringify(b.args ?? [])
}
