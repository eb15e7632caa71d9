// The limits of a connected ChatGPT plan, and the credits that reset them.
import { join } from 'node:path'
import { readJson, writeJson } from '../files.ts'

const DAY_MS = 86_400_000
const WINDOWS = {
  primary: { label: '5-hour window', window_minutes: 300 },
  secondary: { label: 'Weekly window', window_minutes: 10_080 },
}

export type Plan = {
  /** Percent used of the two windows. */
  primary: number
  secondary: number
  /** When both windows last began. */
  since: number
  credits: {
    id: string
    reset_type: string
    status: string
    granted_at: string
    expires_at?: string
    title?: string
    description?: string
  }[]
  /** Idempotency key → what came of it. */
  spent: Record<string, string>
}

/**
 * A plan starts with two open credits. The first expires 30 days after `now`, the second after 60.
 */
const newPlan = (now: number): Plan => ({
  primary: 62,
  secondary: 21,
  since: now,
  credits: [1, 2].map(number => ({
    id: `reset-${number}`,
    reset_type: 'rate_limit',
    status: 'available',
    granted_at: new Date(now).toISOString(),
    expires_at: new Date(now + number * 30 * DAY_MS).toISOString(),
    title: 'Rate limit reset',
  })),
  spent: {},
})

export class PlanUsage {
  #path: string
  #now: () => number
  /** By the name of the provider. */
  #plans: Record<string, Plan>

  constructor(folder: string, now: () => number) {
    this.#path = join(folder, 'plans.json')
    this.#now = now
    this.#plans = readJson(this.#path, {})
  }

  usage(provider_name: string) {
    const plan = this.#plan(provider_name)
    // Either window at 100 percent is enough. When both are full, the reached type below names the
    // primary one.
    const limit_reached = plan.primary >= 100 || plan.secondary >= 100
    return {
      provider_name,
      fetched_at: new Date(this.#now()).toISOString(),
      summary: limit_reached ? 'The limit of this plan is reached.' : `${plan.primary}% of the 5-hour window is used.`,
      plan_type: 'plus',
      limit_reached,
      rate_limit_reached_type: limit_reached ? (plan.primary >= 100 ? 'primary' : 'secondary') : null,
      primary: this.#window(plan, 'primary'),
      secondary: this.#window(plan, 'secondary'),
      additional: [],
    }
  }

  credits(provider: string) {
    const { credits } = this.#plan(provider)
    return { available_count: credits.filter(({ status }) => status === 'available').length, credits }
  }

  /** Spends a credit, at most once a key. */
  consume(provider: string, key: string, creditId: string): { outcome: string } {
    const plan = this.#plan(provider)
    const credit = plan.credits.find(({ id }) => id === creditId)
    // Only decides the outcome and changes nothing, so the caller can skip it for a key that is
    // already known. The order matters: a missing credit is told first, then a used one, and a
    // plan with both windows at 0 keeps its credit.
    const spend = () => {
      if (!credit) return 'no_credit'
      if (credit.status !== 'available') return 'already_redeemed'
      return plan.primary === 0 && plan.secondary === 0 ? 'nothing_to_reset' : 'reset'
    }
    const outcome = plan.spent[key] ?? spend()
    // A repeated key finds its stored "reset" and must not empty the windows again, hence the
    // second condition. A fresh "reset" comes only from `spend`, which has found the credit by
    // then.
    if (outcome === 'reset' && !plan.spent[key]) {
      credit!.status = 'redeemed'
      Object.assign(plan, { primary: 0, secondary: 0, since: this.#now() })
    }
    // Refusals are kept too: a key that once got "no_credit" gets the same answer on every retry,
    // and a new attempt needs a new key.
    plan.spent[key] = outcome
    this.#save()
    return { outcome }
  }

  /**
   * The changes are laid over the plan field by field, so a given `credits` list replaces the old
   * one whole.
   */
  set(provider: string, changes: Partial<Plan>): void {
    Object.assign(this.#plan(provider), changes)
    this.#save()
  }

  #plan(provider: string): Plan {
    const known = this.#plans[provider]
    if (known) return known
    const plan = newPlan(this.#now())
    this.#plans[provider] = plan
    this.#save()
    return plan
  }

  #window(plan: Plan, name: keyof typeof WINDOWS) {
    const { label, window_minutes } = WINDOWS[name]
    const length = window_minutes * 60_000
    // Windows follow each other without a gap from `since`. With 300 minutes and 400 passed, one
    // window is over, so the reset comes 600 minutes after `since`. `reset_at` is in seconds, not
    // milliseconds.
    const passed = Math.floor((this.#now() - plan.since) / length)
    const reset_at = Math.floor((plan.since + (passed + 1) * length) / 1_000)
    return { label, used_percent: plan[name], window_minutes, reset_at }
  }

  #save(): void {
    writeJson(this.#path, this.#plans)
  }
}
