/*
 * Serves schedule requests and puts the checks before the calls that could let a schedule fire.
 * Adding, changing, resuming and running now must pass the recovery fence of the companion, and a
 * conversation that is named must be writable. Listing, pausing and deleting go through without
 * these checks.
 */
import { LettaConnectionError } from '#letta-client'
import { Refusal } from '../../../bridge/refusal.ts'
import type { Handlers } from '../../../bridge/request.ts'
import type { scheduleRequests } from '../../../bridge/requests/schedules.ts'
import { assertWritableConversation } from '../../chat/writable.ts'
import type { Services } from '../services.ts'

const PERHAPS_ADDED =
  'The connection to Letta was lost before it answered, so this schedule may have been saved. See whether it is in the list before you save it again.'

type Needs = Pick<Services, 'live' | 'road' | 'schedules' | 'cloudSchedules'>

export function scheduleHandlers({ live, road, schedules, cloudSchedules }: Needs) {
  /** The runtime fires a schedule with all its tools, and knows nothing of recovery copies. */
  async function assertMayFire(id: string): Promise<void> {
    // An id without a companion passes, and the call that follows has to deal with it.
    const agentId = await schedules.companionOf(id)
    if (agentId) road.fences.assertRecoveryAutomationAdmission(agentId)
  }

  return {
    listSchedules: agentId => schedules.listSchedules(agentId),
    async addSchedule(input) {
      if (input.conversationId) await assertWritableConversation(live, input.conversationId)
      road.fences.assertRecoveryAutomationAdmission(input.agentId)
      // A lost connection leaves open whether the schedule was saved, so it becomes a refusal with
      // the outcome 'unknown' and a text that warns against saving twice. Other failures are
      // thrown on as they are.
      return schedules.addSchedule(input).catch(failure => {
        if (!(failure instanceof LettaConnectionError)) throw failure
        throw new Refusal(PERHAPS_ADDED, { outcome: 'unknown', cause: failure })
      })
    },
    // A patch without a conversation skips the first check, but the fence is asked for any patch,
    // whatever it changes.
    async updateSchedule(id, patch) {
      if (patch.conversationId) await assertWritableConversation(live, patch.conversationId)
      await assertMayFire(id)
      return schedules.updateSchedule(id, patch)
    },
    async setSchedulePaused(id, paused) {
      // Pausing can't make a schedule fire, so it is allowed for a fenced companion too. Resuming,
      // with paused false, is checked.
      if (!paused) await assertMayFire(id)
      return schedules.setSchedulePaused(id, paused)
    },
    async runScheduleNow(id) {
      await assertMayFire(id)
      return schedules.runScheduleNow(id)
    },
    deleteSchedule: id => schedules.deleteSchedule(id),
    listScheduleRuns: id => schedules.listScheduleRuns(id),
    listCloudSchedules: agentId => cloudSchedules.listCloudSchedules(agentId),
    listCloudScheduleRuns: (agentId, id) => cloudSchedules.listCloudScheduleRuns(agentId, id),
  } satisfies Handlers<typeof scheduleRequests>
}
