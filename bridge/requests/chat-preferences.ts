import { z } from 'zod'
import { request } from '../request.ts'
import { bool } from '../rules.ts'

export interface ChatPreference {
  pinned: boolean
  starred: boolean
  icon: string | null
  /** Milliseconds since the epoch. */
  pinnedAt: number | null
}

export interface ChatPreferencesView {
  scope: string
  revision: number
  /** By conversation id. */
  items: Record<string, ChatPreference>
}

/** These ids become keys of a stored record. */
const key = z
  .string()
  .min(1)
  .max(200)
  .refine(value => value !== '__proto__')
const agentId = key
const chatId = key
const expected = z.string().min(1).max(200)

const patch = z.strictObject({
  pinned: bool.optional(),
  starred: bool.optional(),
  icon: z.string().min(1).max(64).nullable().optional(),
})

export type ChatPreferencePatch = z.output<typeof patch>

export const chatPreferenceRequests = {
  /** The second argument is the connection revision that the window last saw. */
  getChatPreferences: request<ChatPreferencesView>().with(agentId, expected),
  /** The third argument is the scope of the view that the window holds. */
  setChatPreference: request<ChatPreferencesView>().with(agentId, chatId, expected, patch),
}
