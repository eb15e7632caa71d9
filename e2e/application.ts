// Starts the built application as a person would, plays their desktop, and looks after what it leaves behind.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { type Browser, chromium, type Page } from 'playwright-core'
import { onTestFinished } from 'vitest'
import { listProcesses } from '../main/system/process-tree.ts'
import { Controls } from '../platform/electron/control-client.ts'
import { withoutElectron } from '../scripts/steps.ts'

interface StartOptions {
  args?: string[]
  env?: NodeJS.ProcessEnv
}

/** How long a walk waits for something that is about to happen. */
const PATIENCE_MS = 15_000

/** A person's computer with the application on it: one user-data folder, over as many starts as a walk needs. */
export class Application {
  readonly folder = mkdtempSync(join(tmpdir(), 'tallowmere-'))
  readonly userData = join(this.folder, 'data')
  /** The page, the controls and the process of the latest start. */
  page!: Page
  controls!: Controls
  process!: ChildProcess
  #options: StartOptions
  #browser: Browser | undefined
  #address = ''

  /** For a test: a started application on a fresh folder, which ends with the test. */
  static async start(options?: StartOptions): Promise<Application> {
    const application = new Application(options)
    onTestFinished(() => application.end())
    await application.start()
    return application
  }

  constructor(options: StartOptions = {}) {
    this.#options = options
  }

  /** Starts it again on the same folder; with arguments of its own or with those of the first time. */
  async start(args = this.#options.args ?? []): Promise<void> {
    const control = join(this.folder, 'control.sock')
    this.process = this.#spawn(['--remote-debugging-port=0', ...args], { ELECTRON_STANDIN_CONTROL: control })
    this.#address = await debuggerAddress(this.process)
    this.controls = await Controls.connect(control)
    await this.attach()
  }

  /** Turns to the page that is there now: one that crashed is lost for good. */
  async attach(): Promise<void> {
    await this.#browser?.close().catch(() => {})
    // Playwright's own defaults would hide the theme that the application asked for.
    this.#browser = await chromium.connectOverCDP(this.#address, { noDefaults: true })
    const [window] = this.#browser.contexts()
    this.page = window!.pages()[0] ?? (await window!.waitForEvent('page'))
    await this.page.waitForFunction(() => 'bridge' in globalThis && document.readyState === 'complete')
  }

  /** A further start while this one runs; gives its exit status. */
  async startAgain(...args: string[]): Promise<number | null> {
    const [status] = await once(this.#spawn(args), 'exit')
    return status
  }

  /** Quits from the menu; gives the exit status once nothing of the application runs any more. */
  async quit(): Promise<number | null> {
    const ended = once(this.process, 'exit')
    await this.controls.send({ command: 'menu', item: 'Quit' })
    const [status] = await ended
    await this.#detach()
    await this.nothingRuns()
    return status
  }

  /** As a crash or an impatient person ends it. */
  async kill(): Promise<void> {
    this.process.kill('SIGKILL')
    await once(this.process, 'exit')
    await this.#detach()
  }

  /** Has the runtime hang or crash, while the application goes on. */
  async disturbRuntime(signal: 'SIGSTOP' | 'SIGKILL'): Promise<void> {
    for (const { pid, command } of await this.#processes()) {
      if (command.includes('letta.js')) process.kill(pid, signal)
    }
  }

  /** Fails when something that was started with this folder is still there after a while; of all, or of one program. */
  async nothingRuns(program = ''): Promise<void> {
    await eventually(async () => {
      const left = (await this.#processes()).filter(({ command }) => command.includes(program))
      if (left.length > 0) throw new Error(`Still running:\n${left.map(({ command }) => command).join('\n')}`)
    })
  }

  /** Ends whatever is left, and removes the folder. */
  async end(): Promise<void> {
    for (const { pid } of await this.#processes()) {
      try {
        process.kill(pid, 'SIGKILL')
      } catch {
        // It ended with one before it.
      }
    }
    await this.#browser?.close().catch(() => {})
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 5 })
  }

  log = () => readFileSync(join(this.userData, 'logs', 'tallowmere.log'), 'utf8')

  async #processes() {
    return (await listProcesses()).filter(({ command }) => command.includes(this.folder))
  }

  #spawn(args: string[], env: NodeJS.ProcessEnv = {}): ChildProcess {
    const home = join(this.folder, 'home')
    mkdirSync(home, { recursive: true })
    // What this computer knows of Letta is none of the walk's business.
    const own = Object.entries(process.env).filter(([name]) => !/^(LETTA|TALLOWMERE|XDG)_/.test(name))
    return spawn(process.execPath, [...withoutElectron, `--user-data-dir=${this.userData}`, ...args], {
      env: { ...Object.fromEntries(own), HOME: home, TALLOWMERE_SKIP_WELCOME: '1', ...this.#options.env, ...env },
      stdio: ['ignore', 'ignore', 'pipe'],
      argv0: 'electron',
    })
  }

  async #detach(): Promise<void> {
    this.controls.close()
    await this.#browser?.close().catch(() => {})
  }
}

/** Where Playwright attaches; fails with what the application said when it doesn't get that far. */
function debuggerAddress({ stderr }: ChildProcess): Promise<string> {
  const said: string[] = []
  return new Promise((resolve, reject) => {
    const lines = createInterface(stderr!)
    lines.on('line', line => {
      said.push(line)
      const address = /^DevTools listening on (ws:\S+)/.exec(line)?.[1]
      if (address) resolve(address)
    })
    lines.on('close', () => reject(new Error(`The application ended before its window stood.\n${said.join('\n')}`)))
  })
}

/** Tries again until it works or patience ends; fails with the last failure. */
export async function eventually<Result>(attempt: () => Promise<Result> | Result): Promise<Result> {
  for (const until = Date.now() + PATIENCE_MS; ; await new Promise(resolve => setTimeout(resolve, 50))) {
    try {
      return await attempt()
    } catch (error) {
      if (Date.now() > until) throw error
    }
  }
}
