// For requests that stay open all day: a bot's wait for messages, a tool server's stream of events.

interface Dispatcher {
  dispatch(request: object, handler: object): boolean
}

/** Where Node keeps what carries the requests of `fetch`, with the proxy that the environment may name. */
const USUAL = Symbol.for('undici.globalDispatcher.1')

const dispatcher: Dispatcher = {
  dispatch: (request, handler) =>
    (Reflect.get(globalThis, USUAL) as Dispatcher).dispatch({ ...request, headersTimeout: 0, bodyTimeout: 0 }, handler),
}

/**
 * `fetch` without its own limits of five minutes: to watch them it wakes the process twice a second for as long as a
 * request is open. How long to wait is for the caller's signal to say.
 */
export const fetchPatiently: typeof fetch = (address, options) =>
  fetch(address, { ...options, dispatcher } as RequestInit)
