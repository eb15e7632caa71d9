import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import type { DiscordChatTargets } from '../../../settings/channel-settings.ts'
import type { Stage } from '../journal/handover-adapter.ts'
import type { BotId, LiveSystem } from '../live-system.ts'
import type { Binding, HandoverPlan } from '../planning/handover-plan.ts'

/** One change of the live system, small enough to be read back. */
export type HandoverMutation =
  | { kind: 'fence'; agentId: string; fenced: boolean; manualOnly?: boolean }
  | { kind: 'select'; agentId: string }
  | { kind: 'schedule'; id: string; paused: boolean }
  | { kind: 'stage-schedule'; sourceId: string }
  | { kind: 'copy-schedule-state'; sourceId: string; paused: boolean }
  | { kind: 'configure-schedule'; sourceId: string }
  | ({ kind: 'account'; running: boolean } & BotId)
  | ({ kind: 'binding' } & BotId & Binding)
  | ({ kind: 'route'; chatId: string } & BotId & Binding)
  // Only in a rollback:
  | ({ kind: 'remove-route'; chatId: string; forgetPerson: boolean } & BotId)
  | ({ kind: 'discord-chats'; targets: DiscordChatTargets } & BotId)

export type MutationOf<Kind> = Extract<HandoverMutation, { kind: Kind }>

/** What the mutations of one step are built from, carried out on and read back from. */
export interface StepContext {
  system: LiveSystem
  receipt: RecoveryReceipt
  plan: HandoverPlan
  stage: Stage
}
