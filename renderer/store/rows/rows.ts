import type { ReasoningEffort } from '../../../bridge/records/agents.ts'
import type { Attachment, ChatRow, UserRow } from '../../../bridge/records/chat.ts'

export interface RowImage {
  name: string
  mediaType: string
  data: string
}

/** What a person wrote, with what they picked for it. */
export interface UnsentMessage {
  text: string
  attachments: Attachment[]
  /** Picked for it. Else it works in the folder that its chat has when it goes out, which may be at another place by then. */
  cwd?: string
  model?: string
  reasoningEffort?: ReasoningEffort
}

/** A row as the window shows it: a message may stand there before the main process has told of it. */
export type ShownRow = Exclude<ChatRow, UserRow> | ShownUserRow

export interface ShownUserRow extends UserRow {
  optimistic?: true
  /** Of an optimistic row, the pictures that go with the message. */
  images?: RowImage[]
  /** Of an optimistic row, what the person wrote. */
  message?: UnsentMessage
  /** Of an optimistic row: its turn has failed, and no page has told yet whether it arrived. */
  inDoubt?: true
}

export const isInDoubt = (row: ShownRow): row is ShownUserRow & Required<Pick<ShownUserRow, 'message' | 'otid'>> =>
  row.kind === 'user' && row.inDoubt === true

export type ToolRow = Extract<ChatRow, { kind: 'tool_call' }>
