// Why a bot didn't start: in words for the person, and whether another try can help.

import type { ChannelId } from '../../../bridge/records/channels.ts'
import { messageOf } from '../../../ground/message-of.ts'

const TOKEN_REFUSED = /401|unauthori[sz]ed|invalid token|TokenInvalid/i
const INTENTS_REFUSED = /disallowed intents|privileged intent/i
const NOT_SET_UP = /missing a (bot )?token|not configured|was not found/i
const NOT_REACHED = /ENOTFOUND|ECONNREFUSED|ETIMEDOUT|network/i

/**
 * Only failures that somebody has to mend count. A network failure or an unknown text gives false,
 * so `StartRetries` goes on trying.
 */
export const startCannotSucceed = (error: unknown) =>
  [TOKEN_REFUSED, INTENTS_REFUSED, NOT_SET_UP].some(words => words.test(messageOf(error)))

/** Why one that was set up before doesn't answer, and what helps. */
export function problemOfBot(channelId: ChannelId, failure: string): string {
  const why = friendlyChannelError(channelId, failure)
  // Tests the raw failure, since the friendly sentence no longer holds the words, such as “401”,
  // that the pattern looks for.
  return TOKEN_REFUSED.test(failure)
    ? `${why} To give this bot a new token, use “Connect another bot” below: it keeps its chats and people.`
    : why
}

export function friendlyChannelError(channelId: ChannelId, failure: unknown): string {
  const text = messageOf(failure)
  const app = channelId === 'discord' ? 'Discord' : 'Telegram'
  // The order decides for a text that fits several patterns: “network error 401” is taken for a
  // refused token.
  if (TOKEN_REFUSED.test(text)) {
    return channelId === 'telegram'
      ? "Telegram didn't accept that token. Check it with @BotFather (send /mytoken or /newbot)."
      : `${app} didn't accept that token. Copy it again from the Developer Portal (Bot → Reset Token).`
  }
  if (INTENTS_REFUSED.test(text)) {
    return 'Discord needs Message Content Intent turned on: Developer Portal → your app → Bot → Privileged Gateway Intents.'
  }
  // A text that fits no pattern comes back unchanged, and so does one that only says the bot isn't
  // set up.
  return NOT_REACHED.test(text) ? `Couldn't reach ${app}. Check the internet connection and try again.` : text
}
