import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { app, BrowserWindow, ipcMain, nativeTheme, shell } from 'electron'
import { LISTENING_CHANNEL } from '../../bridge/reply.ts'
import { devUrl, getUIPath, isAppUrl } from '../requests/serve.ts'
import { textMenu } from './menu.ts'

interface MainWindowOptions {
  platform: NodeJS.Platform
  /** Whether the application now lives on in the tray without its window. */
  staysInTray(): boolean
  /** Told each time that closing only hid the window. */
  onHidden(): void
}

/** A page that crashes sooner than this after it was loaded would do so again and again. */
const SHORT_LIFE_MS = 10_000

/** The application's one window, or none: before the start-up made it, and on macOS after it was closed. */
export class MainWindow {
  readonly #options: MainWindowOptions
  #window: BrowserWindow | null = null
  #loadedAt = 0
  #crashed = false
  #pageListens = false
  /** What the page is to be told once it listens. */
  #untold: (() => void)[] = []

  constructor(options: MainWindowOptions) {
    this.#options = options
    app.on('render-process-gone', () => this.#onCrash())
    ipcMain.handle(LISTENING_CHANNEL, () => {
      this.#pageListens = true
      for (const tell of this.#untold.splice(0)) tell()
    })
  }

  /** Shown as soon as the page is; a start at login stays in the tray. */
  create(hidden = process.argv.includes('--hidden') && this.#options.staysInTray()): void {
    const window = new BrowserWindow({
      width: 1200,
      height: 800,
      minWidth: 760,
      minHeight: 520,
      title: 'Tallowmere',
      show: false,
      // A page that paints counts as visible, and would refresh itself for nobody.
      paintWhenInitiallyHidden: !hidden,
      autoHideMenuBar: true,
      backgroundColor: nativeTheme.shouldUseDarkColors ? '#1c1917' : '#fdfaf6',
      ...(this.#options.platform === 'darwin' && { titleBarStyle: 'hidden', trafficLightPosition: { x: 15, y: 18 } }),
      webPreferences: {
        preload: join(import.meta.dirname, '../preload/bridge.cjs'),
        sandbox: true,
        contextIsolation: true,
        nodeIntegration: false,
      },
    })
    this.#window = window
    if (!hidden) window.once('ready-to-show', () => reveal(window))
    window.on('close', event => {
      if (!this.#options.staysInTray()) return
      event.preventDefault()
      window.hide()
      this.#options.onHidden()
    })
    window.on('closed', () => {
      this.#window = null
    })
    keepOnPage(window)
    window.webContents.on('context-menu', (_event, clicked) => textMenu(window.webContents, clicked)?.popup({ window }))
    void this.#load(window)
  }

  /** Brings the window to the person, whatever state it's in. `tell` is called once the page hears events. */
  async show(tell?: () => void): Promise<void> {
    await app.whenReady()
    const window = this.#window
    if (window) {
      if (this.#crashed) await this.#load(window)
      reveal(window)
    } else this.create(false)
    if (!tell) return
    if (this.#pageListens) tell()
    else this.#untold.push(tell)
  }

  get exists(): boolean {
    return this.#window !== null
  }

  isFocused(): boolean {
    const window = this.#window
    return window ? window.isVisible() && window.isFocused() && !window.isMinimized() : false
  }

  async #load(window: BrowserWindow): Promise<void> {
    this.#loadedAt = Date.now()
    this.#crashed = false
    this.#pageListens = false
    // `loadFile` doesn't escape a "%", and would look for a folder "My%20Things" as "My Things".
    const address = devUrl() ?? pathToFileURL(getUIPath()).href
    try {
      await window.loadURL(address)
    } catch (error) {
      console.error(`[tallowmere] the page could not be loaded: ${(error as Error).message}`)
    }
  }

  /** Who looks at the page gets it back at once; otherwise it waits until it's asked for. */
  #onCrash(): void {
    this.#crashed = true
    this.#pageListens = false
    if (Date.now() - this.#loadedAt < SHORT_LIFE_MS) return
    setImmediate(() => {
      if (this.#window?.isVisible()) void this.#load(this.#window)
    })
  }
}

function reveal(window: BrowserWindow): void {
  if (window.isDestroyed()) return
  if (window.isMinimized()) window.restore()
  window.show()
  window.focus()
}

/** The page never goes elsewhere nor opens a second window; web addresses go to the person's browser. */
function keepOnPage({ webContents }: BrowserWindow): void {
  webContents.setWindowOpenHandler(({ url }) => {
    openInBrowser(url)
    return { action: 'deny' }
  })
  webContents.on('will-navigate', details => {
    if (isAppUrl(details.url)) return
    details.preventDefault()
    openInBrowser(details.url)
  })
}

function openInBrowser(url: string): void {
  if (!/^https?:\/\//.test(url)) return
  shell.openExternal(url).catch((error: Error) => console.warn(`[tallowmere] couldn't open a link: ${error.message}`))
}
