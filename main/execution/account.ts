// The account on Ruror Oviva, as this room calls it.
import { createRestClient, type RestCall } from '#letta-client'
import type { CloudLink } from '../live/cloud-link.ts'
import type { Live } from '../live/live.ts'

const LIMIT_MS = 10_000

/** One call, never repeated: only the caller knows whether asking twice does harm. */
export function callService<Reply = unknown>(
  link: CloudLink,
  method: string,
  path: string,
  call?: RestCall,
  fetch = globalThis.fetch,
): Promise<Reply> {
  const options = { apiKey: link.token(), baseUrl: link.baseUrl, maxRetries: 0, timeoutMs: LIMIT_MS, fetch }
  return createRestClient(options).request(method, path, call)
}

/** A path of the service with ids in it. */
export const servicePath = (parts: TemplateStringsArray, ...ids: string[]) =>
  String.raw({ raw: parts }, ...ids.map(encodeURIComponent))

/** The status with which a failed call was answered, if it was. */
export function statusOf(failure: unknown): number | undefined {
  const status = (failure as { status?: unknown } | null)?.status
  return typeof status === 'number' ? status : undefined
}

/** The service has said no, and nothing was done. After any other failure a write may have been done all the same. */
export function isRefusal(failure: unknown): boolean {
  const status = statusOf(failure) ?? 0
  return status >= 400 && status < 500 && status !== 408 && status !== 429
}

/** Changes when the settings lead to another account. */
export const currentAccount = ({ settings }: Pick<Live, 'settings'>) => settings.getSettings().connectionRevision

/** Gives whether account and connection are still those of this moment. */
export function accountCheck(live: Live): () => boolean {
  const link = live.connection.cloudLink
  const account = currentAccount(live)
  return () => live.connection.cloudLink === link && currentAccount(live) === account
}
