import type { RestorePlan } from '../../../../bridge/records/recovery.ts'
import type { NativeArchive } from '../../../backup/native/native-archive.ts'
import type { CapturedChat } from '../../conversion/captured-chat.ts'
import type { CloudConversionOptions } from '../../conversion/options.ts'
import type { NewCopy, SharedRepository } from '../destination.ts'

/** The compromises that the person accepts when chats are converted. */
export type ConversionChoices = Pick<
  CloudConversionOptions,
  'pictures' | 'unansweredCalls' | 'windowCalls' | 'excludeChats' | 'fallbacks'
>

/** A plan with all that it takes to carry it out. What may be large is read from the backup only when it is needed. */
export interface PreparedRestore {
  plan: RestorePlan
  config: Pick<NewCopy, 'name' | 'description' | 'systemPrompt' | 'model'>
  /** `path` is the one in the copy's memory. */
  files: { path: string; read(): Promise<Buffer> }[]
  /** What people sent through bots; `path` is that of the chat, then the name. */
  received: { path: string; read(): Promise<Buffer> }[]
  histories: { read(): Promise<Buffer> }[]
  shared: SharedRepository[]
  agentFile?: Buffer
  // At most one of these two:
  nativeArchive?: NativeArchive
  conversion?: { agent: Record<string, unknown>; chats: CapturedChat[] }
}
