// Spends one of the plan's resets. It can't be had back, so it is the one that was shown, on the connection that it was
// shown for, once; and only what the other side confirmed is told as done.
import { randomUUID } from 'node:crypto'
import type {
  GptResetList,
  GptResetOutcome,
  GptUsageError,
  GptUsageSnapshot,
} from '../../../bridge/records/plan-usage.ts'
import type { SpentReset } from '../../../bridge/requests/providers.ts'
import { spendable } from '../../../bridge/services/chatgpt-plan.ts'
import { cloudOutcome } from './cloud-answers.ts'
import { askRuntime, CONNECTION_CHANGED, type PlanServices, type PlanUsage, type Send } from './plan-usage.ts'
import { findChatGptConnection, type GptUsageScope, readingsKey, viewToken } from './usage-scope.ts'
import { type Read, readResets, readSnapshot, refusal } from './usage-wire.ts'

type Outcome = GptResetOutcome['outcome']

/**
 * Doubles as the list of outcomes that the runtime may report. isSpent decides two things: whether
 * the cloud's figures are read again, and whether the list from before the spend may still be
 * shown. A reset that was already redeemed counts as spent.
 */
const OUTCOMES: Record<Outcome, Pick<GptResetOutcome, 'tone' | 'message'> & { isSpent: boolean }> = {
  reset: {
    tone: 'success',
    message: 'The reset was applied to your ChatGPT plan. Send your message again to carry on.',
    isSpent: true,
  },
  already_redeemed: {
    tone: 'success',
    message: 'This reset had already been applied, so nothing more was spent.',
    isSpent: true,
  },
  nothing_to_reset: {
    tone: 'info',
    message: "Your plan isn't rate limited right now, so no reset was spent.",
    isSpent: false,
  },
  no_credit: { tone: 'warning', message: 'ChatGPT says there are no resets left on this plan.', isSpent: false },
}

/**
 * What both ways of spending hand to #afterSpend, so that the view is built in one place.
 */
interface Spend {
  outcome: Outcome
  before: GptResetList
  /** What could be read afterwards. */
  usage: GptUsageSnapshot | null
  /**
   * Null when it wasn't read or couldn't be; #afterSpend then decides by the outcome whether
   * before may stand in.
   */
  resets: GptResetList | null
  refreshFailure: GptUsageError | null
}

export class PlanResets {
  readonly #services: PlanServices
  readonly #usage: PlanUsage
  /** The plans on which one is being spent. */
  readonly #spending = new Set<string>()

  constructor(services: PlanServices, usage: PlanUsage) {
    this.#services = services
    this.#usage = usage
  }

