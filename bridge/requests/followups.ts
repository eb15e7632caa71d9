/*
 * Validates follow-ups and their policy for one chat; every request here starts with the agent and
 * the chat. Changing an existing follow-up also takes its id and a revision.
 */
import { z } from 'zod'
import type { Followup, FollowupsView, ScanResult } from '../records/followups.ts'
import { request } from '../request.ts'
import { agentId, bool, chatId, id, instant, listOf, trimmed, whole } from '../rules.ts'

const timezone = z.string().min(1).max(100)
/**
 * Two-digit hours on a 24-hour clock: `07:30` and `23:59` pass, `7:30` and `24:00` fail.
 */
const timeOfDay = z.string().regex(/^(?:[01][0-9]|2[0-3]):[0-5][0-9]$/)

/**
 * A plain object of fields, so that both schemas below can build on it.
 */
const editable = {
  summary: trimmed(1, 1000),
  action: trimmed(1, 1000),
  eventAt: instant.nullable(),
  notBefore: instant.nullable(),
  expiresAt: instant,
  timezone,
}
const newFollowup = z.strictObject({ ...editable, sourceMessageId: id, sourceAt: instant })
/**
 * Every field may be left out, and `{}` passes. The source fields aren't editable, so a patch that
 * names one is rejected.
 */
const patch = z.strictObject(editable).partial()

const policy = z.strictObject({
  enabled: bool,
  extractAutomatically: bool.optional(),
  autoActivate: bool,
  proactive: bool,
  timezone,
  quietStart: timeOfDay,
  quietEnd: timeOfDay,
  dailyLimit: whole(1, 5),
  topicExclusions: listOf(trimmed(1, 100), 30),
  semanticModel: trimmed(1, 300).nullable().optional(),
  dailyClassifierLimit: whole(1, 200).optional(),
  automaticNotes: bool.optional(),
})

const followupId = id
/**
 * Counts from 1, so 0 fails.
 */
const revision = z.int().min(1)
const action = z.enum(['adopt', 'defer', 'resolve', 'cancel'])
const notBefore = instant.optional()

export const followupRequests = {
  getFollowups: request<FollowupsView>().with(agentId, chatId),
  saveFollowupPolicy: request<FollowupsView>().with(agentId, chatId, policy),
  createFollowup: request<Followup>().with(agentId, chatId, newFollowup),
  updateFollowup: request<Followup>().with(agentId, chatId, followupId, revision, patch),
  changeFollowup: request<Followup>().with(agentId, chatId, followupId, revision, action, notBefore),
  scanFollowups: request<ScanResult>().with(agentId, chatId),
}
