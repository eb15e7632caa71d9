/*
 * Signs a person in to an MCP server with the OAuth code flow, using a small HTTP server on the
 * loopback address as the place the browser returns to. The listener has to start first, since its
 * port is part of the redirect URL that gets registered. The library's `auth` then runs twice:
 * once to register and open the browser, and once more to trade the received code for tokens. The
 * registration, the verifier and the tokens pass through `storage`, while the state value and the
 * discovery result live in memory for this one run.
 */
import { randomBytes } from 'node:crypto'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import {
  auth,
  extractWWWAuthenticateParams,
  type OAuthClientProvider,
  type OAuthDiscoveryState,
} from '@modelcontextprotocol/sdk/client/auth.js'
import { OAuthError } from '@modelcontextprotocol/sdk/server/auth/errors.js'
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js'
import type { FetchLike } from '@modelcontextprotocol/sdk/shared/transport.js'
import { unlessAborted } from '../../ground/unless-aborted.ts'
import type { ToolServerSignIn, ToolServerTokens } from './contract.ts'
import { LettaError, unreachedSentence } from './errors.ts'

/** Signs in to a tool server: registers with its sign-in server, and waits until the browser comes back here. */
export async function authorizeMcpServerWithStorage(request: ToolServerSignIn): Promise<ToolServerTokens> {
  const { agentId, storageNamespace, storage, serverName, serverUrl, openBrowser, signal } = request
  signal?.throwIfAborted()
  // The server's URL is part of the key, so the same server name at another address finds no
  // earlier registration or tokens.
  const key = (what: string) => [storageNamespace, agentId, serverName, serverUrl, what].join(' ')
  const load = async <T>(what: string): Promise<T | undefined> => {
    const text = await storage.get(key(what))
    return text === null ? undefined : JSON.parse(text)
  }
  const save = (what: string, value: unknown) => storage.set(key(what), JSON.stringify(value))

  // Made before the listener, which compares it with what the browser brings back.
  const state = randomBytes(16).toString('base64url')
  // This stands outside the `try`: if listening fails, there is nothing to close yet.
  const redirect = await listenForRedirect(state)
  let discovered: OAuthDiscoveryState | undefined
  // Tells the `catch` below whether the flow got as far as the browser.
  let hasPage = false
  const provider: OAuthClientProvider = {
    redirectUrl: redirect.url,
    clientMetadata: {
      client_name: agentId,
      redirect_uris: [redirect.url],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => state,
    async clientInformation() {
      // The system picks the port anew for each run. A client registered for port 50001 is
      // therefore left aside when this run listens on 50002, and `undefined` makes the library
      // register again.
      const client = await load<OAuthClientInformationMixed & { redirect_uris?: string[] }>('client')
      // A registration is good for the address that it was made with.
      return client?.redirect_uris?.includes(redirect.url) ? client : undefined
    },
    // The spread comes last, so addresses in the server's answer win. Ours fill in where the
    // answer lists none, as the lookup above needs them.
    saveClientInformation: client => save('client', { redirect_uris: [redirect.url], ...client }),
    // Whoever asks for a sign-in wants the person to sign in.
    tokens: () => undefined,
    saveTokens: tokens => save('tokens', tokens),
    // Lets the second `auth` call reuse what the first one discovered.
    discoveryState: () => discovered,
    saveDiscoveryState: found => {
      discovered = found
    },
    saveCodeVerifier: verifier => save('verifier', verifier),
    // The library saves the verifier before it redirects, so it exists by the time the code is
    // exchanged.
    codeVerifier: async () => (await load<string>('verifier'))!,
    redirectToAuthorization(address) {
      // Set before the browser is opened, so that a failure of `openBrowser` itself also reaches
      // the caller unchanged.
      hasPage = true
      return openBrowser(address.href)
    },
  }
  const fetchFn = (url: string | URL, init?: RequestInit) => fetch(url, { ...init, signal })
  try {
    const options = { serverUrl, fetchFn, ...(await whatItAsksFor(serverUrl, fetchFn)) }
    // With no tokens and no code, this call ends by sending the person to the sign-in page.
    await auth(provider, options)
    // The same options go in again, so the exchange concerns the same server and scope. The wait
    // for the code ends early when `signal` aborts.
    await auth(provider, { ...options, authorizationCode: await unlessAborted(redirect.code, signal) })
    const { access_token, refresh_token, expires_in } = (await load<OAuthTokens>('tokens'))!
    const { client_id, client_secret } = (await load<OAuthClientInformationMixed>('client'))!
    return {
      access_token,
      client_id,
      ...(refresh_token && { refresh_token }),
      ...(client_secret && { client_secret }),
      ...(expires_in !== undefined && { expires_in }),
    }
  } catch (error) {
    // An abort also makes running requests fail. Checking it first gives the caller the abort
    // reason instead of such a follow-up error.
    signal?.throwIfAborted()
    const unreached = unreachedSentence(error)
    if (unreached) throw new LettaError(unreached, { cause: error })
    // Before a page was opened, an unexplained failure is taken to mean that the server offers no
    // sign-in. The original error stays as the cause.
    throw hasPage || isExplained(error as Error) ? error : new LettaError(NO_SIGN_IN, { cause: error })
  } finally {
    // Also runs after an abort or a failure, when the browser may never have come back; an open
    // listener would keep the process alive.
    redirect.close()
  }
}

const NO_SIGN_IN =
  'This server has no sign-in for applications. If it gave you an access token or an API key, add it again with that.'

/** Where a server that wants a key has no sign-in, the library only says what it couldn't read there. */
const isExplained = (error: Error) =>
  /^(?:Protected resource|HTTP 5)/.test(error.message) ||
  (error instanceof OAuthError && !/^(?:$|HTTP \d+: Invalid)/.test(error.message))

/** A refused request may name where the server is described, and the scope that it wants. */
async function whatItAsksFor(serverUrl: string, fetchFn: FetchLike) {
  const headers = { 'Content-Type': 'application/json', Accept: 'application/json, text/event-stream' }
  const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' })
  // The ping only gathers hints, so a failure here is dropped and `auth` goes on without them.
  const response = await fetchFn(serverUrl, { method: 'POST', headers, body }).catch(() => undefined)
  // Only the headers matter, and an event stream might not end by itself.
  await response?.body?.cancel()
  if (!response) return {}
  const { resourceMetadataUrl, scope } = extractWWWAuthenticateParams(response)
  return { resourceMetadataUrl, scope }
}

async function listenForRedirect(state: string) {
  const { promise: code, resolve, reject } = Promise.withResolvers<string>()
  // The browser may report an error before the code is awaited, or after `auth` has already
  // thrown. Without this handler Node would treat that as an unhandled rejection; whoever awaits
  // `code` still gets the error.
  code.catch(() => {})
  const server = createServer((request, response) => {
    const url = URL.parse(request.url ?? '', 'http://127.0.0.1')
    const answer = (status: number, text: string) => {
      response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8', Connection: 'close' })
      response.end(text)
    }
    // Browsers ask for other paths too, such as `/favicon.ico`. These leave the sign-in waiting.
    if (url?.pathname !== '/callback') return answer(404, '')
    const { searchParams } = url
    // A wrong state settles nothing, so the real callback can still arrive.
    if (searchParams.get('state') !== state) return answer(400, 'This sign-in link doesn’t match.')
    const given = searchParams.get('code')
    if (given) {
      answer(200, 'Signed in. You can close this tab.')
      resolve(given)
      return
    }
    const error = searchParams.get('error')
    // `||` also passes over an empty description: with `error=server_error` alone, the message is
    // "Sign-in failed: server_error".
    const reason = searchParams.get('error_description') || error || 'no code came back'
    const message = error === 'access_denied' ? 'Sign-in was cancelled.' : `Sign-in failed: ${reason}`
    answer(400, message)
    reject(new LettaError(message))
  })
  await listen(server)
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/callback`
  // `close` by itself only stops new connections; the browser's open ones have to be ended as
  // well.
  return { url, code, close: () => server.close().closeAllConnections() }
}

function listen(server: Server): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject)
    // Port 0 lets the system choose a free one, which can be read from the server once it listens.
    server.listen(0, '127.0.0.1', resolve)
  })
}