  /**
   * Checks the press, the view's token and the listed connection before anything is sent, then
   * spends and builds the new view. Whatever stops it before an outcome is known is thrown;
   * trouble with the figures afterwards is put into the message and the view instead.
   */
  async useGptReset(request: SpentReset): Promise<GptResetOutcome> {
    // Checked at run time too, as the literal type alone stops nobody from sending something else.
    if (request.confirm !== 'use-one-reset') throw new Error('A reset is only spent from a confirmed press.')
    const scope = this.#heldScope(request)
    const listed = await this.#services.providers.listProviders()
    // Listing is a wait in which the connection may have changed, so the token is compared once
    // more. The scope taken before it stays valid, because an equal token is required here.
    this.#heldScope(request)
    const connection = findChatGptConnection(listed)
    if (!connection) throw new Error('No ChatGPT plan is connected here, so there is nothing to reset.')
    if (connection.name !== request.providerName) {
      throw new Error('The ChatGPT connection changed while that was open. Reopen usage and try again.')
    }

    const plan = readingsKey(scope, connection.name)
    // There is no wait between this look and the add below, so of two presses at once the second
    // always finds the first. It is refused even when it names another reset.
    if (this.#spending.has(plan)) throw new Error('A reset for this plan is already being used. Wait for it to finish.')
    this.#spending.add(plan)
    try {
      // The await matters: returning the promise bare would run finally at once and free the plan
      // while its reset is still being spent.
      const spend = await (scope.target === 'cloud' ? this.#spendOnCloud(request) : this.#spendOnRuntime(request))
      return this.#afterSpend(scope, connection.name, spend)
    } finally {
      this.#spending.delete(plan)
    }
  }

  /** Asked again after every wait. */
  #heldScope(request: SpentReset): GptUsageScope {
    if (this.#isHeld(request)) return this.#usage.currentScope()
    throw new Error(
      'That usage view belongs to a connection that is no longer this one, so nothing was spent. Reopen usage and try again.',
    )
  }

  /**
   * Works the token out anew from the current scope and compares, so no list of issued tokens has
   * to be kept.
   */
  #isHeld({ providerName, token }: SpentReset): boolean {
    return viewToken(this.#usage.currentScope(), providerName) === token
  }

  /**
   * Expects a list read just now, not the one that was shown, and judges it by the present time.
   * Reading that list was a wait as well, hence the last look at the scope.
   */
  #requireSpendable(request: SpentReset, { credits }: GptResetList): void {
    if (!spendable(credits, this.#services.live.clock.now()).some(({ id }) => id === request.resetId)) {
      throw new Error("That reset is no longer available. Reopen usage to see what's left.")
    }
    this.#heldScope(request)
  }

  /**
   * The sign-in is fetched before the list, so the check in #requireSpendable comes after both
   * waits. Nothing is awaited between that check and the sending of the spend. If the spend itself
   * fails this throws, although the reset may be gone; consumeCloudReset has by then dropped the
   * held figures, so the next read shows the truth.
   */
  async #spendOnCloud(request: SpentReset): Promise<Spend> {
    const { cloud } = this.#services
    const { providerName, resetId } = request
    const auth = required(await cloud.cloudSpendAuth())
    const before = required(await this.#usage.readCredits('cloud', providerName, true))
    this.#requireSpendable(request, before)
    // The key is new for each press, so it doesn't tie two presses together. The plan's entry in
    // #spending and the fresh list do that.
    const outcome = cloudOutcome(required(await cloud.consumeCloudReset(auth, providerName, resetId, randomUUID())))
    if (!outcome) throw new Error("Ruror Oviva didn't say what happened to the reset, so nothing is being claimed.")

    // For nothing_to_reset and no_credit this is the whole result: no figures are read again, and
    // #afterSpend shows the list from before.
    const unread = { outcome, before, usage: null, resets: null, refreshFailure: null }
    if (!OUTCOMES[outcome].isSpent) return unread
    // Both are forced and come back as a Read, so a failure of one leaves the other's figures
    // usable.
    const [usage, resets] = await Promise.all([
      this.#usage.readUsage('cloud', providerName, true),
      this.#usage.readCredits('cloud', providerName, true),
    ])
    // The reset is spent all the same, but these figures may be another account's.
    if (!this.#isHeld(request)) return { ...unread, refreshFailure: CONNECTION_CHANGED }
    return { outcome, before, usage: usage.value, resets: resets.value, refreshFailure: usage.error ?? resets.error }
  }

  /** On one lease, so that it reaches no other runtime than the one whose list was read. */
  #spendOnRuntime(request: SpentReset): Promise<Spend> {
    const { control, clock } = this.#services.live
    const { providerName, resetId } = request
    return control.withControlClient(async lease => {
      // Handed to readCredits as well as askRuntime, in place of the sender that PlanUsage uses by
      // default.
      const send: Send = (...asked) => control.requestAllowingFailureOn(lease, ...asked)
      const before = required(await this.#usage.readCredits('local', providerName, true, send))
      this.#requireSpendable(request, before)
      const body = { provider_name: providerName, idempotency_key: randomUUID(), reset_id: resetId }
      const reply = required(
        await askRuntime(send, 'chatgpt_rate_limit_reset_credit_consume', body, "The reset couldn't be applied."),
      )
      const { outcome, refresh_error } = reply
      // hasOwn and not "in", which would also accept inherited names such as "toString". Other
      // spellings aren't translated here: "nothingToReset" is refused.
      if (typeof outcome !== 'string' || !Object.hasOwn(OUTCOMES, outcome)) {
        throw new Error("The runtime didn't say what happened to the reset, so nothing is being claimed.")
      }
      // The runtime sends the fresh figures along in the same reply, so nothing more is asked on
      // this path. A refresh_error of {} is truthy and counts as a failure with the fallback
      // words.
      return {
        outcome: outcome as Outcome,
        before,
        usage: readSnapshot(reply.refreshed_usage, providerName, clock.now()),
        resets: readResets(reply.refreshed_credits, clock.now()),
        refreshFailure: refresh_error
          ? refusal(refresh_error, "Usage couldn't be re-read after the reset.").error
          : null,
      }
    })
  }

  #afterSpend(scope: GptUsageScope, providerName: string, spend: Spend): GptResetOutcome {
    const { outcome, before, usage, resets, refreshFailure } = spend
    const { tone, message, isSpent } = OUTCOMES[outcome]
    // After an unspent outcome the earlier list still holds and is shown, for instance two resets
    // after no_credit. After a spent one it would offer the used reset again, so the view has no
    // list if none could be read. The failure is put beside whichever half is missing. The scope
    // is the one from the start, so if the connection changed meanwhile, the view's token no
    // longer matches.
    const view = this.#usage.recordedView(scope, providerName, {
      usage,
      usageError: usage ? null : refreshFailure,
      resets: resets ?? (isSpent ? null : before),
      resetsError: resets ? null : refreshFailure,
    })
    const unread = refreshFailure ? ` (Fresh figures couldn't be read: ${refreshFailure.message})` : ''
    return { outcome, tone, message: message + unread, view }
  }
}

/**
 * Turns a failed Read into an exception with its words, which ends the spend; useGptReset's
 * finally still frees the plan.
 */
function required<Value>(read: Read<Value>): Value {
  if (read.error) throw new Error(read.error.message)
  return read.value
}
