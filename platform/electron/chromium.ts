// Starts the one Chromium of a run and sees to it that nothing of it stays behind.
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, readFileSync, readlinkSync, rmSync, statfsSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { DevToolsPipe, type OnEvent } from './devtools-pipe.ts'
import { userDataFolder } from './folders.ts'
import { findChromium, hasDisplay } from './programs.ts'
import { commandLineSwitch } from './switches.ts'

const CLOSE_LIMIT_MS = 2_000
const ENOUGH_SHARED_MEMORY = 2 ** 30

export const BLANK_PAGE = new URL('blank.html', import.meta.url).href

/** Without a desktop, or under a test's control, the window lives unseen. */
export const headless = () => !hasDisplay() || Boolean(process.env.ELECTRON_STANDIN_CONTROL)

export type ChromiumOptions = { width: number; height: number; background: string }

let running: Chromium | undefined

export class Chromium {
  readonly pipe: DevToolsPipe
  readonly ended: Promise<void>
  #child: ChildProcess

  constructor(options: ChromiumOptions, onEvent: OnEvent) {
    const program = findChromium()
    if (!program) throw new Error('No Chromium was found to show the window with.')
    const profile = join(userDataFolder(), 'Chromium')
    mkdirSync(profile, { recursive: true, mode: 0o700 })
    freeProfile(profile)
    // A group of its own: Ctrl+C in the terminal asks the application, which then ends this.
    this.#child = spawn(program, chromiumArguments(profile, options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: true,
    })
    this.ended = new Promise(resolve => {
      this.#child.on('error', () => resolve())
      this.#child.on('exit', () => {
        this.#killGroup()
        if (running === this) running = undefined
        resolve()
      })
    })
    // Its own messages are about a desktop that may not be there; only the debugger's address is for others.
    createInterface(this.#child.stderr!).on('line', line => {
      if (line.startsWith('DevTools listening on')) process.stderr.write(`${line}\n`)
    })
    this.pipe = new DevToolsPipe(this.#child.stdio[3] as Writable, this.#child.stdio[4] as Readable, onEvent)
    running = this
  }

  /** Lets Chromium write what the page stored, then ends it, at the latest after 2 s. */
  async close(): Promise<void> {
    this.pipe.send('Browser.close').catch(() => {})
    const limit = setTimeout(() => this.#killGroup(), CLOSE_LIMIT_MS)
    await this.ended
    clearTimeout(limit)
  }

  kill(): void {
    this.#killGroup()
  }

  #killGroup(): void {
    try {
      process.kill(-this.#child.pid!, 'SIGKILL')
    } catch {}
  }
}

/** Ends what still runs; a window that was just closed may be on its way out. */
export const closeChromium = async () => running?.close()

process.on('exit', () => running?.kill())

/**
 * A second Chromium on one profile would hand over to the first and end. The first is on its way out then, since it has
 * lost its application, or it ran on a computer that is no more.
 */
function freeProfile(profile: string): void {
  const lock = join(profile, 'SingletonLock')
  try {
    const pid = Number(readlinkSync(lock).split('-').at(-1))
    const runs = () => readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(profile)
    for (
      const until = Date.now() + CLOSE_LIMIT_MS;
      runs();
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 10)
    ) {
      if (Date.now() > until) process.kill(pid, 'SIGKILL')
    }
  } catch {
    // No lock, or no such process.
  }
  rmSync(lock, { force: true })
}

/** What is free of the memory that Chromium's processes share: containers often have little, and pages then crash. */
function sharedMemory(): number {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize
  } catch {
    return 0
  }
}

function chromiumArguments(profile: string, { width, height, background }: ChromiumOptions): string[] {
  const port = commandLineSwitch('remote-debugging-port')
  return [
    // A page of ours first, in the colour that the application's will have: it makes a window without a browser's bars,
    // and being a file too it lends its process to the next one.
    `--app=${BLANK_PAGE}${background}`,
    `--user-data-dir=${profile}`,
    `--window-size=${width},${height}`,
    '--class=Tallowmere',
    '--remote-debugging-pipe',
    ...(port === undefined ? [] : [`--remote-debugging-port=${port}`]),
    ...(headless() ? ['--headless=new'] : ['--ozone-platform-hint=auto']),
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...(sharedMemory() < ENOUGH_SHARED_MEMORY ? ['--disable-dev-shm-usage'] : []),
    '--allow-file-access-from-files',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-background-networking',
    '--disable-breakpad',
    '--disable-client-side-phishing-detection',
    '--disable-component-extensions-with-background-pages',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-domain-reliability',
    '--disable-extensions',
    '--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,InterestFeedContentSuggestions',
    '--disable-quic',
    '--disable-search-engine-choice-screen',
    '--disable-session-crashed-bubble',
    '--disable-sync',
    '--hide-crash-restore-bubble',
    '--metrics-recording-only',
    '--no-default-browser-check',
    '--no-first-run',
    '--no-pings',
    '--no-service-autorun',
    '--password-store=basic',
    // The page goes on streaming while its window is hidden or covered.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
  ]
}
