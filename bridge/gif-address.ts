/** The host that the GIF service gives its pictures from. Empty: this build has none, and no address counts. */
export const GIF_MEDIA_HOST = ''

/** Whether an address names a GIF of the service. */
export function isGifAddress(address: string, host = GIF_MEDIA_HOST): boolean {
  const start = `https://${host}/`
  return host !== '' && address.startsWith(start) && /^[^\s?#]+\.gif$/.test(address.slice(start.length))
}
