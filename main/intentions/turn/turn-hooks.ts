// What an ordinary reply has to do with follow-ups. Whatever fails here, the reply goes on without them.
import type { FollowupScope } from '../../../bridge/records/followups.ts'
import type { TurnFollowups } from '../../chat/message-road.ts'
import { SharedChat } from '../audience/audience.ts'
import type { ObservedMessage } from '../controller/hooks.ts'
import type { Intentions } from '../intentions.ts'
import { isNoticing } from '../store/policy-rules.ts'
import { describeStorageFailure } from '../store/storage-error.ts'
import { createFollowupTools, FOLLOWUP_TOOL_NAMES } from './followup-tools.ts'

/**
 * Gives an ordinary reply its follow-up tools and passes the person's input on to be observed. For
 * an input, markInput first stores a marker at once and then returns a function that takes the
 * text later; without a marker it returns null and nothing is observed. A failure on either way is
 * logged and becomes an empty tool list or null, so it doesn't reach the reply.
 */
export const turnFollowups = (intentions: Intentions): TurnFollowups => ({
  toolNames: FOLLOWUP_TOOL_NAMES,

  toolsFor: (agentId, chatId) =>
    createFollowupTools(intentions, agentId, chatId).catch(failure => {
      describeStorageFailure(failure, 'prepare follow-up tools')
      console.warn('[intentions] Follow-up tools unavailable; the ordinary turn continues.')
      return []
    }),

  markInput(agentId, chatId, otid, at) {
    try {
      const scope = rememberFollowupInput(intentions, agentId, chatId, otid, at)
      // The observation isn't awaited, so a slow one doesn't hold up the reply;
      // observeFollowupInput catches what the controller throws.
      return scope && (text => void observeFollowupInput(intentions, scope, { id: otid, otid, at, text, role: 'user' }))
    } catch (failure) {
      describeStorageFailure(failure, 'record input marker')
      console.warn('[intentions] Input marker unavailable; the ordinary turn continues.')
      return null
    }
  },
})

/** Only a message that is marked here as the person's own is ever read. */
function rememberFollowupInput(intentions: Intentions, agentId: string, chatId: string, otid: string, at: string) {
  if (!intentions.isConfigured) return null
  const store = intentions.intentionsStore()
  const scope = intentions.followupScope(agentId, chatId)
  if (!isNoticing(store.getPolicy(scope))) return null
  // The marker must be stored before the scope is returned: decodeIntentionsPage later passes on
  // text only for messages that have one.
  store.rememberInput(scope, otid, at)
  return scope
}

async function observeFollowupInput(intentions: Intentions, scope: FollowupScope, message: ObservedMessage) {
  try {
    await intentions.activeController().observe(scope, message)
  } catch (failure) {
    // A shared chat is an expected refusal, so it is neither logged nor put into lastStatus.
    if (failure instanceof SharedChat) return
    describeStorageFailure(failure, 'observe intentions input')
    intentions.lastStatus =
      'An input could not be classified immediately; reconciliation can retry confirmed desktop inputs.'
  }
}
