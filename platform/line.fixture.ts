/*
 * Relays local TCP connections to a port, so that a test can break them while in use and later let
 * new ones through; connections that were cut stay dead.
 */
import { once } from 'node:events'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import { onTestFinished } from 'vitest'

/** Passes everything on to a port, until the line is cut. */
export async function lineTo(port: number) {
  const sockets = new Set<Socket>()
  let isCut = false
  const door = createServer(here => {
    if (isCut) return here.destroy()
    const there = connect(port, '127.0.0.1')
    for (const [one, other] of [
      [here, there],
      [there, here],
    ] as const) {
      sockets.add(one)
      // An 'error' event without a listener would throw; the close that follows still ends the
      // other side.
      one.on('error', () => {})
      one.on('close', () => other.destroy())
      one.pipe(other)
    }
  })
  door.listen(0, '127.0.0.1')
  await once(door, 'listening')
  onTestFinished(() => void door.close())
  return {
    port: (door.address() as AddressInfo).port,
    cut() {
      isCut = true
      for (const socket of sockets) socket.destroy()
      sockets.clear()
    },
    mend() {
      isCut = false
    },
  }
}
