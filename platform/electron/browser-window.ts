// The application's one window.
import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import { format } from 'node:url'
import type {
  BrowserWindowConstructorOptions,
  WebContents as ElectronContents,
  BrowserWindow as ElectronWindow,
} from 'electron'
import { app, preventable, windows, windowWasClosed } from './app.ts'
import { headless } from './chromium/chromium.ts'
import { Page, type Sender } from './chromium/page.ts'
import type { PageMessage, PageReport, Presence } from './chromium/page-scripts.ts'
import { note } from './controls.ts'
import { answer } from './ipc-main.ts'
import { Menu, menuKeys } from './menu.ts'
import { pageTheme } from './theme.ts'

type WindowSlice = Pick<
  ElectronWindow,
  | 'loadFile'
  | 'loadURL'
  | 'show'
  | 'hide'
  | 'focus'
  | 'restore'
  | 'minimize'
  | 'close'
  | 'isVisible'
  | 'isFocused'
  | 'isMinimized'
  | 'isDestroyed'
>
type OpenHandler = Parameters<ElectronContents['setWindowOpenHandler']>[0]

/**
 * The pause before each attempt to grow: 40 attempts of 250 ms make about ten seconds, after which
 * the window is left as it is.
 */
const GROW_AFTER_MS = 250
/** A desktop doesn't listen while the edge is held, and one that tiles its windows never does. */
const GROW_ATTEMPTS = 40

class WebContents extends EventEmitter {
  openHandler: OpenHandler | undefined
  #window: BrowserWindow

  constructor(window: BrowserWindow) {
    super()
    this.#window = window
  }

  send(channel: string, ...args: unknown[]): void {
    this.#window.send({ type: 'event', channel, args })
  }

  setWindowOpenHandler(handler: OpenHandler): void {
    this.openHandler = handler
  }
}

export class BrowserWindow extends EventEmitter implements WindowSlice {
  readonly webContents = new WebContents(this)
  /**
   * Undefined while the window has nothing to show: after `leaveDisplay`, after a loss, or once
   * destroyed. `show` then opens a page anew.
   */
  page: Page | undefined
  #options: BrowserWindowConstructorOptions
  /**
   * Kept so that `show` can load the same address into a new page.
   */
  #url = ''
  /**
   * Whether the window is meant to be open. It stays true while minimized and is false after
   * `hide`.
   */
  #shown: boolean
  #minimized = false
  #destroyed = false
  /** As the desktop has it; without a desktop, as this module has it. */
  #presence: Presence = { visible: true, focused: true }
  /** What the page said last; it lags behind what was asked of its window. */
  #reported: Presence | undefined
  /** What is sent to a page that is loaded anew, until it can hear it: to others the window is there already. */
  #held: PageMessage[] | undefined
  #growing: NodeJS.Timeout | undefined

  static getAllWindows = () => [...windows] as BrowserWindow[]
  static getFocusedWindow = () => BrowserWindow.getAllWindows().find(window => window.isFocused()) ?? null

  constructor(options: BrowserWindowConstructorOptions = {}) {
    super()
    if (!app.isReady()) throw new Error('Cannot create BrowserWindow before app is ready')
    // `windows` holds a window until it is destroyed, so another can be made after that, but not
    // while this one is merely hidden.
    if (windows.size > 0) throw new Error('This computer shows one window only.')
    this.#options = options
    this.#shown = options.show !== false
    // Before the window is entered into `windows`: if no page can be opened, the failed window
    // doesn't stand in the way of the next one.
    this.#openPage()
    windows.add(this)
  }

  loadFile(path: string): Promise<void> {
    // As Electron makes the address: nothing but "#" and "?" is escaped.
    return this.loadURL(format({ protocol: 'file', slashes: true, pathname: resolve(app.getAppPath(), path) }))
  }

