// What is typed into the form for any server, and the request that it makes.
import type { ConnectorInput } from '../../../bridge/requests/connectors.ts'
import type { CatalogEntry } from '../catalog/catalog.ts'

export interface Pair {
  key: string
  value: string
}

/** Both kinds keep their fields, so that a look at the other loses nothing. */
export interface ServerDraft {
  mode: 'manual' | 'json'
  kind: 'url' | 'command'
  name: string
  url: string
  transport: 'http' | 'sse'
  auth: 'none' | 'signin' | 'token' | 'headers'
  token: string
  headers: Pair[]
  commandLine: string
  env: Pair[]
  json: string
  /**
   * The id of the catalog entry that the form was opened with, absent for a server typed from
   * scratch.
   */
  preset?: string
}

/**
 * Headers start with one blank row, ready to type in, while variables start with none. The blank
 * row does no harm, since pairs without a name are left out of the request.
 */
export const firstDraft = (entry?: CatalogEntry): ServerDraft => ({
  mode: 'manual',
  kind: 'url',
  name: entry?.name ?? '',
  url: entry?.url ?? '',
  transport: 'http',
  auth: entry?.auth ?? 'none',
  token: '',
  headers: [{ key: '', value: '' }],
  commandLine: '',
  env: [],
  json: '',
  preset: entry?.id,
})

export const signsIn = ({ mode, kind, auth }: ServerDraft) => mode === 'manual' && kind === 'url' && auth === 'signin'

export function isReady({ mode, kind, json, url, commandLine }: ServerDraft): boolean {
  if (mode === 'json') return json.trim() !== ''
  return kind === 'url' ? /^https?:\/\/\S/.test(url.trim()) : commandLine.trim() !== ''
}

export function suggestedName({ kind, url, commandLine }: ServerDraft): string {
  if (kind === 'url')
    return (
      URL.parse(url)
        ?.hostname.replace(/^(www|mcp|api)\./, '')
        .split('.')[0] ?? ''
    )
  // Splitting always yields at least one piece, even for an empty command, so the assertion holds.
  const lastWord = commandLine.trim().split(/\s+/).at(-1)!
  return lastWord
    .replace(/\.(py|js|mjs|ts)$/, '')
    .split(/[\\/]/)
    .at(-1)!
}

/**
 * One line per pair. Names are trimmed and blank ones skipped, but values are kept exactly as
 * typed.
 */
const pairsText = (pairs: Pair[], separator: string) =>
  pairs.flatMap(({ key, value }) => (key.trim() ? `${key.trim()}${separator}${value}` : [])).join('\n')

/**
 * Only the fields of the chosen method count, so a token typed before switching to "none" is not
 * sent. "Bearer abc" and "abc" give the same header, and an empty token gives none.
 */
function headersText({ auth, token, headers }: ServerDraft): string {
  if (auth === 'headers') return pairsText(headers, ': ')
  // Instructions often show it behind that word.
  const key = auth === 'token' ? token.trim().replace(/^Bearer +/i, '') : ''
  return key && `Authorization: Bearer ${key}`
}

/**
 * The name falls back from what was typed to the suggestion and then to "Connector", so it is
 * never empty.
 */
export function inputOf(draft: ServerDraft, agentId: string): ConnectorInput {
  const { kind, commandLine, transport, preset } = draft
  const common = { kind, name: draft.name.trim() || suggestedName(draft) || 'Connector', agentIds: [agentId] }
  if (kind === 'command') return { ...common, commandLine, envText: pairsText(draft.env, '=') }
  return { ...common, url: draft.url.trim(), transport, headersText: headersText(draft), ...(preset && { preset }) }
}
