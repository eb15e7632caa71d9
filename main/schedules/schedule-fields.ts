import type { ScheduleInput } from '../../bridge/requests/schedules.ts'

/** What is given for a schedule, with the runtime's name for it. A field that is missing here would be lost. */
const RUNTIME_NAMES = {
  agentId: 'agent_id',
  conversationId: 'conversation_id',
  name: 'name',
  description: 'description',
  cron: 'cron',
  timezone: 'timezone',
  recurring: 'recurring',
  prompt: 'prompt',
  scheduledFor: 'scheduled_for',
} as const satisfies Record<keyof ScheduleInput, string>

type RuntimeFields = { [Name in keyof ScheduleInput as (typeof RUNTIME_NAMES)[Name]]?: ScheduleInput[Name] }

/** The fields under the runtime's names. What is undefined is left out, so that a change doesn't touch it. */
export function runtimeFields(fields: Partial<ScheduleInput>): RuntimeFields {
  const names = Object.entries(RUNTIME_NAMES) as [keyof ScheduleInput, string][]
  return Object.fromEntries(
    names.map(([name, theirs]) => [theirs, fields[name]]).filter(([, value]) => value !== undefined),
  )
}
