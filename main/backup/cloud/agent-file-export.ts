/*
 * Fetches the export of one companion or one of its chats, and turns it into bytes to store with a
 * manifest that describes them. captureAgentFile asks the client, storedExport sanitizes and
 * hashes the answer, and the agent id in it is checked before anything is returned. A failed
 * capture ends in a category of AgentFileCaptureError, from which agentFileCaptureFailure makes
 * the note. comparableExport stands apart and only makes two exports comparable.
 */
import { isRecord } from '../../../ground/is-record.ts'
import { sha256 } from '../../system/sha256.ts'
import { canonical } from '../digests.ts'
import { causesOf, failureStatus, isConnectionFailure, isTimeout } from '../source-error.ts'
import { withoutFields } from '../values.ts'
import { sanitizeAgentFile, validateAgentFile } from './agent-file.ts'
import { inThreadWhenLarge } from './agent-file-thread.ts'
import type { AgentFileClient } from './cloud-rest.ts'

/**
 * Fixed texts, used for both the error and the note, so an error carries its category and status
 * but not the server's own words.
 */
const MESSAGES = {
  'not-found': 'Export not found (HTTP 404); resource availability and export support are unknown.',
  unsupported:
    "Ruror Oviva doesn't offer this export (the address isn't served), for any companion. This is expected: chats, memory and settings are backed up separately.",
  authentication: 'Export authentication or authorization failed.',
  timeout: 'Export request timed out.',
  transport: 'Export transport failed.',
  'request-failed': 'Export request failed.',
  'malformed-response': 'Export returned malformed JSON or an unexpected response type.',
  'schema-validation': 'Export failed the supported AgentFile schema validation.',
  'source-identity': 'Exported agent identity does not match the requested source.',
}

type Category = keyof typeof MESSAGES

export class AgentFileCaptureError extends Error {
  readonly category: Category
  readonly status: number | undefined

  constructor(category: Category, status?: unknown) {
    super(MESSAGES[category])
    this.category = category
    this.status = failureStatus(status)
  }
}

export interface AgentFileProvenance {
  sourceAgentId: string
  /** Null for the main chat. */
  conversationId: string | null
  /** Of the stored bytes. */
  sha256: string
  /**
   * Of the text before sanitizing, so it differs from `sha256` as soon as sanitizing changes
   * anything.
   */
  originalSha256: string
  contextMessageCount: number
  exportedMessageCount: number
  /**
   * This and the next two are constants set for each capture, not results of a check made here.
   */
  historyCoverage: 'unproven'
  contextCoverage: 'exported-ids-resolve'
  otherConversations: 'archived-only'
  quarantined: Record<string, unknown>
}

/**
 * The status is judged first, and the chain of causes only where no status decided. A 504 is a
 * timeout; a 503 whose causes show no timeout, broken connection or SyntaxError stays
 * `request-failed`.
 */
export function captureRequestError(error: unknown): AgentFileCaptureError {
  const { status, message, error: said } = (error ?? {}) as { status?: unknown; message?: unknown; error?: unknown }
  const chain = causesOf(error)
  let category: Category = 'request-failed'
  if (status === 404) {
    // A 404 counts as `unsupported` only when its text names the export route as one that can't be
    // served. Missing fields read as "undefined" here and don't match, which leaves `not-found`.
    category = /Cannot GET \/v1\/agents\/[^/\s]+\/export/.test(`${message} ${said}`) ? 'unsupported' : 'not-found'
  } else if (status === 401 || status === 403) category = 'authentication'
  else if (status === 408 || status === 504 || chain.some(isTimeout)) category = 'timeout'
  else if (chain.some(isConnectionFailure)) category = 'transport'
  else if (chain.some(link => link instanceof SyntaxError)) category = 'malformed-response'
  return new AgentFileCaptureError(category, status)
}

/** The note for an export that failed. */
export function agentFileCaptureFailure(error: unknown): string {
  const category = error instanceof AgentFileCaptureError ? error.category : 'request-failed'
  const status = failureStatus((error as { status?: unknown } | null)?.status)
  // The `not-found` text has its number already, and `unsupported` is shown without one. A 403
  // gives "[authentication] (HTTP 403)".
  const http = status && category !== 'not-found' && category !== 'unsupported' ? ` (HTTP ${status})` : ''
  return `Raw Cloud context export unavailable [${category}]${http}: ${MESSAGES[category]} No history was replayed.`
}

/** The text of what an export answered. */
export function exportedText(answer: unknown): string {
  const value = answer instanceof Uint8Array ? JSON.parse(new TextDecoder().decode(answer)) : answer
  if (typeof value === 'string') return value
  if (isRecord(value)) return JSON.stringify(value)
  // Has to be a SyntaxError, like that of JSON.parse: captureAgentFile tells a malformed response
  // from a failed schema by that name.
  throw new SyntaxError('The export is neither a text nor an object.')
}

/** An export as a text that is the same for as long as its companion is: without the time at which it was made. */
export const comparableExport = (answer: unknown) => ({
  bytes: Buffer.from(canonical(withoutFields(validateAgentFile(exportedText(answer)), ['created_at']))),
})

/** What is stored of an export's answer, and what is to say of it. */
export function storedExport(answer: unknown) {
  const text = exportedText(answer)
  const { bytes, quarantined, original } = sanitizeAgentFile(text)
  // The id and the counts come from the original, while the bytes that get stored are the
  // sanitized ones.
  const [agent] = original.agents
  const found = {
    sha256: sha256(bytes),
    originalSha256: sha256(text),
    contextMessageCount: agent.in_context_message_ids.length,
    exportedMessageCount: agent.messages.length,
  }
  return { agentId: agent.id, bytes, found, quarantined }
}

/** Fails with an `AgentFileCaptureError`, and nothing else. */
export async function captureAgentFile(
  client: Pick<AgentFileClient, 'exportFile'>,
  sourceAgentId: string,
  conversationId?: string,
): Promise<{ bytes: Buffer; manifest: AgentFileProvenance }> {
  const answer = await client.exportFile(sourceAgentId, conversationId, { unparsed: true }).catch(error => {
    throw captureRequestError(error)
  })
  const { agentId, bytes, found, quarantined } = await inThreadWhenLarge('storedExport', storedExport, answer).catch(
    error => {
      throw new AgentFileCaptureError(error.name === 'SyntaxError' ? 'malformed-response' : 'schema-validation')
    },
  )
  // The answer names its own agent, so an export of another companion is refused here, before a
  // manifest says that it came from this one.
  if (agentId !== sourceAgentId) throw new AgentFileCaptureError('source-identity')
  const manifest: AgentFileProvenance = {
    sourceAgentId,
    conversationId: conversationId ?? null,
    ...found,
    historyCoverage: 'unproven',
    contextCoverage: 'exported-ids-resolve',
    otherConversations: 'archived-only',
    quarantined,
  }
  // From a thread they come as plain bytes.
  return { bytes: Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length), manifest }
}
