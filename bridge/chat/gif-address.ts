import { buildValues } from '../build-values.ts'

/** Whether an address names a GIF on the GIF service's media host. A build without the host knows no such address. */
export function isGifAddress(address: string, host = buildValues.gifMediaHost): boolean {
  const start = `https://${host}/`
  return host !== '' && address.startsWith(start) && /^[^\s?#]+\.gif$/.test(address.slice(start.length))
}
