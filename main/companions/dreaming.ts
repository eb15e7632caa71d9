// When a companion reflects on recent chats by itself. The runtime keeps the settings.
import type { Frame } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import type { DreamSettings } from '../../bridge/requests/agent-settings.ts'
import { runtimeScope } from '../live/runtime-scope.ts'
import type { ControlConnection } from '../runtime/control-connection.ts'

/**
 * Stands in when a reply carries no settings. Callers get this very object, so they must not
 * change it.
 */
const DEFAULTS: DreamSettings = { trigger: 'step-count', stepCount: 25, merge: 'auto', mergeInstructions: '' }

/**
 * The same settings under the runtime's own field names; the instructions may be missing.
 */
interface ReflectionSettings {
  trigger: DreamSettings['trigger']
  step_count: number
  merge: DreamSettings['merge']
  merge_instructions?: string
}

/**
 * Asks on every call; nothing is cached here.
 */
export async function getDreamSettings(control: ControlConnection, agentId: string): Promise<DreamSettings> {
  return fromReply(await control.request('get_reflection_settings', { runtime: mainScope(agentId) }))
}

/** Gives what the runtime made of them. */
export async function setDreamSettings(
  control: ControlConnection,
  agentId: string,
  { trigger, stepCount, merge, mergeInstructions }: DreamSettings,
): Promise<DreamSettings> {
  // Must mirror fromReply: a field added to one needs its counterpart in the other.
  const settings: ReflectionSettings = {
    trigger,
    step_count: stepCount,
    merge,
    merge_instructions: mergeInstructions,
  }
  const body = { runtime: mainScope(agentId), scope: 'global', settings }
  return fromReply(await control.request('set_reflection_settings', body))
}

/**
 * Both requests name the companion through its main chat, even though the change is sent with the
 * scope "global".
 */
const mainScope = (agentId: string) => runtimeScope(mainChatId(agentId), agentId)

/**
 * Missing instructions become an empty text. The other fields are taken over unchecked.
 */
function fromReply({ reflection_settings: settings }: Frame): DreamSettings {
  if (!settings) return DEFAULTS
  const { trigger, step_count, merge, merge_instructions = '' } = settings as ReflectionSettings
  return { trigger, stepCount: step_count, merge, mergeInstructions: merge_instructions }
}
