// What is typed in a form and not saved yet lies in the window's storage, each text under a name of its own.

const PREFIX = 'tallowmere:draft:'

/** A companion's drafts go with it. */
export const draftKey = (name: string, agentId: string | null = null) => `${PREFIX}${agentId ?? ''}:${name}`

/** What is answered so far of a companion's questions. */
export const answerKey = (requestId: string) => draftKey(`answer ${requestId}`)

/** What a full storage refused: it lasts as long as the window. */
const refused = new Map<string, string>()
const listeners = new Set<() => void>()

export function onDraftChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function storedDraft(key: string): string | null {
  try {
    return refused.get(key) ?? localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Null removes what was stored. */
export function storeDraft(key: string, text: string | null): void {
  refused.delete(key)
  try {
    // First, so that an older draft doesn't come back in place of one that didn't fit.
    localStorage.removeItem(key)
    if (text !== null) localStorage.setItem(key, text)
  } catch {
    if (text !== null) refused.set(key, text)
  }
  for (const listener of listeners) listener()
}

export function forgetDraftsOf(agentId: string): void {
  const keys = [
    ...refused.keys(),
    ...Array.from({ length: localStorage.length }, (_, at) => localStorage.key(at) ?? ''),
  ]
  for (const key of keys) if (key.startsWith(draftKey('', agentId))) storeDraft(key, null)
}
