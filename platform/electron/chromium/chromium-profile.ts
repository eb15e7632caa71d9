// The folder in which Chromium keeps what the page stored, and with it the looks of the last window.
import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { userDataFolder } from '../folders.ts'

export type WindowLooks = { width: number; height: number; background: string }

const ENDS_WITHIN_MS = 2_000

export const profileFolder = () => join(userDataFolder(), 'Chromium')
const lastWindow = () => join(profileFolder(), 'last-window.json')
const lock = () => join(profileFolder(), 'SingletonLock')

/** The process that uses the profile, as Chromium itself notes it. */
function profileHolder(): number | undefined {
  try {
    const pid = Number(readlinkSync(lock()).split('-').at(-1))
    // Another program may have the number by now.
    return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profileFolder()) ? pid : undefined
  } catch {}
}

/**
 * A second Chromium on one profile would hand over to the first and end. The first is on its way out when a window is
 * opened, since it has lost its application, or it ran on a computer that is no more.
 */
export function freeProfile(): void {
  const until = Date.now() + ENDS_WITHIN_MS
  for (let pid = profileHolder(); pid !== undefined; pid = profileHolder()) {
    if (Date.now() > until) process.kill(pid, 'SIGKILL')
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10)
  }
  rmSync(lock(), { force: true })
}

/** What the next start can open at once: nothing before the first window, or while another start has the profile. */
export function expectedWindow(): WindowLooks | undefined {
  try {
    return profileHolder() === undefined ? (JSON.parse(readFileSync(lastWindow(), 'utf8')) as WindowLooks) : undefined
  } catch {}
}

export function rememberWindow(looks: WindowLooks): void {
  mkdirSync(profileFolder(), { recursive: true, mode: 0o700 })
  try {
    writeFileSync(lastWindow(), JSON.stringify(looks))
  } catch {
    // It only saves the next start some time, and a full disk is no reason not to open now.
  }
}
