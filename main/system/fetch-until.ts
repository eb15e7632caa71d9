/** A `fetch` that also gives up when `signal` fires: for a library whose calls take no signal of their own. */
export const fetchUntil =
  (signal?: AbortSignal): typeof fetch =>
  (address, init) =>
    fetch(address, { ...init, signal: AbortSignal.any([signal, init?.signal].filter(given => given != null)) })
