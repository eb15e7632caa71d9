// Where the browser comes back to when the person has signed in.
import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { cutText } from '../../../ground/cut-text.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import { withoutTrailingSlashes } from './addresses.ts'

const LONGEST_REASON = 300

export const redirectUri = (port: number) => `http://127.0.0.1:${port}/callback`

export const signInFailed = (reason: string, known?: string[]) =>
  new Error(`Sign-in failed: ${cutText(withoutSecrets(reason, known), LONGEST_REASON)}`)

interface Expected {
  port: number
  state: string
  issuer: string
  signal: AbortSignal
  /** Sends the person on their way, once somebody is there for their return. */
  whenListening(): Promise<void>
}

/** Gives the code. However it ends, the port is free again by then. */
export async function waitForCode({ port, state, issuer, signal, whenListening }: Expected): Promise<string> {
  signal.throwIfAborted()
  const { promise: code, resolve, reject } = Promise.withResolvers<string>()
  // An `import` of it loads all that it offers, a whole HTTP client too, before the window opens.
  const server = process.getBuiltinModule('node:http').createServer((request, response) => {
    const url = URL.parse(request.url ?? '', redirectUri(port))
    if (url?.pathname !== '/callback') return void response.writeHead(404).end()
    if (url.searchParams.get('state') !== state) {
      return showPage(response, 400, "This sign-in link doesn't match. Try again from Tallowmere.")
    }
    const outcome = outcomeOf(url.searchParams, issuer)
    // The listener closes with the outcome, so the page goes out first.
    response.once('close', () => (outcome instanceof Error ? reject(outcome) : resolve(outcome)))
    if (outcome instanceof Error) showPage(response, 400, outcome.message)
    else showPage(response, 200, 'Signed in. You can close this tab and go back to Tallowmere.')
  })
  await once(server.listen(port, '127.0.0.1'), 'listening').catch(error => {
    throw error.code === 'EADDRINUSE'
      ? new Error('Another sign-in is already waiting. Finish or close it, then try again.')
      : error
  })
  try {
    signal.throwIfAborted()
    whenListening().catch(reject)
    return await unlessAborted(code, signal)
  } finally {
    const closed = once(server.close(), 'close')
    server.closeAllConnections()
    await closed
  }
}

function outcomeOf(answer: URLSearchParams, issuer: string): string | Error {
  const from = answer.get('iss')
  if (from !== null && withoutTrailingSlashes(from) !== issuer) {
    return new Error('The sign-in came back from an unexpected server.')
  }
  const error = answer.get('error')
  if (error === 'access_denied') return new Error('Sign-in was cancelled.')
  if (error) return signInFailed(answer.get('error_description') || error)
  return answer.get('code') || new Error("The sign-in didn't include a code.")
}

function showPage(response: ServerResponse, status: number, message: string): void {
  const text = message.replace(/[&<>"]/g, character => `&#${character.charCodeAt(0)};`)
  response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', Connection: 'close' })
  response.end(
    `<!doctype html><meta charset="utf-8"><meta name="color-scheme" content="light dark"><title>Tallowmere</title>` +
      `<p style="margin:40vh 2em 0;text-align:center;font:1.1em system-ui">${text}</p>`,
  )
}
