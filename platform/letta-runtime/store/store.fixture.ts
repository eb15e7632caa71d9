/*
 * Opens local stores with a predictable clock and one known managed prompt, and builds minimal
 * messages to put in them.
 */
import { join } from 'node:path'
import { type LocalStoreOptions, openLocalStore } from './local-store.ts'
import type { AssistantMessage, Store, UserMessage } from './store.ts'

export const MANAGED_PROMPT = 'You are a companion.'

/** A store in a home of its own; opening the same home again is a restart. */
export function openStore(home: string, options: Partial<LocalStoreOptions> = {}): Store {
  let time = Date.parse('2026-01-01T00:00:00Z')
  return openLocalStore({
    folder: join(home, 'lc-local-backend'),
    home,
    managedPrompts: [MANAGED_PROMPT],
    owner: true,
    // Each reading is a second later, the first 00:00:01; reopening a home starts the clock again.
    now: () => (time += 1000),
    // Unless `options` brings its own `warn`, a warning throws where it is raised.
    warn: message => {
      throw new Error(message)
    },
    ...options,
  })
}

/**
 * `said('a')` has the text "a" and the otid "sent-a".
 */
export function said(id: string, text = id): UserMessage {
  return { id, role: 'user', content: text, timestamp: 1, otid: `sent-${id}` }
}

export function answered(id: string, content: AssistantMessage['content']): AssistantMessage {
  return {
    id,
    role: 'assistant',
    content,
    timestamp: 2,
    api: 'script',
    provider: 'built-in',
    model: 'built-in/one',
    usage: {},
    stopReason: 'stop',
  }
}
