/*
 * Serves the follow-ups kept for a companion's chat: reading them, setting their policy, creating,
 * changing and scanning. The handlers that write resolve the scope first, so a chat that is
 * refused there changes nothing in the store. Reading takes a softer way and reports a refusal as
 * part of its answer.
 */
import { randomUUID } from 'node:crypto'
import { describeError } from '../../../bridge/describe-error.ts'
import type { FollowupsView } from '../../../bridge/records/followups.ts'
import type { Handlers } from '../../../bridge/request.ts'
import type { followupRequests } from '../../../bridge/requests/followups.ts'
import { PRIVATE_CHAT } from '../../intentions/audience/audience.ts'
import { iso } from '../../intentions/wall-clock.ts'
import type { Services } from '../services.ts'

export function followupHandlers({ intentions }: Pick<Services, 'intentions'>) {
  // Asked for at each use, so no handler holds on to an earlier store.
  const store = () => intentions.intentionsStore()

  /** A chat that is refused still shows what is kept for it, and says why nothing goes on there. */
  async function getFollowups(agentId: string, chatId: string): Promise<FollowupsView> {
    const scope = intentions.followupScope(agentId, chatId)
    const { expire, getPolicy, list } = store()
    // Turns the check into a value: undefined when it passes, otherwise the described error. The
    // request itself doesn't fail.
    const refusal = await intentions.assertFollowupScope(scope).then(() => undefined, describeError)
    // Has to run before the list is read below, so that the answer already shows what has expired.
    if (refusal === undefined) expire(scope)
    return {
      scope,
      policy: getPolicy(scope),
      items: list(scope),
      status: intentions.lastStatus,
      audienceReason: refusal ?? PRIVATE_CHAT,
      capture: intentions.captureView(scope, refusal),
    }
  }

  return {
    getFollowups,

    async saveFollowupPolicy(agentId, chatId, policy) {
      const scope = await intentions.resolveScope(agentId, chatId)
      store().setPolicy(scope, policy)
      return getFollowups(agentId, chatId)
    },

    async createFollowup(agentId, chatId, input) {
      const scope = await intentions.resolveScope(agentId, chatId)
      // The random part gives two entries with the same words different sources. Spread after the
      // input, these fields win over any of the same name in it.
      const source = { sourceMessageId: `manual:${randomUUID()}`, sourceAt: iso(intentions.clock.now()) }
      return store().create(scope, { ...input, ...source }, 'user_created', 'user')
    },

    async updateFollowup(agentId, chatId, id, revision, patch) {
      const scope = await intentions.resolveScope(agentId, chatId)
      return store().update(scope, id, revision, patch)
    },

    async changeFollowup(agentId, chatId, id, revision, action, notBefore) {
      const scope = await intentions.resolveScope(agentId, chatId)
      return store().transition(scope, id, revision, action, 'user', notBefore)
    },

    async scanFollowups(agentId, chatId) {
      const controller = intentions.activeController()
      return controller.scan(await intentions.resolveScope(agentId, chatId))
    },
  } satisfies Handlers<typeof followupRequests>
}
