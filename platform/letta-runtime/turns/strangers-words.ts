// What strangers wrote to a bot, and what came of it, mustn't find its way into the memory by way of a reflection.
import { plainText } from '../models/model.ts'
import type { StoredMessage } from '../store/store.ts'
import { isFromStranger } from '../stranger-mark.ts'

/** Whether strangers wrote it, or are among those whom it summarises. */
export const holdsStrangers = ({ role, metadata, ...message }: StoredMessage): boolean =>
  metadata?.compaction
    ? metadata.compaction.hasStrangers === true
    : role === 'user' && isFromStranger(plainText({ role, ...message } as StoredMessage))

export function withoutStrangers(messages: StoredMessage[]): StoredMessage[] {
  const metStrangers = messages.some(holdsStrangers)
  let answersStranger = false
  return messages.filter(message => {
    // Where strangers write too, a helper's report may be of their doing, whatever stands before it.
    if (message.role === 'user')
      answersStranger = holdsStrangers(message) || (metStrangers && /^\s*<task-notification/.test(plainText(message)))
    return !answersStranger
  })
}
