// How both processes recognise a ChatGPT plan, and which of its resets can be spent.
import type { GptResetCredit } from '../records/plan-usage.ts'
import type { ProviderSummary } from '../records/providers.ts'

/** In the runtime's catalogue, and in the account's. */
export const CHATGPT_PROVIDER_IDS = ['openai-codex-oauth', 'codex']
export const USUAL_PLAN_NAME = 'chatgpt-plus-pro'
export const CHATGPT_PROVIDER_NAMES = [USUAL_PLAN_NAME, 'openai-codex']

export const isChatGptProvider = ({ id, connections }: ProviderSummary) =>
  CHATGPT_PROVIDER_IDS.includes(id) || connections.some(({ name }) => CHATGPT_PROVIDER_NAMES.includes(name))

/** What expires first comes first. */
export function spendable(credits: GptResetCredit[], now: number): GptResetCredit[] {
  const end = ({ expiresAt }: GptResetCredit) => (expiresAt ? Date.parse(expiresAt) : Number.MAX_SAFE_INTEGER)
  return credits.filter(credit => credit.status === 'available' && end(credit) > now).sort((a, b) => end(a) - end(b))
}
