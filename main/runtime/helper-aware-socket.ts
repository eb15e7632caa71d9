// The socket class of every agent client. Frames about a companion's helpers go to whoever keeps record of them, and
// a helper's own stream is kept from the client, which would take it for the companion's.

import WebSocket from 'ws'
import type { SocketClass } from '#letta-client'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { isRecord } from '../../ground/is-record.ts'
import { parseJson } from '../../ground/parse-json.ts'

export interface HelperRecords {
  /** Takes what the runtime says of a chat's helpers. */
  applySnapshot(chatId: string, entries: unknown[]): void
  /** Takes one streamed message of a helper. */
  applyStep(chatId: string, helperId: string, delta: Record<string, unknown>): void
}

type MessageListener = ((event: WebSocket.MessageEvent) => void) | { handleEvent(event: WebSocket.MessageEvent): void }

export function helperAwareWebSocket(records: HelperRecords): SocketClass {
  return class HelperAwareWebSocket extends WebSocket {
    readonly #wrappers = new Map<unknown, (event: WebSocket.MessageEvent) => void>()
    /** The frame that is being handed out, as it left the filter: read once, however many listen. */
    #frame: { text: string; filtered: string } | null = null

    constructor(url: string, options?: WebSocket.ClientOptions) {
      super(url, options)
      // Registered before everybody else, so that it runs first for each frame.
      this.on('message', () => {
        this.#frame = null
      })
    }

    override addEventListener(type: string, listener: unknown, options?: { once?: boolean }): void {
      if (type !== 'message') {
        super.addEventListener(type as 'message', listener as never, options)
        return
      }
      if (this.#wrappers.has(listener)) return
      const wrapper = (event: WebSocket.MessageEvent) => {
        if (options?.once) this.#wrappers.delete(listener)
        const given = listener as MessageListener
        const shown = this.#shown(event)
        if (typeof given === 'function') given.call(this, shown)
        else given.handleEvent(shown)
      }
      this.#wrappers.set(listener, wrapper)
      super.addEventListener('message', wrapper, options)
    }

    override removeEventListener(type: string, listener: unknown): void {
      const wrapper = type === 'message' ? this.#wrappers.get(listener) : undefined
      if (wrapper) this.#wrappers.delete(listener)
      super.removeEventListener(type as 'message', (wrapper ?? listener) as never)
    }

    #shown(event: WebSocket.MessageEvent): WebSocket.MessageEvent {
      const text = textOf(event.data)
      if (text === null) return event
      this.#frame ??= { text, filtered: filterHelperFrame(text, records) }
      const { filtered } = this.#frame
      return filtered === this.#frame.text ? event : { type: 'message', data: filtered, target: this }
    }
  }
}

function textOf(data: unknown): string | null {
  if (typeof data === 'string') return data
  if (Array.isArray(data)) return Buffer.concat(data).toString('utf8')
  if (data instanceof ArrayBuffer) return Buffer.from(data).toString('utf8')
  return ArrayBuffer.isView(data) ? Buffer.from(data.buffer, data.byteOffset, data.byteLength).toString('utf8') : null
}

/** Records what a frame says of helpers and gives the text that the client is to see. */
function filterHelperFrame(text: string, records: HelperRecords): string {
  // Nearly every frame passes here, so only the few that can matter are parsed.
  if (!text.includes('subagent')) return text
  const frame = parseJson(text)
  if (!isRecord(frame)) return text
  const chatId = chatIdOf(frame.runtime)
  if (frame.type === 'update_subagent_state' && chatId && Array.isArray(frame.subagents)) {
    records.applySnapshot(chatId, frame.subagents)
  }
  if (frame.type !== 'stream_delta' || typeof frame.subagent_id !== 'string') return text
  if (chatId && isRecord(frame.delta)) records.applyStep(chatId, frame.subagent_id, frame.delta)
  return JSON.stringify({ ...frame, type: 'tallowmere_subagent_delta' })
}

/** The application's id of the chat that a frame is about. */
function chatIdOf(runtime: unknown): string | null {
  if (!isRecord(runtime) || typeof runtime.conversation_id !== 'string') return null
  if (runtime.conversation_id !== 'default') return runtime.conversation_id
  return typeof runtime.agent_id === 'string' && runtime.agent_id ? mainChatId(runtime.agent_id) : null
}
