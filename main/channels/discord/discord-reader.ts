// Learns from Discord, with a bot's own token, which servers and channels the bot is in.
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fieldsOf, isRecord, listOf, textOf } from '../../../ground/is-record.ts'
import { withTimeLimit } from '../../system/time-limit.ts'
import { freshAccount } from '../bots/accounts.ts'
import { addressOf, type Bots } from '../bots/bots.ts'

const CHANNELS_TTL_MS = 300_000
const FAILURE_BACKOFF_MS = 180_000
const ANSWER_MS = 10_000
/** Discord's first page; a bot in more would have channels that nobody here knows of. */
const MOST_SERVERS = 200
/** Text, voice, announcements and stages. */
export const TALKABLE = [0, 2, 5, 13]
/** Forums and media: only their threads are talked in. */
const OF_THREADS = [15, 16]

export interface ServerChannel {
  id: string
  name: string
  serverId: string
  serverName: string
  type: number
}

class DiscordRefusal extends Error {
  readonly status: number

  constructor(status: number) {
    super(`Discord answered ${status}`)
    this.status = status
  }
}

export const channelIsGone = (failure: unknown) =>
  failure instanceof DiscordRefusal && [403, 404].includes(failure.status)

export class DiscordReader {
  readonly #bots: Bots
  readonly #apiUrl: () => string
  /** Each bot's last listing, also one that failed or is still under way, and until when it counts. */
  readonly #listings = new Map<string, { channels: Promise<ServerChannel[]>; until: number }>()
  readonly #labels = new Map<string, string>()

  constructor(bots: Bots, apiUrl: () => string) {
    this.#bots = bots
    this.#apiUrl = apiUrl
  }

  forgetListings(): void {
    this.#listings.clear()
  }

  discordChannelLabel = (chatId: string): string | null => this.#labels.get(chatId) ?? null

  async prepareDiscordLabels(accountIds: Iterable<string>): Promise<void> {
    await Promise.allSettled([...accountIds].map(accountId => this.serverChannels(accountId)))
  }

  /** From the gateway's own file; null for a bot that isn't on Discord. The token is empty where it is sealed there. */
  botAccount(accountId: string): { token: string; agentId: string } | null {
    try {
      const { accounts } = JSON.parse(readFileSync(join(this.#bots.folderOf('discord'), 'accounts.json'), 'utf8'))
      const entry = fieldsOf(listOf(accounts).find(entry => isRecord(entry) && entry.accountId === accountId))
      const token = textOf(entry.token).trim()
      return token || entry.sealedToken ? { token, agentId: textOf(entry.agentId) } : null
    } catch {
      return null
    }
  }

  /** Only the gateway opens a sealed one. */
  async #tokenOf(accountId: string): Promise<string | undefined> {
    const kept = this.botAccount(accountId)
    if (!kept || kept.token) return kept?.token
    const account = await freshAccount(this.#bots, addressOf('discord', accountId))
    return textOf(fieldsOf(account?.config).token).trim()
  }

  async discordGet(accountId: string, path: string): Promise<unknown> {
    const token = await this.#tokenOf(accountId)
    // Of a token that can't be a header, the failure would quote the whole text.
    if (!token || !/^[\x21-\x7e]+$/.test(token)) throw new Error('Discord bot credentials are unavailable')
    return withTimeLimit(this.#bots.clock, ANSWER_MS, async signal => {
      const address = `${this.#apiUrl().replace(/\/+$/, '')}${path}`
      const response = await fetch(address, { headers: { Authorization: `Bot ${token}` }, signal }).catch(cause => {
        throw new Error("Couldn't reach Discord. Check the internet connection and try again.", { cause })
      })
      if (response.ok) return response.json()
      await response.body?.cancel()
      throw new DiscordRefusal(response.status)
    })
  }

  serverChannels(accountId: string): Promise<ServerChannel[]> {
    const { now } = this.#bots.clock
    const known = this.#listings.get(accountId)
    if (known && now() < known.until) return known.channels
    const listing = { channels: this.#listServerChannels(accountId), until: Number.POSITIVE_INFINITY }
    const keepFor = (ms: number) => () => {
      listing.until = now() + ms
    }
    listing.channels.then(keepFor(CHANNELS_TTL_MS), keepFor(FAILURE_BACKOFF_MS))
    this.#listings.set(accountId, listing)
    return listing.channels
  }

  async #listServerChannels(accountId: string): Promise<ServerChannel[]> {
    const servers = await this.#list(accountId, '/users/@me/guilds')
    if (servers.length >= MOST_SERVERS) throw new Error('Too many Discord servers to safely enumerate channel policy')
    const channels: ServerChannel[] = []
    for (const server of servers) {
      const [serverId, serverName] = [textOf(server.id), textOf(server.name)]
      for (const channel of await this.#list(accountId, `/guilds/${serverId}/channels`)) {
        const [id, type] = [textOf(channel.id), Number(channel.type)]
        if (!TALKABLE.includes(type) && !OF_THREADS.includes(type)) continue
        const name = textOf(channel.name) || id
        channels.push({ id, name, serverId, serverName, type })
        this.#labels.set(id, `#${name} · ${serverName}`)
      }
    }
    return channels
  }

  /** Taken for empty, a wrong answer would turn the bot off everywhere. */
  async #list(accountId: string, path: string): Promise<Record<string, unknown>[]> {
    const answer = await this.discordGet(accountId, path)
    if (!Array.isArray(answer)) throw new Error("Discord's answer could not be read")
    return answer.map(fieldsOf)
  }

  /** Null for a direct chat, and for one that is gone. */
  async serverOf(accountId: string, chatId: string): Promise<{ id: string; name: string } | null> {
    const listed = (await this.serverChannels(accountId)).find(({ id }) => id === chatId)
    if (listed) return { id: listed.serverId, name: listed.serverName }
    try {
      const id = textOf(fieldsOf(await this.discordGet(accountId, `/channels/${chatId}`)).guild_id)
      if (!id) return null
      return { id, name: textOf(fieldsOf(await this.discordGet(accountId, `/guilds/${id}`)).name) || 'Discord server' }
    } catch (error) {
      // The route of one deleted thread would else refuse every change of the chat mode, and has no button to go by.
      if (channelIsGone(error)) return null
      throw error
    }
  }
}
