/**
 * Gives each place of the menu its id: a fixed word where there is one such place, a prefixed
 * device id for other computers, which placeDeviceId takes apart again.
 */
export const FOLLOW_PLACE_ID = 'follow'
export const APP_PLACE_ID = 'app'
export const THIS_PC_PLACE_ID = 'this-pc'
export const CLOUD_PLACE_ID = 'cloud'
const COMPUTER_PLACE_PREFIX = 'computer:'

export const computerPlaceId = (deviceId: string) => `${COMPUTER_PLACE_PREFIX}${deviceId}`

/** The device of a place that is another computer. */
export function placeDeviceId(placeId: string): string {
  const deviceId = placeId.startsWith(COMPUTER_PLACE_PREFIX) && placeId.slice(COMPUTER_PLACE_PREFIX.length)
  // Covers a missing prefix (false) and an empty rest (''): 'cloud' and 'computer:' both throw.
  if (!deviceId) throw new Error('That place cannot be resolved to a computer.')
  return deviceId
}
