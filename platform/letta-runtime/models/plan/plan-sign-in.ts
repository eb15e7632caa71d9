// Signing in to a ChatGPT plan, and renewing that, as the library does it.
import { registerLazyOAuthFlows } from '@earendil-works/pi-ai/lazy-oauth'
import { openaiCodexProvider } from '@earendil-works/pi-ai/providers/openai-codex'
import type { PlanCredential } from '../connections/connections.ts'

const RENEWAL_LIMIT_MS = 20_000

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
  const credential = await flow.login({
    signal: new AbortController().signal,
    prompt: async () => 'device_code',
    notify(event) {
      if (event.type === 'device_code') show(event.verificationUri, event.userCode)
    },
  })
  return kept(credential)
}

/** No stop of a turn ends it: once the old token is spent, the new one must be heard. */
export const renewed = async (credential: PlanCredential) =>
  kept(await flow.refresh({ type: 'oauth', ...credential }, AbortSignal.timeout(RENEWAL_LIMIT_MS)))
