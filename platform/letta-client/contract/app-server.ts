import type { ClientOptions, WebSocket } from 'ws'

/** `WebSocket` of the package `ws`, or a subclass of it. Frames are heard through `addEventListener` alone. */
export type SocketClass = new (url: string, options?: ClientOptions) => WebSocket

export interface AppServerOptions {
  url: string
  authToken?: string
  /** For a server that others use too: a secret by which it knows what this application began. */
  clientKey?: string
  WebSocket?: SocketClass
}

/** A frame of the control protocol, parsed. */
export type Frame = { type: string; request_id?: string; [field: string]: unknown }

export interface RuntimeScope {
  agent_id: string
  /** "default" for the agent's main chat. */
  conversation_id: string
}

export interface ServerInfo {
  protocol_version: number
  letta_code_version: string
  backend?: 'local' | 'api'
}

/** One open socket to a runtime, for one question at a time or many side by side. */
export interface AppServerClient {
  /** Hears every incoming frame; gives the operation that ends it. */
  onMessage(listener: (frame: Frame) => void): () => void
  /** Told when the socket closes; gives the operation that ends it. */
  onDisconnect(listener: () => void): () => void
  /** An id that is unique on this client. */
  nextRequestId(requestType: string): string
  /** Sends a frame and completes with the first incoming one that `accept` takes. */
  request<T extends Frame = Frame>(
    frame: Frame,
    accept: (frame: Frame) => boolean,
    options?: { timeoutMs?: number },
  ): Promise<T>
  /** Sends a frame without waiting. */
  send(frame: Frame): void
  /** Has the chat's state pushed; those frames reach the listeners before this completes. */
  sync(
    runtime: RuntimeScope,
    options: { recover_approvals: false; resume_interrupted_turn: false; timeoutMs?: number },
  ): Promise<Frame>
  serverInfo(): Promise<ServerInfo>
  close(): Promise<void>
}
