// Turns a Discord bot off and on in single channels. The policy from before the first mute is given back after the last.
import type { MutedChannel } from '../../../bridge/records/channels.ts'
import { fieldsOf } from '../../../ground/is-record.ts'
import { withOwnedBot } from '../bots/bots.ts'
import { type DiscordBots, discordBot, readConfig, undoAfter, writeConfig } from './discord-bots.ts'
import { channelIsGone, TALKABLE } from './discord-reader.ts'
import { type ListeningPolicy, muteOverlay, preserveRuntimeOpen } from './listening-policy.ts'

/**
 * Compares the JSON text, so the order of keys counts. Equal policies in another order pass for
 * different, which costs one more write and nothing else.
 */
const isSame = (one: ListeningPolicy, other: ListeningPolicy) => JSON.stringify(one) === JSON.stringify(other)

/**
 * A config without the field reads as the empty policy: mentions, everywhere.
 */
const readPolicy = async (bots: DiscordBots, accountId: string) =>
  ((await readConfig(bots, accountId)).allowed_channels ?? []) as ListeningPolicy

const writePolicy = (bots: DiscordBots, accountId: string, allowed_channels: ListeningPolicy) =>
  writeConfig(bots, accountId, { allowed_channels })

/**
 * `live` is what the gateway has now, with the mutes laid over it; `stored` is the policy from
 * before them, undefined while nothing is muted. Then the live one becomes the baseline.
 */
async function policiesOf(bots: DiscordBots, accountId: string, muted: string[]) {
  const live = await readPolicy(bots, accountId)
  const stored = bots.settings.discordListeningBaseline<ListeningPolicy>(accountId)
  return { live, stored, baseline: preserveRuntimeOpen(stored ?? live, live, muted) }
}

export async function listMutedChannels(
  bots: DiscordBots,
  accountId: string,
  agentId: string,
): Promise<MutedChannel[]> {
  const { reader, records, settings } = bots
  // Somebody who doesn't own the bot gets an empty list, not an error.
  const muted = records.ownerHere(accountId) === agentId ? settings.discordMutedChannels(accountId) : []
  if (muted.length > 0) await reader.prepareDiscordLabels([accountId])
  return muted.map(chatId => ({ accountId, chatId, label: reader.discordChannelLabel(chatId) }))
}

/** Keeps the mutes in force, and lets the bot hear channels that are new. */
export async function syncListening(bots: DiscordBots, accountId: string): Promise<void> {
  const muted = bots.settings.discordMutedChannels(accountId)
  if (muted.length === 0) return
  // Listed before anything is stored or written: if Discord fails, the policy stays as it is.
  const channels = await bots.reader.serverChannels(accountId)
  const { live, stored, baseline } = await policiesOf(bots, accountId, muted)
  const overlay = muteOverlay(baseline, muted, channels)
  // Compared by identity, which works because `preserveRuntimeOpen` returns the very same object
  // when no channel was opened.
  if (baseline !== stored) bots.settings.setDiscordListeningBaseline(accountId, baseline)
  if (!isSame(overlay, live)) await writePolicy(bots, accountId, overlay)
}

export function setDiscordChannelListening(
  bots: DiscordBots,
  accountId: string,
  chatId: string,
  on: boolean,
  agentId: string,
): Promise<void> {
  const { settings } = bots
  return withOwnedBot(bots, accountId, agentId, 'be turned off in a channel', async () => {
    const before = settings.discordMutedChannels(accountId)
    // Turning off a muted channel compares true with false, and turning on one that isn't muted
    // false with true: both are done already. Past this line, `on` also says whether the channel
    // was muted before.
    if (before.includes(chatId) !== on) return
    // Asked only when turning off, so a mute can be lifted even if the channel is gone.
    if (!on && !(await isStillThere(bots, accountId, chatId))) {
      await bots.gatewayRequest('channel_route_remove', { ...discordBot(accountId), chat_id: chatId })
      settings.setDiscordChannelChat(`${accountId}:${chatId}`, '')
      return
    }
    const { live, stored, baseline } = await policiesOf(bots, accountId, before)
    const muted = on ? before.filter(id => id !== chatId) : [...before, chatId]
    const policy =
      muted.length > 0 ? muteOverlay(baseline, muted, await bots.reader.serverChannels(accountId)) : baseline

    // Must be stored before the overlay is written, because afterwards the live policy no longer
    // shows what the person had.
    settings.setDiscordListeningBaseline(accountId, baseline)
    let wasWritten = false
    try {
      await writePolicy(bots, accountId, policy)
      wasWritten = true
      settings.setDiscordChannelMuted(accountId, chatId, !on)
      // Cleared only with the last mute, so that the next first mute starts from the policy of its
      // own time.
      if (muted.length === 0) settings.setDiscordListeningBaseline(accountId)
    } catch (error) {
      // Stays false if writing back fails, and then the last step of the undo keeps the baseline.
      let isBack = false
      const writeBack = async () => {
        // A write that wasn't answered may have been made.
        if (wasWritten || !isSame(await readPolicy(bots, accountId), live)) await writePolicy(bots, accountId, live)
        isBack = true
      }
      // `undoAfter` runs these in order and goes on past a failure. The policy comes first because
      // the baseline's step depends on how that went.
      const undo = [
        writeBack,
        () => settings.setDiscordChannelMuted(accountId, chatId, on),
        // While the overlay may stand, the baseline is all that is left of the policy.
        () => isBack && settings.setDiscordListeningBaseline(accountId, stored),
      ]
      await undoAfter(error, undo, 'Discord listening change and rollback failed')
    }
  })
}

/** Fails for a chat that can't be turned off by itself. */
async function isStillThere({ reader }: DiscordBots, accountId: string, chatId: string): Promise<boolean> {
  try {
    const { guild_id, type } = fieldsOf(await reader.discordGet(accountId, `/channels/${chatId}`))
    // A direct chat has no `guild_id`, and a thread or forum has a type that isn't listed; both
    // end in the error below.
    if (guild_id && TALKABLE.includes(Number(type))) return true
  } catch (error) {
    // Only a 403 or 404 means gone. Taking a passing failure for that would remove the route of a
    // channel that still exists.
    if (channelIsGone(error)) return false
    throw error
  }
  throw new Error(
    "Only server channels can be turned off individually. Threads follow their parent channel's listening policy.",
  )
}
