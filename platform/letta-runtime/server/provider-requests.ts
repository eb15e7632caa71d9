// Requests about model providers, models, the usage of a plan, and dreaming.
import type { ReflectionSettings, Runtime } from '../runtime.ts'
import { type Handlers, record, scopeOf, text } from './requests.ts'

const optional = (value: unknown) => (typeof value === 'string' && value !== '' ? value : undefined)
const providers = async (runtime: Runtime) => ({ providers: await runtime.connections.providers() })

export const providerRequests: Handlers = {
  list_connect_providers: ({ runtime }) => providers(runtime),
  async connect_provider({ runtime, frame }) {
    await runtime.connections.connect(text(frame, 'provider_id'), record(frame.fields))
    return await providers(runtime)
  },
  async disconnect_provider({ runtime, frame }) {
    await runtime.connections.disconnect(text(frame, 'provider_id'), optional(frame.provider_name))
    return await providers(runtime)
  },
  list_models: ({ runtime, frame }) => runtime.models.list(frame.force === true),

  async chatgpt_usage_read({ runtime, frame }) {
    await runtime.connections.refresh()
    return { usage: runtime.plan.usage(frame.provider_name) }
  },
  async chatgpt_rate_limit_reset_credits_list({ runtime, frame }) {
    await runtime.connections.refresh()
    return { credits: runtime.plan.credits(frame.provider_name) }
  },
  async chatgpt_rate_limit_reset_credit_consume({ runtime: { plan, connections }, frame }) {
    await connections.refresh()
    const name = frame.provider_name
    const outcome = plan.consume(name, text(frame, 'idempotency_key'), text(frame, 'reset_id'))
    return { outcome, refreshed_usage: plan.usage(name), refreshed_credits: plan.credits(name) }
  },

  get_reflection_settings(call) {
    const { agent_id } = scopeOf(call)
    return { reflection_settings: call.runtime.reflection.read()[agent_id] }
  },
  set_reflection_settings(call) {
    const { agent_id } = scopeOf(call)
    const { trigger, step_count, merge, merge_instructions } = record(call.frame.settings)
    const settings: ReflectionSettings = {
      trigger: oneOf(trigger, ['off', 'step-count', 'compaction-event'], 'trigger'),
      step_count: Math.max(1, Math.round(Number(step_count) || 1)),
      merge: oneOf(merge, ['auto', 'explicit'], 'merge'),
      merge_instructions: optional(merge_instructions) ?? '',
    }
    call.runtime.reflection.change(all => {
      all[agent_id] = settings
    })
    return { reflection_settings: settings }
  },
}

function oneOf<T extends string>(value: unknown, values: T[], name: string): T {
  const found = values.find(known => known === value)
  if (!found) throw new Error(`"${name}" must be one of ${values.join(', ')}.`)
  return found
}
