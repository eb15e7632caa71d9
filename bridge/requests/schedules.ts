import { z } from 'zod'
import { read, request } from '../request.ts'
import { agentId, bool, chatId, id, text, trimmed } from '../rules.ts'

/**
 * Backups keep it as it is, and a handover compares the source with its backup. So a new field is optional, and left out
 * where a schedule has none: otherwise no copy of an older backup could take over.
 */
export interface Schedule {
  id: string
  agentId: string
  /** "default" for the companion's main chat. */
  conversationId: string | null
  name: string
  description: string
  cron: string
  timezone: string
  recurring: boolean
  prompt: string
  status: string
  scheduledFor: string | null
  lastRunAt: string | null
  lastRunOutcome: string | null
  lastRunError: string | null
  fireCount: number
}

/** One that Ruror Oviva keeps and fires. Its `cron` is in UTC. */
export interface CloudSchedule extends Schedule {
  /** The device that it runs on, or "cloud-sandbox". */
  executionTarget: string
  targetDeviceId: string | null
  nextRunAt: string | null
  createdAt: string | null
}

export interface ScheduleRun {
  /** Milliseconds since the epoch. */
  at: number
  status: string
  error: string | null
  summary: string | null
}

const scheduleInput = z.strictObject({
  agentId,
  conversationId: chatId.nullable().optional(),
  name: text(200),
  description: text(2000).optional(),
  cron: trimmed(9, 100).refine(fields => fields.split(/\s+/).length === 5, 'Five cron fields expected.'),
  timezone: text(100).optional(),
  recurring: bool,
  prompt: trimmed(1, 20_000),
  scheduledFor: text(100).nullable().optional(),
})
const schedulePatch = scheduleInput.partial()

export type ScheduleInput = z.output<typeof scheduleInput>
export type SchedulePatch = z.output<typeof schedulePatch>

const scheduleId = id

export const scheduleRequests = {
  listSchedules: read<Schedule[]>().with(agentId),
  addSchedule: request<Schedule>().with(scheduleInput),
  updateSchedule: request<Schedule>().with(scheduleId, schedulePatch),
  setSchedulePaused: request().with(scheduleId, bool),
  runScheduleNow: request().with(scheduleId),
  deleteSchedule: request().with(scheduleId),
  listScheduleRuns: read<ScheduleRun[]>().with(scheduleId),
  listCloudSchedules: read<CloudSchedule[]>().with(agentId),
  listCloudScheduleRuns: read<ScheduleRun[]>().with(agentId, scheduleId),
}
