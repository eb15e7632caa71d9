// By which words the message of a schedule or a heartbeat is known again.

/** Ends the prompt of a schedule whose answer goes out through a bot, and says to the companion how. */
const LAST_LINE = /(?<=\n\n)\[Deliver via (telegram|discord): "((?:[^"\\]|\\.)*)"\][^\n]*$/

/** Ends what a heartbeat says: it mostly has nothing to send. */
export const MAY_STAY_QUIET =
  "If nothing needs doing, end quietly with a brief note to yourself, and don't message anybody."

/** Stands between a heartbeat's nudge and what the person adds. */
export const INSTRUCTIONS = 'Instructions for this heartbeat:'

/** Begins the id of each message that a schedule sends. */
export const FROM_SCHEDULE = 'schedule-'

interface Delivery {
  /** What stands before the line. */
  before: string
  channel: 'telegram' | 'discord'
  /** The bot's. */
  name: string
}

/** What the person wrote. */
export const withoutDelivery = (prompt: string) => (readDelivery(prompt)?.before ?? prompt).trimEnd()

export function readDelivery(prompt: string): Delivery | undefined {
  const found = LAST_LINE.exec(prompt)
  if (!found) return undefined
  const [, channel, name = ''] = found
  return {
    before: prompt.slice(0, found.index),
    channel: channel as Delivery['channel'],
    name: name.replace(/\\(.)/g, '$1'),
  }
}
