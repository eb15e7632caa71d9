// Requests about the usage of a ChatGPT plan and its resets.
import { fieldsOf } from '../../../ground/is-record.ts'
import { type Plan, PlanFailure } from '../models/plan/plan.ts'
import { PracticePlan } from '../models/plan/practice-plan.ts'
import { realPlan } from '../models/plan/real-plan.ts'
import { codedFailure, type Handlers, text } from '../requests.ts'
import type { Runtime } from '../runtime.ts'

async function planOf({ connections, practicePlan }: Runtime, name: unknown): Promise<Plan> {
  await connections.refresh()
  const connection = connections.all.find(saved => saved.authType === 'oauth' && (!name || saved.name === name))
  if (!connection) throw new PlanFailure('not_connected', 'No ChatGPT plan is connected.')
  return connection.isPractice
    ? new PracticePlan(practicePlan, connection.name)
    : realPlan(connections, connection.name)
}

export const planRequests: Handlers = {
  async chatgpt_usage_read({ runtime, frame }) {
    const plan = await planOf(runtime, frame.provider_name)
    return { usage: await plan.usage() }
  },
  async chatgpt_rate_limit_reset_credits_list({ runtime, frame }) {
    const plan = await planOf(runtime, frame.provider_name)
    return { credits: await plan.credits() }
  },
  async chatgpt_rate_limit_reset_credit_consume({ runtime, frame }) {
    const plan = await planOf(runtime, frame.provider_name)
    const outcome = await plan.consume(text(frame, 'idempotency_key'), text(frame, 'reset_id'))
    // The reset is spent by now: a failure of these two readings must not read as a failure of the request.
    const [usage, credits] = await Promise.allSettled([plan.usage(), plan.credits()])
    const failure = [usage, credits].find(read => read.status === 'rejected')
    return {
      outcome,
      ...(usage.status === 'fulfilled' && { refreshed_usage: usage.value }),
      ...(credits.status === 'fulfilled' && { refreshed_credits: credits.value }),
      ...(failure && { refresh_error: codedFailure(failure.reason) }),
    }
  },

  /** For tests: `plan` holds the `usedPercent` or the `credits` that the practice plan has from now on. */
  async set_practice_plan({ runtime, frame }) {
    const plan = await planOf(runtime, frame.provider_name)
    if (!(plan instanceof PracticePlan)) throw new Error('The figures of a real plan can’t be set.')
    plan.set(fieldsOf(frame.plan))
    return {}
  },
}
