// One Discord bot. Its session is kept on disk: a gateway that comes back soon resumes it and is told what it missed.
import { setTimeout as wait } from 'node:timers/promises'
import { DiscordAPIError, RateLimitError, REST, type RESTOptions } from '@discordjs/rest'
import { type SessionInfo, WebSocketManager, WebSocketShardEvents } from '@discordjs/ws'
import { type DiscordMessage, fromDiscord, nameOf, type User } from './discord-messages.ts'
import {
  type ChatAddress,
  type Host,
  type Incoming,
  type IncomingFile,
  networkFailure,
  type OutgoingFile,
  type Platform,
  pauseAfter,
  type Receiver,
  TooMuch,
  withPatience,
} from './platform.ts'

const PUBLIC_API = 'https://discord.com/api/v10'
/** Servers, their messages, direct messages, and what stands in them. */
const INTENTS = (1 << 0) | (1 << 9) | (1 << 12) | (1 << 15)
const THREAD_TYPES = [10, 11, 12]
/** Text and news channels, the chats of voice channels, and threads. A forum has only threads. */
const ROOM_TYPES = [0, 2, 5, ...THREAD_TYPES]
/** So far back mentions in servers are looked for. */
const MISSED_MS = 7 * 24 * 3_600_000
const ANSWER_MS = 60_000
const LOOK_FOR_ROOM_MS = 1000
/** The most that Discord gives at once. */
const PAGE = 100
const SENT_KEPT = 100
const TOKEN_REFUSED = 'Discord refused the token (401 Unauthorized).'
/** Whatever a companion is talked into, it can't call everybody of a server. */
const allowed_mentions = { parse: ['users'], replied_user: true }

interface Position {
  sessions: Record<number, SessionInfo | null>
  ownId: string
  /** A server makes a role for each bot, and people mention either. A resumed session isn't told of them again. */
  ownRoles?: string[]
  /** The id of the latest message that was read; ids grow with time. */
  newest?: string
  /** Messages after this one may have been missed, and are still to be read. */
  missedAfter?: string | undefined
  /** The id that a message would have had when the bot was back to read them. */
  backAt?: string | undefined
  /** The ids of what was last sent from here: without a connection the bot isn't told of it. */
  sent?: string[]
}

/** A chat as it is read, of a server when it names one. */
interface Room {
  id: string
  guild_id?: string | undefined
  type?: number
  last_message_id?: string | null
}

/** Ids tell when they were given. */
const idAt = (ms: number) => `${BigInt(Math.max(ms - 1_420_070_400_000, 0)) << 22n}`
const laterOf = (one: string, other: string) => (BigInt(one) > BigInt(other) ? one : other)

export class Discord implements Platform {
  readonly limits = { text: 2000, caption: 2000, upload: 100 * 1024 * 1024 }
  readonly showsMarkdown = true
  makerId: string | undefined
  ownName: string | undefined
  readonly #host: Host
  readonly #rest: REST
  readonly #described = new Map<string, { name: string; parentId: string | null }>()
  #position: Position
  /** Attempts in a row that never reached Discord. */
  #failures = 0
  /** Counts the readings of missed messages; a later one takes the place of an earlier. */
  #readings = 0
  /** Discord tells of a message once: while the disk has no room for it, it waits here. */
  #unsaved: Incoming[] = []
  #lookingForRoom: NodeJS.Timeout | undefined

