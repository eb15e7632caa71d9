// The helpers of a chat that another computer runs, as Ruror Oviva passes its news on.
import WebSocket from 'ws'
import { isRecord } from '../../ground/is-record.ts'
import { parseJson } from '../../ground/parse-json.ts'
import { type Clock, systemClock } from '../system/clock.ts'
import { every } from '../system/every.ts'
import { type HelperFeed, namesHelper } from './helper-feed.ts'

/**
 * Each ping also checks whether the observation is still wanted, so a quiet one ends at most this
 * long after it was given up.
 */
const PING_MS = 10_000
const LONGEST_OBSERVATION_MS = 60 * 60_000
const MAX_REMEMBERED_KEYS = 1000

type Channel = 'control' | 'stream'

interface RemoteHelpers {
  chatId: string
  agentId: string
  /** The chat's id as the runtime has it. */
  conversationId: string
  /** Which computer's connection runs the chat. */
  connectionId: string
  /**
   * Must be an http or https address; the sockets use ws or wss accordingly.
   */
  baseUrl: string
  token: string
  /** Whether the observation is still wanted. */
  current(): boolean
  /** Whether its end may leave the helpers unobserved; `current` when it isn't given. */
  canRetire?(): boolean
  /** Told once. */
  closed(): void
}

/** Feeds the record until somebody closes this, or the other side does. */
export function observeRemoteHelpers(feed: HelperFeed, options: RemoteHelpers, clock: Clock = systemClock): () => void {
  const { chatId, agentId, conversationId, current, canRetire = current } = options
  // The feed's generation at the start. Once it differs, this observation closes itself and no
  // longer touches the feed's helpers.
  const generation = feed.helperFeedGeneration()
  const isSameFeed = () => feed.helperFeedGeneration() === generation
  const sockets: WebSocket[] = []
  const timers: (() => void)[] = []
  const isNew = newsOnly()
  let isOpen = true

  // `isOpen` is cleared first because closing a socket raises its own `close` event, which leads
  // back here. Without that, `closed` would be told several times.
  function close(): void {
    if (!isOpen) return
    isOpen = false
    for (const stop of timers) stop()
    for (const socket of sockets) socket.close()
    if (isSameFeed() && canRetire()) feed.markHelpersUnobserved(chatId)
    options.closed()
  }

  // More than a question: an observation that is no longer wanted is ended here.
  function isActive(): boolean {
    if (isOpen && !(isSameFeed() && current())) close()
    return isOpen
  }

  function send(socket: WebSocket, frame: object): void {
    // `ws` throws when something is sent while the socket still connects, and the catch below
    // would then end the whole observation.
    if (socket.readyState !== WebSocket.OPEN) return
    try {
      socket.send(JSON.stringify(frame))
    } catch {
      close()
    }
  }

  function take(socket: WebSocket, channel: Channel, data: string): void {
    if (!isActive()) return
    const frame = parse(data)
    if (!frame) return
    // Acknowledged before the chat is compared, so frames of other chats are confirmed as well.
    if (typeof frame.seq === 'number') send(socket, { type: 'ack', seq: frame.seq })
    const { runtime, type, subagents, subagent_id: helperId, delta } = frame
    const isOurs = isRecord(runtime) && runtime.agent_id === agentId && runtime.conversation_id === conversationId
    if (!isOurs) return
    // The entries are checked before `isNew`, which remembers what it sees: a list with an unnamed
    // helper must not use up its number. Such a list is dropped whole, because a snapshot ends the
    // helpers that it leaves out.
    if (type === 'update_subagent_state' && Array.isArray(subagents) && subagents.every(namesHelper)) {
      if (isNew(frame)) feed.settleFromSnapshot(chatId, subagents)
    } else if (type === 'stream_delta' && channel === 'stream' && isNew(frame)) {
      // Deltas are taken from the `stream` socket alone; on `control` they are passed over before
      // `isNew` can note their number.
      if (typeof helperId === 'string' && isRecord(delta)) feed.applyStep(chatId, helperId, delta)
    }
  }

  try {
    for (const channel of ['control', 'stream'] as const) {
      const headers = { Authorization: `Bearer ${options.token}` }
      const socket = new WebSocket(relayAddress(options, channel), { headers })
      sockets.push(socket)
      socket.on('error', close)
      socket.on('close', close)
      socket.on('message', data => take(socket, channel, String(data)))
    }
  } catch (error) {
    // If the second socket can't be created, the first would otherwise stay open with nobody
    // holding a way to close it.
    for (const socket of sockets) socket.close()
    throw error
  }
  const ping = () => {
    if (isActive()) for (const socket of sockets) send(socket, { type: 'ping' })
  }
  timers.push(every(clock, PING_MS, ping), clock.after(LONGEST_OBSERVATION_MS, close))
  return close
}

function relayAddress({ baseUrl, connectionId, agentId, conversationId }: RemoteHelpers, channel: Channel): URL {
  const address = URL.parse(baseUrl)
  if (address?.protocol !== 'https:' && address?.protocol !== 'http:') throw new Error('Invalid helper relay URL')
  address.protocol = address.protocol === 'https:' ? 'wss:' : 'ws:'
  // Encoding keeps a connection id with a slash within one segment of the path.
  address.pathname = `/v1/environments/${encodeURIComponent(connectionId)}/status/ws`
  address.search = new URLSearchParams({ agentId, conversationId, channel }).toString()
  return address
}

function parse(data: string): Record<string, unknown> | null {
  const frame = parseJson(data)
  return isRecord(frame) ? frame : null
}

/** Both sockets may bring the same frame, and a socket may bring an old one again. */
function newsOnly(): (frame: Record<string, unknown>) => boolean {
  const keys = new Set<string>()
  // The highest number so far for each frame type. After a 5, a 4 or another 5 of that type is
  // old, while a 1 of another type is still news.
  const lastOf = new Map<unknown, number>()
  return ({ type, idempotency_key: key, event_seq: count }) => {
    // A repeated key is turned away before the count is noted, so it can't raise the limit for
    // later frames.
    if (typeof key === 'string' && keys.has(key)) return false
    if (typeof count === 'number') {
      if (count <= (lastOf.get(type) ?? Number.NEGATIVE_INFINITY)) return false
      lastOf.set(type, count)
    }
    if (typeof key === 'string') {
      keys.add(key)
      // A set keeps the order of insertion, so the first key is the oldest: the 1001st pushes out
      // the first.
      if (keys.size > MAX_REMEMBERED_KEYS) keys.delete(keys.values().next().value!)
    }
    return true
  }
}
