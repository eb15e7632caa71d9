/*
 * Plays an X server on a loopback port, which takes or refuses a connection by the cookie in its
 * first bytes, and puts `refusalOfDisplay` to it. The cookie file is missing at first and then
 * written, so the same environment is refused once and taken once. After that come environments
 * where nothing listens, where Wayland is named, and where no display is named at all.
 */
import { writeFileSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../temporary-folder.fixture.ts'
import { refusalOfDisplay } from './display.ts'

const COOKIE = Buffer.from('0123456789abcdef')

/** Takes who knows the cookie, as a display does. */
async function playedDisplay(): Promise<string> {
  const server = createServer(socket =>
    socket.on('data', asked => {
      const reason = 'Authorization required\n'
      // Byte 1 holds the reason's length, 23 here with the line break; `knock` reads that many
      // bytes from byte 8 on and trims the break.
      const refused = Buffer.concat([Buffer.of(0, reason.length, 11, 0, 0, 0, 6, 0), Buffer.from(reason)])
      // The cookie starts at byte 32: 12 bytes of head, then the 18 of the kind's name padded to
      // 20. A knock without a cookie has only the head, so this slice is empty and it is refused.
      socket.write(asked.subarray(32, 48).equals(COOKIE) ? Buffer.of(1, 0, 11, 0, 0, 0, 0, 0) : refused)
    }),
  )
  // Port 6300 may be taken on this machine, by a display or by another run; then the next number
  // is tried.
  for (let number = 300; ; number++) {
    const isTaken = await new Promise(resolve => {
      server.once('error', () => resolve(false)).listen(6000 + number, '127.0.0.1', () => resolve(true))
    })
    if (!isTaken) continue
    onTestFinished(() => void server.close())
    return String(number)
  }
}

test('a display that takes no window of this user says why', async () => {
  const number = await playedDisplay()
  const XAUTHORITY = join(temporaryFolder(), 'cookies')
  const env = { DISPLAY: `127.0.0.1:${number}.0`, XAUTHORITY }
  // The cookie file isn't there yet, which counts as having no cookies.
  expect(await refusalOfDisplay(env)).toBe('Authorization required')

  const written = (text: string | Buffer) => Buffer.concat([Buffer.of(0, text.length), Buffer.from(text)])
  const record = (display: string, cookie: Buffer) =>
    Buffer.concat([Buffer.of(1, 0), ...['desk', display, 'MIT-MAGIC-COOKIE-1', cookie].map(written)])
  // The record for display 0 comes first, so the reader has to step over it by its lengths to find
  // the right one.
  writeFileSync(XAUTHORITY, Buffer.concat([record('0', Buffer.alloc(16)), record(number, COOKIE)]))
  expect(await refusalOfDisplay(env)).toBeNull()

  expect(await refusalOfDisplay({ DISPLAY: ':987', XAUTHORITY })).toBe('nothing answers there')
  expect(await refusalOfDisplay({ DISPLAY: ':987', WAYLAND_DISPLAY: 'wayland-0' })).toBeNull()
  expect(await refusalOfDisplay({})).toBeNull()
})
