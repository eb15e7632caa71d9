// A small WebSocket server that plays the runtime's side of the control protocol, for tests.
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'

export type PlayedFrame = { type: string; request_id?: string; [field: string]: unknown }

export interface PlayedServer {
  url: string
  /** Every frame that came in. */
  heard: PlayedFrame[]
  /** Sends a frame to every open socket. */
  push(frame: unknown): void
  dropAll(): void
  close(): void
}

/** `answer` gets each request with the way to send frames back on its socket. */
export async function playServer(
  answer: (frame: PlayedFrame, send: (frame: unknown) => void) => void = () => {},
): Promise<PlayedServer> {
  const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await new Promise(resolve => server.once('listening', resolve))
  const heard: PlayedFrame[] = []
  server.on('connection', socket => {
    socket.on('message', data => {
      const frame: PlayedFrame = JSON.parse(`${data}`)
      heard.push(frame)
      answer(frame, reply => socket.send(JSON.stringify(reply)))
    })
  })
  return {
    url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}`,
    heard,
    push: frame => {
      for (const socket of server.clients) socket.send(JSON.stringify(frame))
    },
    dropAll: () => {
      for (const socket of server.clients) socket.terminate()
    },
    close: () => {
      for (const socket of server.clients) socket.terminate()
      server.close()
    },
  }
}
