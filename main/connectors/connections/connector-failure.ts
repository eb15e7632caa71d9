// What a person and a companion are told when a tool server fails.

import { UV_INSTALL_PAGE } from '../../../bridge/services/uv-page.ts'
import { cutText } from '../../../ground/cut-text.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import { keysOf } from './connector-keys.ts'

const LONGEST_FAILURE = 300

export const CLOSING = 'Tallowmere is closing.'
export const NO_ANSWER = "It didn't answer within a minute."
export const NO_END = "It didn't answer within an hour."
export const CHANGED_SINCE = 'This connector has changed since. Try again.'
export const SILENT_YET = "It hasn't answered yet."

/** Its message is in the person's words already. */
export class ConnectorFailure extends Error {}

export function friendlyConnectorError(error: unknown, stored: StoredConnector, token?: string | null): string {
  const message = messageOf(error)
  if (error instanceof ConnectorFailure) return message
  // Behind this stand the program's own words.
  if (message.startsWith('The program ended by itself')) return shownText(message, stored, token)
  // The digits of a status also occur inside ports and ids.
  if (/(?<!\d)401(?!\d)|unauthori[sz]ed|invalid_token|oauth/i.test(message)) {
    // The card of one that is signed in has no other button. A sign-out during the connect leaves no token.
    const isSignedIn = token === undefined ? stored.oauth !== undefined : token !== null
    if (isSignedIn) return "It doesn't accept your sign-in any more. Use Sign out, then Sign in."
    const hasKey = Object.keys(stored.headers ?? {}).some(name => name.toLowerCase() === 'authorization')
    if (stored.kind === 'command' || hasKey) return 'It refused the key. Check the API key.'
    return 'It needs you to sign in first. Use Sign in.'
  }
  if (stored.kind === 'command' && /ENOENT|not recognized|spawn/i.test(message)) {
    return stored.command === 'uvx' || stored.command === 'uv'
      ? `It needs uv, which isn't installed. Install it from ${UV_INSTALL_PAGE} and try again.`
      : `Couldn't start "${stored.command}". Is it installed?`
  }
  if (/abort|timeout/i.test(message)) return NO_ANSWER
  return shownText(message, stored, token)
}

/** As much of a server's own words as may be shown: it may repeat what it was given. */
export const shownText = (text: string, stored: StoredConnector, token?: string | null): string =>
  cutText(withoutSecrets(text, [...keysOf(stored), token ?? undefined]), LONGEST_FAILURE)
