import type { RowShape } from '../../backup/native/inspect-archive.ts'

/** How a chat was written and how the runtime read it back: ids and shapes, without a word of it. */
export interface NativeMismatch {
  conversationId: string
  expectedMessageIds: string[]
  runtimeMessageIds: string[]
  expectedActive: string[]
  runtimeActive: string[]
  rows: (RowShape & { id: string })[]
}

interface NativeDiagnostics {
  /** Files that the runtime read back wrongly are left for somebody to look into. */
  retainFailedStaging?: boolean
  onMismatch?(mismatch: NativeMismatch): unknown
}

let setting: NativeDiagnostics = {}

export const nativeDiagnostics = () => setting

/** Holds for the whole process. */
export function configureNativeDiagnostics(options: NativeDiagnostics): void {
  setting = { ...options }
}
