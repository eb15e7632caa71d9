// Requests about model providers, models and dreaming.

import { fieldsOf } from '../../../ground/is-record.ts'
import { type Handlers, scopeOf, text } from '../requests.ts'
import type { Runtime } from '../runtime.ts'
import type { ReflectionSettings } from '../turns/reflections.ts'

/**
 * Here an empty text counts as not given, unlike a field read with `text`, which lets it through.
 */
const optional = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)
const providers = async (runtime: Runtime) => ({ providers: await runtime.connections.providers() })

export const providerRequests: Handlers = {
  list_connect_providers: ({ runtime }) => providers(runtime),
  async connect_provider({ runtime, frame }) {
    const id = text(frame, 'provider_id')
    // If this rejects, neither the forgetting nor the listing below runs, and `serve` turns the
    // error into the reply.
    await runtime.connections.connect(id, fieldsOf(frame.fields), connection => runtime.models.refuseEmpty(connection))
    runtime.models.forgetLessons(id)
    return await providers(runtime)
  },
  async disconnect_provider({ runtime, frame }) {
    await runtime.connections.disconnect(text(frame, 'provider_id'), optional(frame.provider_name))
    return await providers(runtime)
  },
  list_models: ({ runtime, frame }) => runtime.models.list(frame.force === true),

  // `scopeOf` insists on a conversation as well, though only the agent is used, and subscribes the
  // connection to that chat.
  get_reflection_settings(call) {
    const { agent_id } = scopeOf(call)
    return { reflection_settings: call.runtime.reflections.stored(agent_id) }
  },
  set_reflection_settings(call) {
    const { agent_id } = scopeOf(call)
    // The settings are built whole before they are stored, so a refused trigger or merge leaves
    // the old ones in place. A step count of 2.6 becomes 3; 0, -4 or "abc" becomes 1.
    const { trigger, step_count, merge, merge_instructions } = fieldsOf(call.frame.settings)
    const settings: ReflectionSettings = {
      trigger: oneOf(trigger, ['off', 'step-count', 'compaction-event'], 'trigger'),
      step_count: Math.max(1, Math.round(Number(step_count) || 1)),
      merge: oneOf(merge, ['auto', 'explicit'], 'merge'),
      merge_instructions: optional(merge_instructions) ?? '',
    }
    call.runtime.reflections.set(agent_id, settings)
    return { reflection_settings: settings }
  },
}

/**
 * Gives back the entry of the list, not the input, which yields the narrow type without a cast.
 */
function oneOf<T extends string>(value: unknown, values: T[], name: string): T {
  const found = values.find(known => known === value)
  if (!found) throw new Error(`"${name}" must be one of ${values.join(', ')}.`)
  return found
}
