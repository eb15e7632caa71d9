/** Lets a history page know that live events overtook it, and which turns are known from history alone. */
export class TurnCounts {
  #changes = new Map<string, number>()
  #fromHistory = new Set<string>()

  /** A turn began here, ended or was let go. */
  noteTurnChange(conversationId: string): void {
    this.#changes.set(conversationId, (this.#changes.get(conversationId) ?? 0) + 1)
    this.#fromHistory.delete(conversationId)
  }

  /** Differs once anything has happened since the last time it was asked. */
  turnChanges(conversationId: string, running: boolean): string {
    return `${this.#changes.get(conversationId) ?? 0}:${running ? 1 : 0}`
  }

  learnedFromHistory(conversationId: string): void {
    this.#fromHistory.add(conversationId)
  }

  /** True once for a turn that only history had told of. */
  endedInHistory(conversationId: string): boolean {
    return this.#fromHistory.delete(conversationId)
  }
}
