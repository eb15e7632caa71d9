// Whether a tool call may run: by the mode, by what mods say, by the person's answer.

import { unlessAborted } from '../../../../ground/unless-aborted.ts'
import type { Connection } from '../../audience.ts'
import type { ApprovalDecision } from '../../protocol/requests.ts'
import type { Runtime } from '../../runtime.ts'
import type { ToolCallPart } from '../../store/store.ts'
import { failureText } from '../../system/failure-text.ts'
import { readTool } from '../../tools/files.ts'
import { optional, type Tool, type ToolContext } from '../../tools/tool.ts'
import type { ChatLoop } from '../chat-loop.ts'
import type { Rights } from '../rights.ts'
import { CHANNEL_TOOL } from './channel-tool.ts'
import { placesBehindLinks } from './named-places.ts'
import type { Suggestion } from './permissions.ts'

/**
 * Given to the model as the text of the denial, so it also says where the person can give the
 * permission.
 */
const NOBODY_TO_ASK =
  'That needs a permission, and a message from Telegram or Discord can’t give one. The person can ask for it in the application.'

const NOBODY_LOOKS =
  'That needs a permission, and nobody is asked while you reflect. Leave it, or speak of it in the next conversation.'

interface Asking {
  runtime: Runtime
  loop: ChatLoop
  place: Rights & { from: Connection | null; unseen?: boolean | undefined }
  context: ToolContext
}

/** Null: the call may run as it is. */
export async function permit(
  asking: Asking,
  tool: Tool,
  call: ToolCallPart,
  asksAnyway: boolean,
  hasAsked: () => void,
): Promise<ApprovalDecision | null> {
  const { runtime, loop, place } = asking
  const { agentId, signal } = asking.context
  let suggestions: Suggestion[] | null
  try {
    suggestions = await suggestionsFor(asking, tool, call)
  } catch (error) {
    // An abort has to end the work, so it is thrown on and doesn't become a denial. Any other
    // failure while checking denies the call, with the failure's text as the reason.
    signal.throwIfAborted()
    return { behavior: 'deny', message: failureText(error) }
  }
  // Asked even when the mode allows the call, since a mod may still deny it or want it asked
  // about.
  const verdict = await unlessAborted(runtime.mods.permission(agentId, tool.name, call.arguments), signal)
  if (verdict === 'deny') return { behavior: 'deny', message: 'A mod does not allow this call.' }
  if (tool.needsNoPermission && verdict !== 'ask') return null
  // Null means that nothing stands in the way, an empty list that nothing can be allowed for good.
  // A mod's "allow" is enough for null or for a list with a suggestion, but not for an empty list.
  // Without it the list must be null, and "ask" overrules even that.
  const isAllowed = (suggestions: Suggestion[] | null) =>
    !asksAnyway && (verdict === 'allow' ? suggestions?.length !== 0 : verdict !== 'ask' && suggestions === null)
  if (isAllowed(suggestions)) return null
  // Said here and not by the gateway: a question that a dying gateway left open would keep the chat busy for ever.
  if (place.guest) return { behavior: 'deny', message: NOBODY_TO_ASK }
  if (place.unseen) return { behavior: 'deny', message: NOBODY_LOOKS }
  // A title that can't be made is left out, and the question is asked all the same.
  const title = await tool.titleFor?.(call.arguments, asking.context).catch(() => undefined)
  const answer = loop.approvals.ask(
    {
      tool_name: tool.name,
      tool_call_id: call.id,
      input: call.arguments,
      permission_suggestions: (suggestions ?? []).map(({ id, text }) => ({ id, text })),
      ...(title && { title }),
      ...placesBehindLinks(tool, call.arguments, asking.context),
    },
    place.from,
    signal,
    async () => isAllowed(await suggestionsFor(asking, tool, call)),
    tool.lentBy,
  )
  // Told before the answer is awaited, so that the caller learns of the question while the person
  // still thinks about it.
  hasAsked()
  const decision = await answer
  if (decision.behavior === 'allow') {
    // The ids come back from a client. They are matched with the suggestions made here, so an
    // unknown id grants nothing, and the key that is remembered is the one computed above.
    const chosen = new Set(decision.selected_permission_suggestion_ids)
    runtime.permissions.grant(agentId, suggestions?.filter(({ id }) => chosen.has(id)) ?? [])
  }
  return decision
}

async function suggestionsFor(
  { runtime, loop, place, context }: Asking,
  tool: Tool,
  { arguments: input }: ToolCallPart,
): Promise<Suggestion[] | null> {
  const { permissions, channelTool } = runtime
  // A guest's mode comes first, then that of the limits, then the chat's own.
  const mode = place.guest?.mode ?? place.limits?.mode ?? loop.modeOf(place.client)
  const byMode = permissions.suggestionsFor(tool, input, mode, context)
  if (tool.name !== CHANNEL_TOOL) return byMode
  // Sending a file away is reading it, at the least.
  const file_path = optional(input, 'media')
  // When reading the file would need a permission, the empty list makes sending it need one too,
  // and a mod's "allow" doesn't spare it.
  if (file_path && permissions.suggestionsFor(readTool, { file_path }, mode, context)) return []
  // The gateway lets a guest's turn reach the guest's own chat alone.
  if (byMode === null || place.guest) return null
  const { scheduled } = place
  return scheduled !== undefined && (await channelTool.mayReport(scheduled, input, context)) ? null : byMode
}
