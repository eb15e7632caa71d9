// A bot's listening policy can only name where it listens. So a mute is laid over it by naming every other channel.

/** Channel ids, or their modes with "*" for the others. Empty: mentions, everywhere. */
export type ListeningPolicy = string[] | Record<string, string>

const MENTIONS = 'mention-only'
/** No channel has this id, and an empty policy would mean everywhere. */
const NOWHERE = '0'

function asMap(policy: ListeningPolicy): Record<string, string> {
  if (Object.keys(policy).length === 0) return { '*': MENTIONS }
  return Array.isArray(policy) ? Object.fromEntries(policy.filter(id => id !== '*').map(id => [id, MENTIONS])) : policy
}

export function muteOverlay(baseline: ListeningPolicy, muted: string[], channels: { id: string }[]): ListeningPolicy {
  const { '*': others, ...entries } = asMap(baseline)
  if (others) for (const { id } of channels) entries[id] ??= others
  for (const id of muted) delete entries[id]
  return Object.keys(entries).length > 0 ? entries : { [NOWHERE]: MENTIONS }
}

/** The baseline with the channels that the runtime has opened since; the very same one when there are none. */
export function preserveRuntimeOpen(
  baseline: ListeningPolicy,
  live: ListeningPolicy,
  muted: string[],
): ListeningPolicy {
  if (Array.isArray(live)) return baseline
  const map = asMap(baseline)
  const opened = Object.entries(live).filter(
    ([id, mode]) => mode === 'open' && !['*', NOWHERE, ...muted].includes(id) && (map[id] ?? map['*']) !== 'open',
  )
  return opened.length > 0 ? { ...map, ...Object.fromEntries(opened) } : baseline
}
