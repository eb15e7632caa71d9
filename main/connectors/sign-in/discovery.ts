// Asks a tool server where its people sign in (RFC 9728), and that server how (RFC 8414, OpenID Connect Discovery).

import { isRecord } from '../../../ground/is-record.ts'
import type { Clock } from '../../system/clock.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { isBrowserUrl, isSameSite, withoutTrailingSlashes } from './addresses.ts'

const DISCOVERY_LIMIT_MS = 30_000

export interface ConnectorAuth {
  resource: string
  issuer: string
  authorizationEndpoint: string
  tokenEndpoint: string
  /** It takes the address of a document as a client's id, so Tallowmere needn't register. */
  clientIdDocuments: boolean
  scopes: string[]
}

/** Kept with a sign-in: its refresh token only ever goes back to where it came from. */
export const boundServer = ({ issuer, tokenEndpoint, resource }: ConnectorAuth) => ({ issuer, tokenEndpoint, resource })

export function discoverAuth(clock: Clock, address: string, cancel?: AbortSignal): Promise<ConnectorAuth | null> {
  return withTimeLimit(clock, DISCOVERY_LIMIT_MS, limit =>
    discover(address, cancel ? AbortSignal.any([limit, cancel]) : limit),
  )
}

async function discover(address: string, signal: AbortSignal): Promise<ConnectorAuth | null> {
  const url = new URL(address)
  const wellKnown = `${url.origin}/.well-known/oauth-protected-resource`
  const about = await firstDocument(
    [await namedMetadata(address, signal), `${wellKnown}${pathOf(url)}`, wellKnown],
    signal,
  )
  const resource = typeof about?.resource === 'string' ? about.resource : address
  // A token for another site's resource would be handed to this server.
  if (!isSameSite(resource, address)) return null

  const issuer = withoutTrailingSlashes(textsIn(about?.authorization_servers)[0] ?? url.origin)
  const issuerUrl = new URL(issuer)
  const places = [
    `${issuerUrl.origin}/.well-known/oauth-authorization-server${pathOf(issuerUrl)}`,
    `${issuerUrl.origin}/.well-known/openid-configuration${pathOf(issuerUrl)}`,
    `${issuer}/.well-known/openid-configuration`,
  ]
  const server = (await firstDocument(places, signal)) ?? {}
  const { authorization_endpoint: authorizationEndpoint, token_endpoint: tokenEndpoint } = server
  if (!isEndpoint(authorizationEndpoint) || !isEndpoint(tokenEndpoint)) return null
  const scopes = textsIn(about?.scopes_supported)
  return {
    resource,
    issuer,
    authorizationEndpoint,
    tokenEndpoint,
    clientIdDocuments: server.client_id_metadata_document_supported === true,
    scopes: scopes.length > 0 ? scopes : textsIn(server.scopes_supported),
  }
}

const pathOf = ({ pathname }: URL) => pathname.replace(/\/$/, '')
const isEndpoint = (value: unknown): value is string => typeof value === 'string' && isBrowserUrl(value)
const textsIn = (list: unknown) => (Array.isArray(list) ? list.filter(item => typeof item === 'string') : [])

/** A server that refuses a stranger may say where it is described. */
async function namedMetadata(address: string, signal: AbortSignal): Promise<string | undefined> {
  try {
    const response = await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' }),
      signal,
    })
    await response.body?.cancel()
    return /resource_metadata="([^"]+)"/.exec(response.headers.get('www-authenticate') ?? '')?.[1]
  } catch {
    return undefined
  }
}

async function firstDocument(places: (string | undefined)[], signal: AbortSignal) {
  for (const place of new Set(places)) {
    const document = place && (await readDocument(place, signal).catch(() => undefined))
    if (isRecord(document)) return document
  }
}

async function readDocument(address: string, signal: AbortSignal): Promise<unknown> {
  const response = await fetch(address, { headers: { Accept: 'application/json' }, signal })
  return response.ok ? response.json() : response.body?.cancel()
}
