// Starts the one Chromium of a run and sees to it that nothing of it stays behind.
import { type ChildProcess, spawn } from 'node:child_process'
import { statfsSync } from 'node:fs'
import { createInterface } from 'node:readline'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'
import { isDeepStrictEqual } from 'node:util'
import { applicationName } from '../folders.ts'
import { takeInstanceLock } from '../instance-lock.ts'
import { findChromium, hasDisplay } from '../programs.ts'
import { commandLineSwitch } from '../switches.ts'
import { expectedWindow, freeProfile, profileFolder, rememberWindow, type WindowLooks } from './chromium-profile.ts'
import { DevToolsPipe, type OnEvent } from './devtools-pipe.ts'

const CLOSE_LIMIT_MS = 4_000
/** On a busy computer a page needs its time to put away what was typed last. */
const PAGES_LIMIT_MS = 2_000
const ENOUGH_SHARED_MEMORY = 2 ** 30
const NOWHERE = 'http://127.0.0.1:9/'
/** Chromium's switches that Electron takes too, for a page that is to do without something, or without a graphics card. */
const PASSED_ON =
  /^--(disable-3d-apis|enable-unsafe-swiftshader|disable-gpu|force-prefers-reduced-motion|force-device-scale-factor=.*|lang=.*)$/

const NEEDLESS_FEATURES = [
  'AutofillServerCommunication',
  // Threads that wake every process to note hangs for reports that are never sent.
  'EnableHangWatcher',
  'EnableHangWatcherOnGpuProcess',
  'InterestFeedContentSuggestions',
  'MediaRouter',
  'NetworkTimeServiceQuerying',
  'OptimizationHints',
  // Without these the application's page takes over the blank one's frame as it stands.
  'BackForwardCache',
  'ProactivelySwapBrowsingInstance',
  'RenderDocument',
  // A process kept ready for a second page, which never comes.
  'SpareRendererForSitePerProcess',
  'Translate',
]

const WANTED_FEATURES = [
  // Fields for dates and times are written as their `lang` says; else always as in America.
  'LangAttributeAwareFormControlUI',
  // The page reads files and little else: a process for the network would take longer to start than it ever works.
  'NetworkServiceInProcess2',
  // Else each process wakes every four seconds to see whether it has memory to give back.
  'PartitionAllocMemoryReclaimer:interval/30s',
]

export const BLANK_PAGE = new URL('blank.html', import.meta.url).href

/** Without a desktop, or under a test's control, the window lives unseen. */
export const headless = () => !hasDisplay() || Boolean(process.env.ELECTRON_STANDIN_CONTROL)

let running: Chromium | undefined
/** Started before anybody asked for a window. */
let early: { chromium: Chromium; looks: WindowLooks } | undefined

export class Chromium {
  readonly pipe: DevToolsPipe
  readonly ended: Promise<void>
  /** Nothing is told before the first command. */
  onEvent: OnEvent = () => {}
  #child: ChildProcess

  constructor(looks: WindowLooks) {
    const program = findChromium()
    if (!program) throw new Error('The window needs Chromium, which was not found. Install it and start again.')
    freeProfile()
    // A group of its own: Ctrl+C in the terminal asks the application, which then ends this.
    this.#child = spawn(program, chromiumArguments(looks), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      detached: true,
    })
    this.ended = new Promise(resolve => {
      this.#child.on('error', () => resolve())
      this.#child.on('exit', () => {
        this.kill()
        if (running === this) running = undefined
        if (early?.chromium === this) early = undefined
        resolve()
      })
    })
    // Its own messages are about a desktop that may not be there; only the debugger's address is for others.
    createInterface(this.#child.stderr!).on('line', line => {
      if (line.startsWith('DevTools listening on')) process.stderr.write(`${line}\n`)
    })
    const [, , , output, input] = this.#child.stdio as [null, null, Readable, Writable, Readable]
    this.pipe = new DevToolsPipe(output, input, (...event) => this.onEvent(...event))
    running = this
  }

  /** Lets Chromium write what the page stored, then ends it, at the latest after 4 s. */
  async close(): Promise<void> {
    const limit = setTimeout(() => this.kill(), CLOSE_LIMIT_MS)
    await this.#closePages().catch(() => {})
    this.pipe.send('Browser.close').catch(() => {})
    await this.ended
    clearTimeout(limit)
  }

  /** `Browser.close` alone leaves a page no moment to put away what was just typed in it. */
  async #closePages(): Promise<void> {
    const until = performance.now() + PAGES_LIMIT_MS
    const asked = new Set<string>()
    while (performance.now() < until) {
      const { targetInfos } = await this.pipe.send('Target.getTargets', {
        filter: [{ type: 'page' }, { exclude: true }],
      })
      if (targetInfos.length === 0) return
      for (const { targetId } of targetInfos) {
        if (asked.has(targetId)) continue
        asked.add(targetId)
        this.pipe.send('Target.closeTarget', { targetId }).catch(() => {})
      }
      await wait(10)
    }
  }

  /** With all the processes that it started. */
  kill(): void {
    try {
      process.kill(-this.#child.pid!, 'SIGKILL')
    } catch {}
  }
}

