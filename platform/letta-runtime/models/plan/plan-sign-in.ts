// Signing in to a ChatGPT plan, and renewing that, as the library does it.
import { setTimeout as wait } from 'node:timers/promises'
import { registerLazyOAuthFlows } from '@earendil-works/pi-ai/lazy-oauth'
import { openaiCodexProvider } from '@earendil-works/pi-ai/providers/openai-codex'
import type { PlanCredential } from '../connections/connections.ts'

const RENEWAL_LIMIT_MS = 20_000
/** Whoever closes their computer while they sign in leaves a question without an answer behind. */
const ANSWER_LIMIT_MS = 30_000

// Else it would look for its sign-ins in files beside the program.
registerLazyOAuthFlows()
const flow = openaiCodexProvider().auth.oauth!

const kept = ({ access, refresh, expires, accountId }: Awaited<ReturnType<typeof flow.login>>): PlanCredential => ({
  access,
  refresh,
  expires,
  accountId: String(accountId),
})

/** `show` is told where the person is to enter which code. */
export async function signInToPlan(show: (link: string, code: string) => void): Promise<PlanCredential> {
  const { fetch } = globalThis
  try {
    const credential = await flow.login({
      signal: new AbortController().signal,
      prompt: async () => 'device_code',
      notify(event) {
        if (event.type !== 'device_code') return
        // The library asks with no other, and takes each failure for the end of a code that is still good.
        globalThis.fetch = patient(fetch, event)
        show(event.verificationUri, event.userCode)
      },
    })
    return kept(credential)
  } finally {
    globalThis.fetch = fetch
  }
}

/** Asks again after a failure that passes, until the code has expired. */
function patient(fetch: typeof globalThis.fetch, code: { intervalSeconds?: number; expiresInSeconds?: number }) {
  const pause = 1_000 * Math.max(1, code.intervalSeconds ?? 5)
  const end = Date.now() + 1_000 * (code.expiresInSeconds ?? 900) - pause
  return async (input: string | URL | Request, init?: RequestInit): Promise<Response> => {
    for (;;) {
      try {
        const response = await fetch(input, { ...init, signal: AbortSignal.timeout(ANSWER_LIMIT_MS) })
        // Read here, since the answer may also break off halfway and be asked for again.
        const body = await response.text()
        if (response.status < 500 || Date.now() > end) return new Response(body || null, response)
      } catch (error) {
        if (Date.now() > end) throw error
      }
      await wait(pause)
    }
  }
}

/** No stop of a turn ends it: once the old token is spent, the new one must be heard. */
export const renewed = async (credential: PlanCredential) =>
  kept(await flow.refresh({ type: 'oauth', ...credential }, AbortSignal.timeout(RENEWAL_LIMIT_MS)))