  loadURL(url: string): Promise<void> {
    this.#url = url
    return (this.page ?? this.#openPage()).load(url)
  }

  show(): void {
    if (this.#destroyed) return
    this.#shown = true
    // Both flags are set before the page is opened, because `#openPage` takes the first presence
    // from `#shown`.
    this.#minimized = false
    if (!this.page) {
      this.#held = []
      const release = () => {
        const held = this.#held ?? []
        // Cleared before the messages go out: otherwise `send` would put each one back onto the
        // very list that is being walked, and the loop would not end.
        this.#held = undefined
        for (const message of held) this.send(message)
      }
      // Released after a failed load as well, so that messages don't pile up for good. The page
      // itself exists as soon as `loadURL` returns, so `#apply` below already reaches it.
      void this.loadURL(this.#url).then(release, release)
    }
    this.#apply({ visible: true, focused: true })
  }

  send(message: PageMessage): void {
    if (this.#held) this.#held.push(message)
    else this.page?.send(message)
  }

  hide(): void {
    this.#shown = false
    this.#apply({ visible: false, focused: false })
  }

  minimize(): void {
    this.#minimized = true
    this.#apply({ visible: false, focused: false })
  }

  restore(): void {
    if (this.#minimized) this.show()
  }

  focus(): void {
    // A hidden or minimized window isn't brought back by this; that is left to `show` and
    // `restore`.
    if (this.#shown && !this.#minimized) this.#apply({ visible: true, focused: true })
  }

  blur(): void {
    this.#apply({ ...this.#presence, focused: false })
  }

  /**
   * A minimized window still counts as visible here; only `isFocused` takes minimizing into
   * account.
   */
  isVisible = () => this.#shown && !this.#destroyed
  isMinimized = () => this.#minimized
  isFocused = () => this.isVisible() && !this.#minimized && this.#presence.focused
  isDestroyed = () => this.#destroyed

  close(): void {
    if (this.#destroyed) return
    const event = preventable()
    this.emit('close', event)
    // Listeners run within `emit`, so the decision has been made when `close` returns. `quit`
    // relies on this: it asks `isDestroyed` right afterwards.
    if (!event.defaultPrevented) this.#destroy()
  }

  refresh(): void {
    void this.page?.change({ accelerators: menuKeys() }).catch(() => {})
    void this.page?.setTheme(pageTheme()).catch(() => {})
  }

  async leaveDisplay(): Promise<void> {
    const { page } = this
    // Let go of before the wait, so that a `show` in the meantime opens a new page instead of
    // using the one that is closing. The window stays in `windows`, and no `close` or `closed` is
    // emitted.
    this.page = undefined
    this.#shown = false
    await page?.close()
  }

  #destroy(): void {
    this.#destroyed = true
    // Must come before `windowWasClosed`, which does nothing while `windows` has an entry. As
    // `closed` is emitted in between, a listener may open a new window there and so keep the
    // application running.
    windows.delete(this)
    void this.page?.close()
    this.page = undefined
    this.emit('closed')
    windowWasClosed()
  }

  #openPage(): Page {
    const {
      width = 800,
      height = 600,
      backgroundColor = '#ffffff',
      webPreferences,
      paintWhenInitiallyHidden,
    } = this.#options
    const bridgeScript = webPreferences?.preload ? readFileSync(webPreferences.preload, 'utf8') : ''
    // A window made with `show: false` still starts as present, so that its page paints, unless
    // `paintWhenInitiallyHidden` is false too.
    const presence = this.#shown || paintWhenInitiallyHidden !== false
    this.#presence = { visible: presence, focused: presence }
    // Makes the new page's first report a mere starting point: `#onPresence` has nothing from the
    // old page to compare it with.
    this.#reported = undefined
    const settings = { accelerators: menuKeys(), presence: headless() ? this.#presence : null }
    this.page = new Page({ width, height, background: backgroundColor }, bridgeScript, settings, {
      report: (report, sender) => this.#onReport(report, sender),
      navigation: url => this.#mayGoTo(url),
      painted: () => this.emit('ready-to-show'),
      crashed: () => this.#crashed(),
      openedElsewhere: url => this.#openElsewhere(url),
      lost: chromiumEnded => this.#lost(chromiumEnded),
    })
    void this.page.setTheme(pageTheme()).catch(() => {})
    if (!presence && !headless()) void this.page.setState('minimized').catch(() => {})
    return this.page
  }

  #onReport(report: PageReport, sender: Sender): void {
    if (report.type === 'invoke') void answer(report, this.webContents, sender)
    else if (report.type === 'new window') this.#openElsewhere(report.url)
    else if (report.type === 'navigation') this.#mayGoTo(report.url)
    else if (report.type === 'accelerator') Menu.application()?.choose(report.key)
    else if (report.type === 'answered') note({ kind: 'question', message: report.question })
    else if (report.type === 'resized') this.#keepLeastSize()
    else if (report.type === 'presence') this.#onPresence(report.presence)
  }

  #openElsewhere(url: string): void {
    // The handler's answer isn't used and no window is made here: what becomes of the address is
    // up to the handler. Without one, the request is dropped.
    this.webContents.openHandler?.({ url } as Parameters<OpenHandler>[0])
  }

  /** Chromium's window knows no least size: one that was made smaller grows back, once the person has let go of it. */
  #keepLeastSize(attempts = GROW_ATTEMPTS): void {
    const { minWidth = 0, minHeight = 0 } = this.#options
    // One timer at a time: while the person goes on resizing, each report starts the wait again,
    // with all attempts left.
    clearTimeout(this.#growing)
    this.#growing = setTimeout(async () => {
      // Without a page, or when the call fails, the result is falsy and the attempts end.
      const wasSmaller = await this.page?.growTo(minWidth, minHeight).catch(() => false)
      if (wasSmaller && attempts > 1) this.#keepLeastSize(attempts - 1)
    }, GROW_AFTER_MS)
  }

  #onPresence(presence: Presence): void {
    // The person put the window into the taskbar, or took it out, which is where it is while hidden too.
    if (this.#reported && this.#reported.visible !== presence.visible) {
      // Disappearing counts as minimizing only if the window was meant to be open. After `hide()`,
      // a report of `visible: false` leaves `#minimized` false; if the person then brings the
      // window out of the taskbar, `#shown` becomes true.
      this.#minimized = !presence.visible && this.#shown
      this.#shown ||= presence.visible
    }
    this.#reported = presence
    this.#presence = presence
  }

  #mayGoTo(url: string): boolean {
    // The listeners are asked synchronously, and one call of `preventDefault` is enough to make
    // the answer false.
    const event = Object.assign(preventable(), { url, isMainFrame: true })
    this.webContents.emit('will-navigate', event, url)
    return !event.defaultPrevented
  }

  #crashed(): void {
    app.emit('render-process-gone', {}, this.webContents, { reason: 'crashed', exitCode: 1 })
  }

  /** The person closed Chromium's window, or Chromium is gone: the page is lost, the window may stay to load it anew. */
  #lost(chromiumEnded: boolean): void {
    if (chromiumEnded) this.#crashed()
    void this.page?.close()
    // Cleared before `close` asks the listeners. If one of them holds the window back, it stays
    // hidden without a page, and the next `show` loads the address again.
    this.page = undefined
    this.close()
    if (!this.#destroyed) this.#shown = false
  }

  #apply(presence: Presence): void {
    // The earlier presence decides what the desktop is asked: visible to hidden minimizes, hidden
    // to hidden does nothing, and `bringToFront` is told whether the window was out of sight
    // before.
    const before = this.#presence
    this.#presence = presence
    if (headless()) void this.page?.change({ presence }).catch(() => {})
    else if (before.visible && !presence.visible) void this.page?.setState('minimized').catch(() => {})
    else if (presence.visible) void this.page?.bringToFront(!before.visible).catch(() => {})
  }
}
