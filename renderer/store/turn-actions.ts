import { messageOf } from '../../ground/message-of.ts'
import type { TurnActions } from './actions.ts'
import { isOutOfReach } from './out-of-reach.ts'
import type { StoreTools } from './store-tools.ts'

export const turnActions = ({ bridge, get, set, chat, changeChat, sameEpoch }: StoreTools): TurnActions => ({
  async stop() {
    const { activeId: id } = get()
    if (!id || isOutOfReach(chat(id))) return
    const current = sameEpoch()
    changeChat(id, ({ queue, queuePauseReason }) => ({
      stopRequested: true,
      ...((queue.length > 0 || queuePauseReason) && { queuePauseReason: 'stopped' }),
    }))
    const refusal = await bridge.stopTurn(id).then(() => null, messageOf)
    if (refusal !== null && current()) set({ notice: refusal })
    // Otherwise the turn's end clears it.
    const settled = refusal !== null || !chat(id).running
    if (settled && id in get().chats) changeChat(id, { stopRequested: false })
  },

  async respondApproval(requestId, decision) {
    const { activeId: id } = get()
    if (!id || chat(id).approvalSending || isOutOfReach(chat(id))) return
    changeChat(id, { approvalSending: requestId, approvalError: null })
    const failure = await bridge.respondApproval(id, requestId, decision).then(() => null, messageOf)
    // The turn may have ended meanwhile, and the request with it.
    if (chat(id).approvalSending !== requestId) return
    changeChat(id, ({ approvals }) =>
      failure === null
        ? { approvalSending: null, approvals: approvals.filter(request => request.requestId !== requestId) }
        : {
            approvalSending: null,
            approvalError: `Your answer didn't arrive: ${failure.replace(/\.$/, '')}. Try again.`,
          },
    )
  },
})
