// With these a companion reads and keeps the follow-ups of one chat. They fail by throwing.
import { randomUUID } from 'node:crypto'
import type { FollowupPolicy } from '../../../bridge/records/followups.ts'
import { type AgentTool, textResult } from '../../tools/agent-tool.ts'
import type { Intentions } from '../intentions.ts'
import { isNoticing } from '../store/policy-rules.ts'
import { iso, timeContext } from '../wall-clock.ts'
import { automaticNote } from './automatic-note.ts'

const ACTIONS = ['adopt', 'defer', 'resolve', 'cancel'] as const

export const FOLLOWUP_TOOL_NAMES = [
  'list_relevant_followups',
  'create_followup',
  ...ACTIONS.map(action => `${action}_followup`),
]

const TEXT = { type: 'string' }
const TEXT_OR_NULL = { type: ['string', 'null'] }
const parameters = (properties: Record<string, object>, required = Object.keys(properties)) => ({
  type: 'object',
  properties,
  required,
  additionalProperties: false,
})

/** It names no time: each message has its own, and with another description the model would read the whole chat anew. */
const LIST_DESCRIPTION =
  "Controller-owned short-term follow-ups of this private desktop conversation only. Calling this tool gives a fresh clock and at most 3 relevant items. Candidates are the classifier's proposals, not your intentions: adopt one only by your own choice. A past event time is no evidence that the person attended. Do not resolve an item merely because you asked or got an unrelated reply."
/** A companion that isn't told when it may write first takes this for a way to remind them, and promises it. */
const createDescription = ({ proactive, dailyLimit }: FollowupPolicy) =>
  `Records your own short-term follow-up for this private chat: your choice, not a promise of the person's. Times must be given in UTC or with an explicit offset; leave ambiguous event and follow-up times null. Contact on your own initiative needs the person's separate opt-in, ${proactive ? `which they have given for at most ${dailyLimit} a day, outside quiet hours` : "which they haven't given: you can't write first"}. So this is no reminder, and you promise none by it.`
const actionDescription = (action: string) =>
  `${action} a follow-up of this chat, using the item's current id and revision. Adopting is your own considered choice. Deferring needs an explicit ISO timestamp in notBefore. Resolving needs relevant evidence, never only elapsed time or an unrelated reply.`

/** None where follow-ups are off, and then nobody else is asked either; none where the chat isn't private. */
export async function createFollowupTools(
  intentions: Intentions,
  agentId: string,
  conversationId: string,
): Promise<AgentTool[]> {
  if (!intentions.isConfigured) return []
  const store = intentions.intentionsStore()
  const scope = intentions.followupScope(agentId, conversationId)
  if (!store.getPolicy(scope).enabled) return []
  try {
    await intentions.assertFollowupScope(scope)
  } catch {
    return []
  }
  // Arguments are checked by the rules of the window's requests, which the application's start does without.
  const { parseRequestArgs } = await import('../../../bridge/parse-request.ts')
  const policy = store.getPolicy(scope)
  if (!policy.enabled) return []

  const previousInput = store.lastInputTimestamp(scope)
  const clockLine = ({ timezone }: FollowupPolicy) => timeContext(intentions.clock.now(), timezone, previousInput)
  const noteOptions = { timezone: policy.timezone, audience: scope.audience }
  const note =
    policy.automaticNotes !== false &&
    automaticNote(store.relevant(scope), { ...noteOptions, includeSummaries: isNoticing(policy) })

  /** The chat may have got a bot, or the person may have switched it off, since the reply began. */
  const checked =
    (work: (args: Record<string, unknown>, current: FollowupPolicy) => unknown): AgentTool['execute'] =>
    async (_toolCallId, args) => {
      await intentions.assertFollowupScope(scope)
      const current = store.getPolicy(scope)
      if (!current.enabled) throw new Error('Intentions disabled.')
      return textResult(JSON.stringify(work(args ?? {}, current)))
    }

  return [
    {
      name: 'list_relevant_followups',
      label: "Read this chat's open follow-ups",
      description: LIST_DESCRIPTION + (note ? `\n\n${note}` : ''),
      parameters: parameters({}),
      execute: checked((_args, current) => ({
        source: 'Tallowmere intentions controller',
        time: clockLine(current),
        clockScope: 'Previous marked desktop input in this conversation only; not cross-channel contact.',
        items: store.relevant(scope),
      })),
    },
    {
      name: 'create_followup',
      label: 'Create an agent-owned intention',
      description: createDescription(policy),
      parameters: parameters({
        summary: TEXT,
        action: TEXT,
        eventAt: TEXT_OR_NULL,
        notBefore: TEXT_OR_NULL,
        expiresAt: TEXT,
      }),
      leaves: 'entry',
      execute: checked(({ summary, action, eventAt, notBefore, expiresAt }, { timezone }) => {
        const source = { sourceMessageId: `agent:${randomUUID()}`, sourceAt: iso(intentions.clock.now()) }
        const given = { summary, action, eventAt, notBefore, expiresAt, timezone, ...source }
        const [, , input] = parseRequestArgs('createFollowup', [agentId, conversationId, given])
        return store.create(scope, input, 'agent_created', 'agent')
      }),
    },
    ...ACTIONS.map(action => ({
      name: `${action}_followup`,
      label: `${action} this chat's follow-up`,
      description: actionDescription(action),
      parameters: parameters({ id: TEXT, revision: { type: 'integer' }, notBefore: TEXT }, ['id', 'revision']),
      ...((action === 'resolve' || action === 'cancel') && { leaves: 'removal' as const }),
      execute: checked(args => {
        // Many models fill every parameter, and say "none" with null or an empty text.
        const given = [agentId, conversationId, args.id, args.revision, action, args.notBefore || undefined]
        const [, , id, revision, , notBefore] = parseRequestArgs('changeFollowup', given)
        return store.transition(scope, id, revision, action, 'agent', notBefore)
      }),
    })),
  ]
}
