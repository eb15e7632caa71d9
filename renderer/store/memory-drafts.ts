// A memory file's unsaved text lies in the window's storage, one for each companion.

const memoryDraftKey = (agentId: string) => `tallowmere:memoryDraft:${agentId}`

/** What a full storage refused: it lasts as long as the window. */
const refused = new Map<string, string>()

export function storedMemoryDraft(agentId: string): string | null {
  try {
    return refused.get(agentId) ?? localStorage.getItem(memoryDraftKey(agentId))
  } catch {
    return null
  }
}

/** Null removes what was stored. */
export function storeMemoryDraft(agentId: string, text: string | null): void {
  refused.delete(agentId)
  try {
    // First, so that an older draft doesn't come back in place of one that didn't fit.
    localStorage.removeItem(memoryDraftKey(agentId))
    if (text !== null) localStorage.setItem(memoryDraftKey(agentId), text)
  } catch {
    if (text !== null) refused.set(agentId, text)
  }
}
