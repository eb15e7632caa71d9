// The practice plan that tests and the stand-in for the account connect in place of a subscription: its model is the
// built-in one under another name, and it has usage to show and resets to spend.
import type { StateFile } from '../../system/state-file.ts'
import type { Model } from '../model.ts'
import type { Plan } from './plan.ts'

export const PRACTICE = 'practice'

/**
 * The built-in's fields are spread first, so the four below win and the rest stays as it is. For a
 * provider `x` the handle is `x/practice`.
 */
export const practiceModel = (builtIn: Model, provider: string): Model => ({
  ...builtIn,
  handle: `${provider}/${PRACTICE}`,
  provider,
  name: PRACTICE,
  title: PRACTICE,
})

/**
 * The state is kept whole in one file. `since` is in milliseconds, while the windows made from it
 * are told in seconds.
 */
export interface PlanState {
  usedPercent: number
  since: number
  credits: {
    id: string
    resetType: string
    status: string
    grantedAt: string
    expiresAt: string | null
    title: string
    description: string
  }[]
  /** What came of each spend, by its key: a repeated one spends nothing. */
  spent: Record<string, string>
}

/**
 * Both dates start from one `now`: the first reset expires 30 days after it, the second 60.
 */
const newPlan = (now = Date.now()): PlanState => ({
  usedPercent: 62,
  since: now,
  credits: [1, 2].map(number => ({
    id: `reset-${number}`,
    resetType: 'rate_limit',
    status: 'available',
    grantedAt: new Date(now).toISOString(),
    expiresAt: new Date(now + number * 30 * 86_400_000).toISOString(),
    title: 'Rate limit reset',
    description: 'Starts the current window afresh',
  })),
  spent: {},
})

/**
 * Keeps no copy of the state between calls. Each method reads the file afresh, so a change through
 * another object on the same file is seen.
 */
export class PracticePlan implements Plan {
  private readonly file: StateFile<PlanState | null>
  private readonly name: string

  constructor(file: StateFile<PlanState | null>, name: string) {
    this.file = file
    this.name = name
  }

  /**
   * A new plan is written at once. Otherwise each read would make another one, and its start and
   * expiry dates would move along with the clock.
   */
  private state(): PlanState {
    const state = this.file.read() ?? newPlan()
    if (this.file.read() === null) this.file.write(state)
    return state
  }

  /**
   * Merges at the top level alone: `credits` or `spent` in the changes replaces the whole list or
   * record.
   */
  set(changes: Partial<PlanState>): void {
    this.file.write({ ...this.state(), ...changes })
  }

  async usage() {
    const state = this.state()
    const limitReached = state.usedPercent >= 100
    const window = (label: string, usedPercent: number, minutes: number) => {
      const length = minutes * 60
      // Counts the whole windows that have passed since the start, and the reset is the end of the
      // one now running. Seven hours after the start, a 5-hour window gives floor(25,200 / 18,000)
      // = 1, so it resets ten hours after the start.
      const passed = Math.floor((Date.now() - state.since) / 1_000 / length)
      return {
        label,
        usedPercent,
        windowDurationMins: minutes,
        resetsAt: Math.floor(state.since / 1_000) + (passed + 1) * length,
      }
    }
    return {
      providerName: this.name,
      fetchedAt: new Date().toISOString(),
      summary: limitReached ? 'The 5-hour limit is reached.' : `${state.usedPercent}% of the 5-hour window is used.`,
      planType: 'practice',
      limitReached,
      rateLimitReachedType: limitReached ? 'primary' : null,
      primary: window('5-hour window', state.usedPercent, 300),
      secondary: window('Weekly window', Math.round(state.usedPercent / 3), 10_080),
      additional: [],
      individualLimit: null,
    }
  }

  async credits() {
    const { credits } = this.state()
    const availableCount = credits.filter(({ status }) => status === 'available').length
    return { availableCount, fetchedAt: new Date().toISOString(), credits }
  }

  async consume(key: string, resetId: string): Promise<string> {
    const state = this.state()
    // Comes before any look at the credit, so a repeated key gets its first outcome even if the
    // plan has changed since.
    if (state.spent[key]) return state.spent[key]
    const credit = state.credits.find(({ id }) => id === resetId)
    // The order decides what is told: a reset that is already redeemed is called so even at 0%
    // used.
    const outcome = !credit
      ? 'no_credit'
      : credit.status !== 'available'
        ? 'already_redeemed'
        : state.usedPercent === 0
          ? 'nothing_to_reset'
          : 'reset'
    if (outcome === 'reset') {
      // The credit found is the object inside `state.credits`, so this change goes into the file
      // with the write below.
      credit!.status = 'redeemed'
      state.usedPercent = 0
    }
    // Also noted when nothing was spent, and in the same write as the spend itself, so the file
    // can't hold one without the other.
    state.spent[key] = outcome
    this.file.write(state)
    return outcome
  }
}
