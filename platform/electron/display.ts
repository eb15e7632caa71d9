// Asks the display whether it takes windows of this user. Chromium would only end, and say why to nobody.
import { readFileSync } from 'node:fs'
import { connect, type NetConnectOpts } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'

const ANSWER_MS = 2_000
const COOKIE = 'MIT-MAGIC-COOKIE-1'

/** Null: it does, or nothing speaks against it. */
export async function refusalOfDisplay({ DISPLAY = '', ...env } = process.env): Promise<string | null> {
  const [, host = '', number] = /^([^:]*):(\d+)(?:\.\d+)?$/.exec(DISPLAY) ?? []
  if (env.WAYLAND_DISPLAY || !number) return null
  const path = `/tmp/.X11-unix/X${number}`
  const isHere = host === '' || host === 'unix'
  const places = isHere ? [{ path }, { path: `\0${path}` }] : [{ host, port: 6000 + Number(number) }]
  // A display may know this user by the cookie, or without one.
  const cookies = [...cookiesFor(number, env.XAUTHORITY || join(homedir(), '.Xauthority')), undefined]
  let refusal: string | null = null
  for (const place of places) {
    for (const cookie of cookies) {
      const answer = await knock(place, cookie)
      if (answer === null) return null
      refusal ??= answer
    }
  }
  return refusal
}

/** The file's records are a family and four texts: address, display, kind, cookie. */
function cookiesFor(display: string, file: string): Buffer[] {
  const found: Buffer[] = []
  try {
    const bytes = readFileSync(file)
    for (let at = 0; at < bytes.length; ) {
      at += 2
      const [, number, kind, cookie] = [0, 1, 2, 3].map(() => {
        const start = at + 2
        at = start + bytes.readUInt16BE(at)
        return bytes.subarray(start, at)
      })
      if (['', display].includes(String(number)) && String(kind) === COOKIE) found.push(cookie!)
    }
  } catch {}
  return found
}

/** Begins a connection as X11 has it; null when it is taken. */
function knock(place: NetConnectOpts, cookie: Buffer | undefined): Promise<string | null> {
  const padded = (text: Buffer) => Buffer.concat([text, Buffer.alloc(-text.length & 3)])
  const kind = Buffer.from(cookie ? COOKIE : '')
  const head = Buffer.from('l\0\x0b\0\0\0\0\0\0\0\0\0', 'latin1')
  head.writeUInt16LE(kind.length, 6)
  head.writeUInt16LE(cookie?.length ?? 0, 8)
  return new Promise(resolve => {
    const socket = connect({ ...place, timeout: ANSWER_MS })
    const settle = (answer: string | null) => {
      socket.destroy()
      resolve(answer)
    }
    socket.on('connect', () => socket.write(Buffer.concat([head, padded(kind), padded(cookie ?? Buffer.alloc(0))])))
    socket.on('data', answer => settle(answer[0] === 0 ? String(answer.subarray(8, 8 + answer[1]!)).trim() : null))
    socket.on('timeout', () => settle(null))
    socket.on('error', () => settle('nothing answers there'))
    socket.on('close', () => settle('it ended the connection'))
  })
}
