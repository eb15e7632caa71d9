// Catches up on messages that weren't read when they were sent.
import type { FollowupScope, ScanResult } from '../../../bridge/records/followups.ts'
import { demand } from '../store/value-rules.ts'
import { type ControllerParts, type ObservedMessage, validAt, validId } from './hooks.ts'
import type { Observer } from './observer.ts'

/** The most messages that one scan asks the model about: the newest ones. */
const CATCHUP_LIMIT = 3
const MOST_WALKED = 500
const PAGE = 100

export async function scan(parts: ControllerParts, observer: Observer, scope: FollowupScope): Promise<ScanResult> {
  const { store, hooks } = parts
  const result = { scanned: 0, proposed: 0 }
  const isOn = () => store.getPolicy(scope).enabled
  await hooks.assertScope(scope)
  if (!isOn()) return result
  const capture = observer.readyCapture(scope)

  const unread: ObservedMessage[] = []
  let last: string | undefined
  for await (const message of sinceCheckpoint(parts, scope)) {
    if (!isOn()) return result
    if (capture) {
      const identity = observer.eligible(scope, message)
      if (identity && !store.wasCaptured(scope, identity)) unread.push(message)
    } else {
      if (observer.observeChecked(scope, message)) result.proposed++
      store.setCheckpoint(scope, message.id)
    }
    last = message.id
    result.scanned++
  }
  if (!capture) return result

  for (const message of unread.slice(-CATCHUP_LIMIT)) {
    await hooks.assertScope(scope)
    if (!isOn() || !observer.readyCapture(scope)) return result
    const identity = observer.eligible(scope, message)
    if (identity) result.proposed += await observer.captureSemantic(scope, message, identity, capture)
  }
  // Only now: a scan that ended early walks the same messages again, and the capture log knows which were read.
  if (last) store.setCheckpoint(scope, last)
  return result
}

/** The chat's entries, oldest first. A history that goes round in circles fails. */
async function* sinceCheckpoint({ store, hooks }: ControllerParts, scope: FollowupScope) {
  let after = store.getCheckpoint(scope) ?? undefined
  demand(after === undefined || validId(after), 'INVALID_CHECKPOINT')
  const seen = new Set([after])
  for (let walked = 0; walked < MOST_WALKED; ) {
    const limit = Math.min(PAGE, MOST_WALKED - walked)
    await hooks.assertScope(scope)
    const { messages, hasMore } = await hooks.readPage(scope, { ...(after && { after }), limit, order: 'asc' })
    await hooks.assertScope(scope)
    demand(Array.isArray(messages) && messages.length <= limit, 'INVALID_HISTORY_PAGE')
    demand(messages.length > 0 || hasMore !== true, 'HISTORY_NO_PROGRESS')

    for (const [index, message] of messages.entries()) {
      // One message of the companion may come as several entries: its thoughts, its words, its tool calls.
      const before = messages[index - 1]
      const continues = before?.id === message.id && before.role === 'assistant' && message.role === 'assistant'
      demand(validId(message.id) && (continues || !seen.has(message.id)), 'HISTORY_CURSOR_CYCLE')
      demand(validAt(message.at), 'INVALID_SOURCE_TIMESTAMP')
      demand(message.otid === undefined || validId(message.otid), 'INVALID_SOURCE_ID')
      yield message
      seen.add(message.id)
      after = message.id
      walked++
    }
    if (!(hasMore ?? messages.length === limit)) return
  }
}
