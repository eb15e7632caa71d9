// What a connector points at. Its keys, its sign-in and its choice of tools belong to that, and to nothing else.
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { sha256 } from '../../system/sha256.ts'

type Target = Pick<StoredConnector, 'kind' | 'command' | 'args' | 'url' | 'transport' | 'preset'>

export const isWebAddress = (text: string) => /^https?:\/\//.test(text)

const isSse = (url: string) => /\/sse\/*$/.test(url)

export const transportOf = ({ transport, url = '' }: Target) => transport ?? (isSse(url) ? 'sse' : 'http')

/** The same text for the same target. */
export const targetDigest = (target: Target) =>
  sha256(
    JSON.stringify(
      target.kind === 'url'
        ? [target.preset ?? '', target.url, transportOf(target)]
        : [target.preset ?? '', target.command, target.args ?? []],
    ),
  ).slice(0, 16)

export function isSameTarget(a: Target, b: Target): boolean {
  if (a.kind !== b.kind || (a.preset ?? '') !== (b.preset ?? '')) return false
  if (a.kind === 'url') return a.url === b.url && transportOf(a) === transportOf(b)
  return a.command === b.command && JSON.stringify(a.args ?? []) === JSON.stringify(b.args ?? [])
}
