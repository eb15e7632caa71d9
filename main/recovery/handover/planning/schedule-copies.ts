// A schedule can't be made paused. So its copy is first made for a day that never comes, then paused, and only then
// given its real time.
import type { RecoveryReceipt } from '../../../../bridge/records/recovery.ts'
import { markedName, markOf } from '../../../schedules/copy-mark.ts'
import { runtimeFields } from '../../../schedules/schedule-fields.ts'
import type { Fields } from '../whole-fields.ts'
import type { HandoverPlan } from './handover-plan.ts'

export const INERT_SCHEDULE = {
  cron: '0 0 1 1 *',
  recurring: false,
  scheduled_for: '9999-01-01T00:00:00.000Z',
  timezone: 'UTC',
  prompt: 'Inactive recovery schedule; do not run.',
}

/** Ends the name of a schedule's copy, which is known by it alone. */
const marker = (receipt: RecoveryReceipt, sourceId: string) => `Recovery ${receipt.id}/${sourceId}`

export const isCopyOf = (receipt: RecoveryReceipt, sourceId: string) => (task: Fields) =>
  markOf(task.name) === marker(receipt, sourceId)

/** The copy's fields, as the runtime names them. */
export function scheduleConfig(receipt: RecoveryReceipt, plan: HandoverPlan, sourceId: string) {
  const copy = plan.scheduleCopies.find(copy => copy.sourceId === sourceId)
  if (!copy) throw new Error('Recovery schedule mapping missing')
  const name = markedName(copy.config.name, marker(receipt, sourceId))
  return runtimeFields({ ...copy.config, name, conversationId: copy.conversationId })
}

export const hasFields = (task: Fields, fields: Fields) =>
  Object.entries(fields).every(([name, value]) => (task[name] ?? null) === value)

/** `tasks` are those that the runtime lists for the recovery copy. */
export function findCopy(receipt: RecoveryReceipt, tasks: Fields[], sourceId: string): Fields | undefined {
  const [task, ...others] = tasks.filter(isCopyOf(receipt, sourceId))
  if (task && (others.length > 0 || task.agent_id !== receipt.target.agentId || typeof task.id !== 'string')) {
    throw new Error('Ambiguous recovery schedule ownership')
  }
  return task
}

/** Neither fired nor cancelled: it can still be paused and resumed. */
export const isPending = (task: Fields | undefined) => task?.status === 'active' || task?.status === 'paused'
