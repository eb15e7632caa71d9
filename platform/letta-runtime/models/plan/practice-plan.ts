// The practice plan that tests and the stand-in for the account connect in place of a subscription: its model is the
// built-in one under another name, and it has usage to show and resets to spend.
import type { StateFile } from '../../server/state-file.ts'
import type { Connections } from '../connections/connections.ts'
import type { Model } from '../model.ts'

export const PRACTICE = 'practice'

export const practiceModel = (builtIn: Model, provider: string): Model => ({
  ...builtIn,
  handle: `${provider}/${PRACTICE}`,
  provider,
  name: PRACTICE,
})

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

/** A failure that says its kind beside its words. */
class PlanFailure extends Error {
  readonly code: string

  constructor(code: string, message: string) {
    super(message)
    this.code = code
  }
}

export class Plan {
  private readonly file: StateFile<PlanState | null>
  private readonly connections: Connections

  constructor(file: StateFile<PlanState | null>, connections: Connections) {
    this.file = file
    this.connections = connections
  }

  private state(name: unknown): { state: PlanState; name: string } {
    const connection = this.connections.all.find(saved => saved.authType === 'oauth' && (!name || saved.name === name))
    if (!connection) throw new PlanFailure('not_connected', 'No ChatGPT plan is connected.')
    if (!connection.isPractice) throw new PlanFailure('unsupported', 'The usage of a ChatGPT plan can’t be read yet.')
    const state = this.file.read() ?? newPlan()
    if (this.file.read() === null) this.file.write(state)
    return { state, name: connection.name }
  }

  usage(connection: unknown) {
    const { state, name } = this.state(connection)
    const limitReached = state.usedPercent >= 100
    const window = (label: string, usedPercent: number, minutes: number) => {
      const length = minutes * 60
      const passed = Math.floor((Date.now() - state.since) / 1_000 / length)
      return {
        label,
        usedPercent,
        windowDurationMins: minutes,
        resetsAt: Math.floor(state.since / 1_000) + (passed + 1) * length,
      }
    }
    return {
      providerName: name,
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

  credits(connection: unknown) {
    const { credits } = this.state(connection).state
    const availableCount = credits.filter(({ status }) => status === 'available').length
    return { availableCount, fetchedAt: new Date().toISOString(), credits }
  }

  consume(connection: unknown, key: string, resetId: string): string {
    const { state } = this.state(connection)
    if (state.spent[key]) return state.spent[key]
    const credit = state.credits.find(({ id }) => id === resetId)
    const outcome = !credit
      ? 'no_credit'
      : credit.status !== 'available'
        ? 'already_redeemed'
        : state.usedPercent === 0
          ? 'nothing_to_reset'
          : 'reset'
    if (outcome === 'reset') {
      credit!.status = 'redeemed'
      state.usedPercent = 0
    }
    state.spent[key] = outcome
    this.file.write(state)
    return outcome
  }
}
