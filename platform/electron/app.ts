// The application's life: ready, second starts, quit.
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { App, Event } from 'electron'
import { closeChromium } from './chromium/chromium.ts'
import { takeDesktop } from './desktop.ts'
import { applicationFolder, applicationName, applicationPackage, personsFolder, userDataFolder } from './folders.ts'
import { handOver, hearSecondStarts, takeInstanceLock } from './instance-lock.ts'
import { registerProtocol } from './protocol-client.ts'

type Slice = Pick<
  App,
  | 'quit'
  | 'exit'
  | 'relaunch'
  | 'whenReady'
  | 'isReady'
  | 'isPackaged'
  | 'getPath'
  | 'getName'
  | 'getVersion'
  | 'getAppPath'
  | 'requestSingleInstanceLock'
  | 'setAsDefaultProtocolClient'
  | 'removeAsDefaultProtocolClient'
  | 'setLoginItemSettings'
>
/** The application's windows, told apart from the class so that neither file needs the other. */
type OpenWindow = {
  close(): void
  isDestroyed(): boolean
  /** Takes over the menu's keys and the theme. */
  refresh(): void
  /** The next `show()` opens it where the person is then. */
  leaveDisplay(): Promise<void>
}

export const windows = new Set<OpenWindow>()

/** An event that its listeners can hold back. */
export function preventable(): Event & { defaultPrevented: boolean } {
  const event = { defaultPrevented: false, preventDefault: () => void (event.defaultPrevented = true) }
  return event
}

let state: 'starting' | 'ready' | 'ending' = 'starting'
let quitting = false
let handingOver: Promise<boolean> | undefined
let openAgain = false
let becomeReady = () => {}
const ready = new Promise<void>(resolve => {
  becomeReady = resolve
})

class Application extends EventEmitter implements Slice {
  get isPackaged(): boolean {
    return process.env.ELECTRON_STANDIN_PACKAGED === '1'
  }
  whenReady = () => ready
  isReady = () => state !== 'starting'
  getName = applicationName
  getVersion = () => applicationPackage().version
  getAppPath = applicationFolder

  getPath(name: Parameters<App['getPath']>[0]): string {
    if (name === 'userData') return userDataFolder()
    if (name === 'logs') return join(userDataFolder(), 'logs')
    if (name === 'desktop') return personsFolder('DESKTOP', 'Desktop')
    if (name === 'documents') return personsFolder('DOCUMENTS', 'Documents')
    if (name === 'music') return personsFolder('MUSIC', 'Music')
    if (name === 'pictures') return personsFolder('PICTURES', 'Pictures')
    if (name === 'downloads') return personsFolder('DOWNLOAD', 'Downloads')
    throw new Error(`Failed to get '${name}' path`)
  }

  requestSingleInstanceLock(): boolean {
    const taken = takeInstanceLock()
    hearSecondStarts(async ({ argv, workingDirectory, desktop }) => {
      await ready
      // The person is there now: a window on another display, or on none, would be of no use to them.
      if (takeDesktop(desktop)) await Promise.all([...windows].map(window => window.leaveDisplay()))
      openAgain = false
      this.emit('second-instance', {}, argv, workingDirectory)
      return openAgain ? 'later' : 'taken'
    })
    if (!taken) handingOver = handOver()
    return taken
  }

  setAsDefaultProtocolClient = registerProtocol
  /** Linux keeps the entry: an address that nobody waits for is ignored. */
  removeAsDefaultProtocolClient = () => false
  /** Nothing on Linux: the application writes its own entry there. */
  setLoginItemSettings(): void {}

  /** Asks everybody: the listeners, each window, the listeners again. Any of them can stop it. */
  quit(): void {
    if (quitting || state === 'ending') return
    quitting = true
    const passes = (name: string) => {
      const event = preventable()
      this.emit(name, event)
      return !event.defaultPrevented
    }
    const asked = passes('before-quit') && closeWindows() && passes('will-quit')
    quitting = false
    if (asked) this.exit(0)
  }

  exit(status = 0): void {
    if (state === 'ending') return
    state = 'ending'
    void Promise.all([handingOver, closeChromium()])
      .then(([holderHasEnded]) => holderHasEnded && startAnew())
      .finally(() => process.exit(status))
  }

  /** Serves only who is told of a second start: that one then opens the application, where the person asked for it. */
  relaunch(): void {
    openAgain = true
  }
}

/** In the same process, so that whoever started it goes on waiting for its end. */
function startAnew(): void {
  // As it was started: Node's own list of its switches was emptied for the sake of the child processes.
  const line = readFileSync('/proc/self/cmdline', 'utf8').split('\0').slice(0, -1)
  process.execve!(process.execPath, line, process.env)
}

function closeWindows(): boolean {
  for (const window of [...windows]) {
    window.close()
    if (!window.isDestroyed()) return false
  }
  return true
}

export const app = new Application()

export function windowWasClosed(): void {
  if (windows.size > 0 || quitting || state === 'ending') return
  if (app.listenerCount('window-all-closed') === 0) app.quit()
  else app.emit('window-all-closed')
}

Object.assign(process, {
  resourcesPath: process.env.ELECTRON_STANDIN_RESOURCES || join(applicationFolder(), 'resources'),
})

setImmediate(() => {
  if (state !== 'starting') return
  state = 'ready'
  becomeReady()
  app.emit('ready')
})
