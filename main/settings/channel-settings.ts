/*
 * Reads and changes what the settings file holds for Telegram and Discord bots. The methods load
 * the settings anew and store results with file.change, so nothing is kept here between calls.
 * Many fields are maps or lists by account id, while the chats of Discord bots lie in two flat
 * maps whose keys begin with the account id and a colon. Forgetting, reading and restoring those
 * chats all depend on that form of key.
 */
import { createHmac, randomBytes } from 'node:crypto'
import type { ChatMode } from '../../bridge/records/channels.ts'
import { withEntry, withMember, withoutPrefix } from './keyed-map.ts'
import type { SettingsFile } from './settings-file.ts'
import type { ForeignRecord } from './stored-settings.ts'

const MAX_DECLINED = 200
/**
 * Beyond this many the first in the list drops out, and knowsChannelBot no longer knows it.
 */
const MAX_FORMER = 200

/** Where a Discord bot's server messages go. The chats are under their keys in the settings. */
export interface DiscordChatTargets {
  /** Null: none was ever chosen. */
  mode: ChatMode | null
  /**
   * The keys keep their account prefix, since restoreDiscordChatTargets puts them back as they
   * are.
   */
  serverChats: Record<string, string>
  channelChats: Record<string, string>
}

/** What is remembered of the Telegram and Discord bots, each under its account id. */
export function channelSettings(file: SettingsFile) {
  // The colon ends the id, so that forgetting bot leaves bot2:1 alone. The result holds both maps,
  // ready to be spread into one file.change.
  const withoutChatTargets = (accountId: string) => ({
    discordServerChats: withoutPrefix(file.load().discordServerChats, `${accountId}:`),
    discordChannelChats: withoutPrefix(file.load().discordChannelChats, `${accountId}:`),
  })

  return {
    channelsUsed: () => file.load().channelsUsed === true,
    markChannelsUsed(): void {
      if (file.load().channelsUsed !== true) file.change({ channelsUsed: true })
    },

    channelBot: <Bot extends ForeignRecord>(accountId: string) =>
      (file.load().channelBots?.[accountId] as Bot | undefined) ?? null,
    channelBots: <Bot extends ForeignRecord>() => ({ ...file.load().channelBots }) as Record<string, Bot>,
    setChannelBot(accountId: string, record: ForeignRecord): void {
      file.change({ channelBots: withEntry(file.load().channelBots, accountId, record) })
    },
    forgetChannelBot(accountId: string): void {
      // The bot moves from one field to the other in a single change, so there is no stored state
      // in between in which knowsChannelBot would deny it.
      const former = withMember(file.load().formerChannelBots, accountId, true)?.slice(-MAX_FORMER)
      file.change({ channelBots: withEntry(file.load().channelBots, accountId, null), formerChannelBots: former })
    },
    /** Whether the bot is set up here, or was. */
    knowsChannelBot: (accountId: string) =>
      file.load().channelBots?.[accountId] !== undefined ||
      (file.load().formerChannelBots?.includes(accountId) ?? false),

    /** Whether only the person themselves may write to the bot. */
    channelJustMe: (accountId: string) => file.load().channelJustMe?.includes(accountId) ?? false,
    setChannelJustMe(accountId: string, on: boolean): void {
      file.change({ channelJustMe: withMember(file.load().channelJustMe, accountId, on) })
    },

    channelChatModes: () => file.load().channelChatModes ?? {},
    // Without a stored mode this gives channel, while discordChatTargets gives null, so that a
    // restore can tell that nothing was chosen.
    channelChatMode: (accountId: string) => file.load().channelChatModes?.[accountId] ?? 'channel',
    setChannelChatModeSetting(accountId: string, mode: ChatMode): void {
      file.change({ channelChatModes: withEntry(file.load().channelChatModes, accountId, mode) })
    },

    /** How the bot listened before channels were muted. */
    discordListeningBaseline: <Policy extends ForeignRecord>(accountId: string) =>
      file.load().discordListeningBaselines?.[accountId] as Policy | undefined,
    setDiscordListeningBaseline(accountId: string, policy?: ForeignRecord): void {
      file.change({ discordListeningBaselines: withEntry(file.load().discordListeningBaselines, accountId, policy) })
    },

    discordChannelChats: () => file.load().discordChannelChats ?? {},
    setDiscordChannelChat(key: string, conversationId: string): void {
      // An empty id becomes null, and null takes the entry out of the map.
      file.change({ discordChannelChats: withEntry(file.load().discordChannelChats, key, conversationId || null) })
    },
    discordServerChats: () => file.load().discordServerChats ?? {},
    setDiscordServerChat(key: string, conversationId: string): void {
      file.change({ discordServerChats: withEntry(file.load().discordServerChats, key, conversationId) })
    },

    /** The muted channels of one bot; without one, the bots that have muted channels. */
    discordMutedChannels(accountId?: string): string[] {
      const muted = file.load().discordMutedChannels ?? {}
      return accountId === undefined ? Object.keys(muted).filter(id => muted[id]?.length) : (muted[accountId] ?? [])
    },
    setDiscordChannelMuted(accountId: string, chatId: string, muted: boolean): void {
      const all = file.load().discordMutedChannels
      file.change({ discordMutedChannels: withEntry(all, accountId, withMember(all?.[accountId], chatId, muted)) })
    },

    forgetDiscordAccount(accountId: string): void {
      // The mode is removed here, where forgetDiscordChatTargets sets it to main. The bot's record
      // and its channelJustMe entry are not touched.
      const { channelChatModes, discordMutedChannels, discordListeningBaselines } = file.load()
      file.change({
        channelChatModes: withEntry(channelChatModes, accountId, null),
        discordMutedChannels: withEntry(discordMutedChannels, accountId, null),
        discordListeningBaselines: withEntry(discordListeningBaselines, accountId, null),
        ...withoutChatTargets(accountId),
      })
    },
    /** From now on the bot answers in the companion's main chat. */
    forgetDiscordChatTargets(accountId: string): void {
      // main has to be stored: with no entry, channelChatMode would give channel.
      const channelChatModes = withEntry(file.load().channelChatModes, accountId, 'main')
      file.change({ channelChatModes, ...withoutChatTargets(accountId) })
    },
    discordChatTargets(accountId: string): DiscordChatTargets {
      const { channelChatModes, discordServerChats, discordChannelChats } = file.load()
      const own = (chats: Record<string, string> = {}) =>
        Object.fromEntries(Object.entries(chats).filter(([key]) => key.startsWith(`${accountId}:`)))
      const mode = channelChatModes?.[accountId] ?? null
      return { mode, serverChats: own(discordServerChats), channelChats: own(discordChannelChats) }
    },
    restoreDiscordChatTargets(accountId: string, { mode, serverChats, channelChats }: DiscordChatTargets): void {
      // The bot's present chats are taken out first, so that those added since the targets were
      // read don't survive. With bot:1 saved and bot:2 added later, bot:1 is left, next to the
      // entries of other bots. A mode of null removes the stored one.
      const others = withoutChatTargets(accountId)
      file.change({
        channelChatModes: withEntry(file.load().channelChatModes, accountId, mode),
        discordServerChats: { ...others.discordServerChats, ...serverChats },
        discordChannelChats: { ...others.discordChannelChats, ...channelChats },
      })
    },

    declinedPairings: () => file.load().declinedPairings ?? [],
    declinePairingCode(code: string): void {
      // A code that is already listed keeps its place, so declining it again doesn't save it from
      // the cut.
      file.change({ declinedPairings: withMember(file.load().declinedPairings, code, true).slice(-MAX_DECLINED) })
    },

    /** Tells the same bot token again without storing it. */
    channelTokenFingerprint(token: string): string {
      let salt = file.load().channelTokenSalt
      // The salt is made at the first use and must then stay: with another one the same token
      // would give another fingerprint.
      if (!salt) {
        salt = randomBytes(32).toString('hex')
        file.change({ channelTokenSalt: salt })
      }
      // The salt is used as text; decoding it from hex would change the fingerprints. Of the 64
      // hex digits the first 32 are kept.
      return createHmac('sha256', salt).update(token.trim()).digest('hex').slice(0, 32)
    },
  }
}
