/*
 * Connects the page's schedule requests to two services: one for the application's own schedules,
 * one for those in the cloud. Most calls pass straight through.
 */
import type { Handlers } from '../../bridge/request.ts'
import type { scheduleRequests } from '../../bridge/requests/schedules.ts'
import { assertWritableConversation } from '../chat/writable.ts'
import type { Services } from './services.ts'

type Needs = Pick<Services, 'live' | 'schedules' | 'cloudSchedules'>

export const scheduleHandlers = ({ live, schedules, cloudSchedules }: Needs) =>
  ({
    listSchedules: agentId => schedules.listSchedules(agentId),
    async addSchedule(input) {
      // Awaited before the schedule is added: if the check rejects, nothing is stored. An input
      // that names no conversation skips it.
      if (input.conversationId) await assertWritableConversation(live, input.conversationId)
      return schedules.addSchedule(input)
    },
    async updateSchedule(id, patch) {
      // Only a conversation in the patch itself is checked, so a patch without one goes straight
      // to the update.
      if (patch.conversationId) await assertWritableConversation(live, patch.conversationId)
      return schedules.updateSchedule(id, patch)
    },
    setSchedulePaused: (id, paused) => schedules.setSchedulePaused(id, paused),
    runScheduleNow: id => schedules.runScheduleNow(id),
    deleteSchedule: id => schedules.deleteSchedule(id),
    listScheduleRuns: id => schedules.listScheduleRuns(id),
    listCloudSchedules: agentId => cloudSchedules.listCloudSchedules(agentId),
    listCloudScheduleRuns: (agentId, id) => cloudSchedules.listCloudScheduleRuns(agentId, id),
  }) satisfies Handlers<typeof scheduleRequests>