  constructor(host: Host) {
    this.#host = host
    this.#position = { sessions: {}, ownId: '', ...(host.position as Position | null) }
    const base = (host.env.DISCORD_API_BASE?.trim() || PUBLIC_API).replace(/\/+$/, '')
    this.#rest = new REST({
      api: base.replace(/\/v10$/, ''),
      version: '10',
      // A message that is sent again after a silence may arrive twice.
      retries: 0,
      timeout: ANSWER_MS,
      // It would wait an hour in silence, with every later message behind it.
      rejectOnRateLimit: () => true,
      makeRequest: fetch as unknown as RESTOptions['makeRequest'],
    }).setToken(host.token)
  }

  async start(): Promise<void> {
    const { token, signal } = this.#host
    // The token becomes a header, which takes no other signs.
    if (!/^[\x21-\x7e]+$/.test(token)) throw new Error(TOKEN_REFUSED)
    const socket = new WebSocketManager({
      token,
      intents: INTENTS,
      rest: this.#rest,
      retrieveSessionInfo: shard => this.#sessionOf(shard),
      updateSessionInfo: (shard, session) => {
        // The library gives a session up when the network is away; Discord may well still have it.
        if (signal.aborted || (!session && this.#failures > 0)) return
        this.#position = { ...this.#position, sessions: { ...this.#position.sessions, [shard]: session } }
        this.#handOver()
      },
    })
    const refusal = Promise.withResolvers<never>()
    let isUp = false
    socket.on(WebSocketShardEvents.Error, error => {
      if (isUp) this.#host.failed(refusalOf(error))
      else refusal.reject(refusalOf(error))
    })
    socket.on(WebSocketShardEvents.SocketError, error => {
      const failure = networkFailure('Discord', error)
      if (!isUp) return refusal.reject(failure)
      if (this.#failures++ === 0) this.#host.warn(failure)
      this.#host.troubled(failure)
    })
    socket.on(WebSocketShardEvents.Hello, () => {
      this.#failures = 0
      this.#host.troubled(null)
    })
    socket.on(WebSocketShardEvents.Dispatch, ({ t, d }) => {
      try {
        if (t === 'READY') this.#began(d.user)
        else if (t === 'RESUMED') void this.#readMissed()
        else if (t === 'GUILD_CREATE') this.#learnRoles(d.roles ?? [])
        else if (t === 'GUILD_ROLE_CREATE') this.#learnRoles([d.role])
        else if (t === 'MESSAGE_CREATE') this.#take(d as DiscordMessage)
        else if (t === 'CHANNEL_UPDATE' || t === 'THREAD_UPDATE') this.#described.delete(d.id)
      } catch (error) {
        this.#host.warn(error)
      }
    })
    signal.addEventListener('abort', () => {
      // Any other code than the ordinary one leaves the session to be resumed.
      Promise.resolve(socket.destroy({ code: 4200 })).catch(this.#host.warn)
      this.#rest.clearHashSweeper()
      this.#rest.clearHandlerSweeper()
    })
    await this.#call(() => socket.fetchGatewayInformation())
    this.makerId = await this.#askForMaker()
    signal.throwIfAborted()
    await Promise.race([refusal.promise, socket.connect()])
    isUp = true
  }

  /** Without one the bot still answers those whom the person approves. */
  async #askForMaker(): Promise<string | undefined> {
    try {
      const application = await this.#rest.get('/oauth2/applications/@me')
      const { owner, team } = application as { owner?: { id: string }; team?: { owner_user_id: string } | null }
      return team?.owner_user_id ?? owner?.id
    } catch (error) {
      if (!(error instanceof DiscordAPIError)) throw networkFailure('Discord', error)
      this.#host.warn(`Discord didn't say who made the bot: ${error.message}`)
    }
  }

  /** Asked before each connection: the place to slow the library down, which would try twice a second, or to end it. */
  async #sessionOf(shard: number): Promise<SessionInfo | null> {
    if (this.#failures > 0) await wait(pauseAfter(this.#failures))
    if (this.#host.signal.aborted) await new Promise(() => {})
    return this.#position.sessions[shard] ?? null
  }

  /** A new session is told nothing of the time before it, so the chats are read. */
  #began({ id: ownId, ...names }: User): void {
    this.ownName = nameOf(names)
    const { newest, missedAfter = newest } = this.#position
    const backAt = this.#position.missedAfter ? this.#position.backAt : idAt(Date.now())
    this.#position = { ...this.#position, ownId, missedAfter, backAt }
    this.#handOver()
    void this.#readMissed()
  }

  #learnRoles(roles: { id: string; tags?: { bot_id?: string } }[]): void {
    const { ownId, ownRoles = [] } = this.#position
    const own = roles.flatMap(({ id, tags }) => (tags?.bot_id === ownId && !ownRoles.includes(id) ? [id] : []))
    if (own.length === 0) return
    this.#position = { ...this.#position, ownRoles: [...ownRoles, ...own] }
    this.#handOver()
  }

  /** The mark stays on disk until every chat is read: new messages move `newest` past the missed ones meanwhile. */
  async #readMissed(): Promise<void> {
    const { missedAfter } = this.#position
    if (!missedAfter) return
    const { signal } = this.#host
    const reading = ++this.#readings
    const goesOn = () => reading === this.#readings && !signal.aborted
    /** Gives undefined only when it is no longer wanted. */
    const patiently = async <Result>(read: () => Promise<Result>): Promise<Result | undefined> => {
      for (let failures = 0; goesOn(); ) {
        try {
          return await read()
        } catch (error) {
          if (failures === 0) this.#host.warn(networkFailure('Discord', error))
          await wait(pauseAfter(failures++), undefined, { signal }).catch(() => {})
        }
      }
      return undefined
    }
    const readAll = async (room: Room, from: string) => {
      let missed: Incoming[] = []
      for (let after: string | undefined = from; after; ) {
        const last: string = after
        const page = await patiently(() => this.#readPage(room, last))
        if (!page) return
        const incoming = this.#read(page)
        const answered = page.findLast(message => this.#wasSentElsewhere(message))?.id
        if (answered) missed = []
        // What was only said beside it in a server, the companion would now answer hours late.
        const counts = ({ id, addressed }: Incoming) => addressed && (!answered || BigInt(id) > BigInt(answered))
        missed.push(...incoming.filter(counts))
        after = page.length === PAGE ? page.at(-1)!.id : undefined
      }
      if (!goesOn()) return
      this.#unsaved.push(...missed)
      this.#handOver()
    }
    for (const id of this.#host.directChats()) await readAll({ id }, missedAfter)
    const lately = laterOf(missedAfter, idAt(Date.now() - MISSED_MS))
    for (const room of (await patiently(() => this.#roomsWithNews(lately))) ?? []) await readAll(room, lately)
    if (!goesOn()) return
    this.#position = { ...this.#position, missedAfter: undefined }
    this.#handOver()
  }

  /** The channels and threads of its servers in which somebody wrote after that message. */
  async #roomsWithNews(after: string): Promise<Room[]> {
    const read = <Result>(path: `/${string}`, without: Result) =>
      this.#rest.get(path).catch(error => {
        if (error instanceof DiscordAPIError) return without
        throw error
      }) as Promise<Result>
    const rooms: Room[] = []
    for (const { id: guild_id } of await read<{ id: string }[]>('/users/@me/guilds', [])) {
      const channels = await read<Room[]>(`/guilds/${guild_id}/channels`, [])
      const { threads } = await read<{ threads: Room[] }>(`/guilds/${guild_id}/threads/active`, { threads: [] })
      const isNews = ({ type = 0, last_message_id: last }: Room) =>
        ROOM_TYPES.includes(type) && last != null && laterOf(last, after) !== after
      rooms.push(...[...channels, ...threads].filter(isNews).map(({ id }) => ({ id, guild_id })))
    }
    return rooms
  }

  /**
   * While this computer was away, as for a repair, another one may have answered with the same bot. What was written
   * before such an answer is settled.
   */
  #wasSentElsewhere({ id, author }: DiscordMessage): boolean {
    const { ownId, backAt, sent = [] } = this.#position
    return author.id === ownId && !sent.includes(id) && backAt !== undefined && BigInt(id) < BigInt(backAt)
  }

  /** The next messages, the oldest first. A chat that Discord refuses has none. */
  async #readPage({ id, guild_id }: Room, after: string): Promise<DiscordMessage[]> {
    const query = new URLSearchParams({ after, limit: `${PAGE}` })
    const newestFirst = (await this.#rest.get(`/channels/${id}/messages`, { query }).catch(error => {
      if (!(error instanceof DiscordAPIError)) throw error
      // It sees only some of a server's channels.
      if (!guild_id) this.#host.warn(`Discord refused to show a direct chat: ${error.message}`)
      return []
    })) as DiscordMessage[]
    // Here Discord doesn't name the server.
    return newestFirst.toReversed().map(message => (guild_id ? { ...message, guild_id } : message))
  }

  #take(message: DiscordMessage): void {
    if (this.#host.signal.aborted) return
    this.#unsaved.push(...this.#read([message]))
    this.#handOver()
  }

  #read(messages: DiscordMessage[]): Incoming[] {
    for (const { id } of messages) {
      if (BigInt(id) > BigInt(this.#position.newest ?? 0)) this.#position = { ...this.#position, newest: id }
    }
    const { ownId, ownRoles = [] } = this.#position
    const self = { id: ownId, roles: ownRoles }
    return messages.flatMap(message => fromDiscord(message, self) ?? [])
  }

  /** The position goes only together with the messages before it. */
  #handOver(): void {
    clearTimeout(this.#lookingForRoom)
    try {
      this.#host.receive(this.#unsaved, this.#position)
      this.#unsaved = []
      this.#lookingForRoom = undefined
    } catch (error) {
      if (!this.#lookingForRoom) this.#host.warn(error)
      this.#lookingForRoom = setTimeout(() => this.#handOver(), LOOK_FOR_ROOM_MS)
    }
  }

  async describe(chatId: string) {
    const known = this.#described.get(chatId)
    if (known) return known
    const channel = await this.#call(() => this.#rest.get(`/channels/${chatId}`))
    const { name = chatId, type, parent_id = null } = channel as { name?: string; type: number; parent_id?: string }
    // The parent of an ordinary channel is its category.
    const described = { name, parentId: THREAD_TYPES.includes(type) ? parent_id : null }
    this.#described.set(chatId, described)
    return described
  }

  download({ source }: IncomingFile, signal: AbortSignal): Promise<Response> {
    return fetch(source, { signal }).catch(error => {
      throw networkFailure('Discord', error)
    })
  }

  async sendText(to: Receiver, content: string): Promise<string> {
    return this.#noted(await this.#send(to, () => this.#rest.post(messagesOf(to), { body: bodyOf(to, content) })))
  }

  async sendFile(to: Receiver, { name, data }: OutgoingFile, content: string): Promise<string> {
    const request = { body: bodyOf(to, content), files: [{ name, data }] }
    return this.#noted(await this.#send(to, () => this.#rest.post(messagesOf(to), request)))
  }

  #noted(message: unknown): string {
    const { id } = message as { id: string }
    this.#position = { ...this.#position, sent: [...(this.#position.sent ?? []), id].slice(-SENT_KEPT) }
    this.#handOver()
    // Taken for another computer's after a kill, it would settle questions that nobody has heard.
    this.#host.savePosition()
    return id
  }

  async react(to: Receiver, messageId: string, emoji: string, remove: boolean): Promise<void> {
    // A server's own emoji is written "<:name:id>" and asked for as "name:id".
    const name = emoji.replace(/^<a?:(\w+:\d+)>$/, '$1')
    if (/^\.+$/.test(name)) throw new Error('That is no emoji.')
    const route = `${messagesOf(to)}/${messageId}/reactions/${encodeURIComponent(name)}/@me` as const
    await this.#send(to, () => (remove ? this.#rest.delete(route) : this.#rest.put(route)))
  }

  #send(to: Receiver, request: () => Promise<unknown>): Promise<unknown> {
    return withPatience(to, () => this.#call(request))
  }

  async #call<Result>(request: () => Promise<Result>): Promise<Result> {
    try {
      return await request()
    } catch (error) {
      if (error instanceof RateLimitError) throw new TooMuch('Discord', Math.max(error.retryAfter, error.timeToReset))
      if (!(error instanceof DiscordAPIError)) throw networkFailure('Discord', error)
      throw new Error(error.status === 401 ? TOKEN_REFUSED : `Discord refused: ${error.message}`)
    }
  }
}

const bodyOf = ({ answers }: Receiver, content: string) => ({
  content,
  allowed_mentions,
  // The question may be deleted by now.
  ...(answers && { message_reference: { message_id: answers, fail_if_not_exists: false } }),
})

const messagesOf = ({ chatId }: ChatAddress) => `/channels/${chatId}/messages` as const

const refusalOf = ({ message }: Error) =>
  new Error(message === 'Authentication failed' ? TOKEN_REFUSED : `Discord refused the connection: ${message}.`)