/** Starts while the application's own files are still being read, with the window that it had the last time. */
export function startEarly(): void {
  const looks = process.argv.includes('--hidden') ? undefined : expectedWindow()
  try {
    // A further start only hands over: it has no window.
    if (looks && takeInstanceLock()) early = { chromium: new Chromium(looks), looks }
  } catch {
    // What is wrong here comes up again when the application asks, and can say so.
  }
}

export function openChromium(looks: WindowLooks): Chromium {
  const expected = early
  early = undefined
  if (!isDeepStrictEqual(expected?.looks, looks)) rememberWindow(looks)
  // Another colour is set right away; another size needs another window.
  if (expected?.looks.width === looks.width && expected.looks.height === looks.height) return expected.chromium
  expected?.chromium.kill()
  return new Chromium(looks)
}

/** Ends what still runs; a window that was just closed may be on its way out. */
export const closeChromium = async () => running?.close()

process.on('exit', () => running?.kill())

/** What is free of the memory that Chromium's processes share: containers often have little, and pages then crash. */
function sharedMemory(): number {
  try {
    const { bavail, bsize } = statfsSync('/dev/shm')
    return bavail * bsize
  } catch {
    return 0
  }
}

function chromiumArguments({ width, height, background }: WindowLooks): string[] {
  const port = commandLineSwitch('remote-debugging-port')
  return [
    // A page of ours first, in the colour that the application's will have: it makes a window without a browser's bars,
    // and being a file too it lends its process to the next one.
    `--app=${BLANK_PAGE}${background}${encodeURIComponent(applicationName())}`,
    `--user-data-dir=${profileFolder()}`,
    `--window-size=${width},${height}`,
    `--class=${applicationName()}`,
    '--remote-debugging-pipe',
    ...(port === undefined ? [] : [`--remote-debugging-port=${port}`]),
    ...process.argv.filter(argument => PASSED_ON.test(argument)),
    ...(headless() ? ['--headless=new'] : ['--ozone-platform-hint=auto']),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // Without it a bar across the window warns of some of the other switches, at every start.
    '--test-type',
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
    `--disable-features=${NEEDLESS_FEATURES.join()}`,
    `--enable-features=${WANTED_FEATURES.join()}`,
    '--disable-quic',
    '--disable-search-engine-choice-screen',
    '--disable-session-crashed-bubble',
    '--disable-sync',
    // What the page stores is on the disk after a second, not after five or more: a logout ends all at once.
    '--enable-aggressive-domstorage-flushing',
    // Accounts and updates would still be asked for: a port that Chromium never connects to ends that.
    `--gaia-url=${NOWHERE}`,
    `--component-updater=url-source=${NOWHERE}`,
    '--hide-crash-restore-bubble',
    '--metrics-recording-only',
    '--no-default-browser-check',
    '--no-first-run',
    '--no-pings',
    '--no-service-autorun',
    // On a full disk its own windows would lie over ours.
    '--noerrdialogs',
    '--password-store=basic',
    // The page goes on streaming while its window is hidden or covered.
    '--disable-background-timer-throttling',
    '--disable-renderer-backgrounding',
  ]
}
