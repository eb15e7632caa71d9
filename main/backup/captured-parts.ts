// What the readers of a companion hand to a capture beside its chats and its memory.

export interface CaptureArtifact {
  path: string
  kind: string
  bytes?: Uint8Array
  error?: string
  /** Files that belong to it, read and stored one at a time. When one can't be read, the snapshot gets none of it. */
  parts?: { path: string; kind: string; read(): Promise<Uint8Array>; release?(bytes: Uint8Array): void }[]
}

export interface ExtrasSection {
  items: unknown[]
  error?: string
  limitation?: string
}
