// One page in Chromium, as the window needs it: loads addresses, talks with the bridge script, asks before it goes elsewhere.

import { commandLineSwitch } from '../switches.ts'
import { BLANK_PAGE, type Chromium, headless, openChromium } from './chromium.ts'
import type { WindowLooks } from './chromium-profile.ts'
import { decode, encode } from './clone.ts'
import {
  PART,
  type PageMessage,
  type PageReport,
  type PageSettings,
  pageScripts,
  RECEIVE,
  SEND,
  WORLD,
} from './page-scripts.ts'

export type Frame = { id: string; url: string; parent?: string }

/** The document that a report came from. */
export type Sender = {
  /** As it is at the moment of the call, or null when it has gone. */
  frame(): Frame | null
  /** Reaches this very document, not one that came after it. */
  reply(message: PageMessage): void
}

export type PageHandlers = {
  report(report: PageReport, sender: Sender): void
  /** The page wants to go elsewhere by itself: may it? */
  navigation(url: string): boolean
  painted(): void
  crashed(): void
  /** Chromium's own menu was to open this in a new tab or window. */
  openedElsewhere(url: string): void
  /** The window was closed from outside, or all of Chromium ended. */
  lost(chromiumEnded: boolean): void
}

/** The language and land by which this computer writes dates; nothing for the bare "C". Chromium's page is American. */
function localeOf({ LC_ALL, LC_TIME, LANG }: NodeJS.ProcessEnv): string | undefined {
  return /^[a-z]{2,3}(?:_[A-Z]{2})?(?=[.@]|$)/.exec(LC_ALL || LC_TIME || LANG || '')?.[0]
}

/** `parts`: what has arrived of a long message. */
type Context = { id: number; frame: string; parts: string }

const STRAY_LIMIT_MS = 2_000

// biome-ignore lint/suspicious/noExplicitAny: events of the debugging protocol are read where they are handled
type Fields = any

export class Page {
  readonly chromium: Chromium
  #handlers: PageHandlers
  #bridgeScript: string
  #settings: PageSettings
  #session = ''
  #target = ''
  #onAttached = () => {}
  #opened: Promise<void>
  #scripts: string[] = []
  #installed = Promise.resolve()
  #frames = new Map<string, Frame>()
  /** Where the bridge script runs, by numbers that a later page may get again. */
  #contexts = new Map<number, Context>()
  #requested: string | undefined
  #loading: PromiseWithResolvers<void> | undefined
  /** The document that the main frame shows. */
  #document = ''
  #painted = false
  #closing = false
  /** Tabs and windows that Chromium opened by itself, and that don't say yet where they lead. */
  #strays = new Set<string>()

  constructor(looks: WindowLooks, bridgeScript: string, settings: PageSettings, handlers: PageHandlers) {
    this.#bridgeScript = bridgeScript
    this.#settings = settings
    this.#handlers = handlers
    this.chromium = openChromium(looks)
    this.chromium.onEvent = (method, params, session) => this.#onEvent(method, params, session)
    this.#opened = this.#open(looks)
    this.#opened.catch(() => {})
    void this.chromium.ended.then(() => this.#lose(true))
  }

  async load(url: string): Promise<void> {
    await this.#opened
    this.#loading?.reject(new Error(`ERR_ABORTED (-3) loading '${this.#requested}'`))
    const loading = Promise.withResolvers<void>()
    loading.promise.catch(() => {})
    this.#loading = loading
    this.#requested = withoutFragment(URL.parse(url)?.href ?? url)
    const { errorText, loaderId } = await this.command('Page.navigate', { url })
    if (errorText) throw new Error(`${errorText} loading '${url}'`)
    // Without a loader only the fragment has changed.
    if (loaderId) await loading.promise
  }

  command(method: string, params: object = {}): Promise<Fields> {
    return this.chromium.pipe.send(method, params as Record<string, unknown>, this.#session)
  }

  /** Sends to the page's bridge script; without one the message is lost. Completes once it was heard. */
  send(message: PageMessage): Promise<unknown> {
    return this.#sendTo(
      [...this.#contexts.values()].find(({ frame }) => frame === this.#target),
      message,
    )
  }

  #sendTo(context: Context | undefined, message: PageMessage): Promise<unknown> {
    // A value that can't cross fails here and now.
    const text = encode(message)
    let heard: Promise<unknown> = Promise.resolve()
    if (!context || !this.#isThere(context)) return heard
    for (let start = 0; start === 0 || start < text.length; start += PART) {
      const more = start + PART < text.length
      const expression = `${RECEIVE}(${JSON.stringify(text.slice(start, start + PART))},${more})`
      heard = this.command('Runtime.evaluate', { expression, contextId: context.id }).catch(() => {})
    }
    return heard
  }

  #isThere = (context: Context) => this.#contexts.get(context.id) === context

  /** Takes effect in the page that is there and in every later one. */
  async change(settings: Partial<PageSettings>): Promise<void> {
    this.#settings = { ...this.#settings, ...settings }
    await this.#opened
    await Promise.all([this.send({ type: 'settings', settings: this.#settings }), this.#installScripts()])
  }

  /** "light", "dark" or, for the desktop's own, nothing. */
  async setTheme(value: string): Promise<void> {
    await this.#opened
    await this.command('Emulation.setEmulatedMedia', { features: [{ name: 'prefers-color-scheme', value }] })
  }

  async setState(windowState: 'normal' | 'minimized'): Promise<void> {
    await this.#opened
    const { windowId } = await this.command('Browser.getWindowForTarget')
    await this.command('Browser.setWindowBounds', { windowId, bounds: { windowState } })
  }

  /** Gives whether the window was smaller than that. */
  async growTo(leastWidth: number, leastHeight: number): Promise<boolean> {
    const { windowId, bounds } = await this.command('Browser.getWindowForTarget')
    if (bounds.windowState !== 'normal' || (bounds.width >= leastWidth && bounds.height >= leastHeight)) return false
    const size = { width: Math.max(bounds.width, leastWidth), height: Math.max(bounds.height, leastHeight) }
    await this.command('Browser.setWindowBounds', { windowId, bounds: size })
    return true
  }

  async bringToFront(minimised: boolean): Promise<void> {
    await (minimised ? this.setState('normal') : this.#opened)
    await this.command('Page.bringToFront')
  }

  close(): Promise<void> {
    this.#closing = true
    return this.chromium.close()
  }

  async #open({ background }: WindowLooks): Promise<void> {
    const browser = this.chromium.pipe
    const attached = new Promise<void>(resolve => (this.#onAttached = resolve))
    const pages = [{ type: 'page' }, { exclude: true }]
    browser
      .send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: pages })
      .catch(() => {})
    browser.send('Target.setDiscoverTargets', { discover: true, filter: pages }).catch(() => {})
    await attached
    const [red, green, blue] = [1, 3, 5].map(start => Number.parseInt(background.slice(start, start + 2), 16))
    const locale = localeOf(process.env)
    await Promise.all([
      this.command('Page.enable'),
      this.command('Runtime.enable'),
      locale && this.command('Emulation.setLocaleOverride', { locale }),
      this.command('Page.setLifecycleEventsEnabled', { enabled: true }),
      this.command('Runtime.addBinding', { name: SEND, executionContextName: WORLD }),
      this.command('Emulation.setDefaultBackgroundColorOverride', { color: { r: red, g: green, b: blue, a: 1 } }),
      this.#installScripts(),
    ])
  }

  /** One change after the other: each takes the scripts of the last away. */
  #installScripts(): Promise<void> {
    this.#installed = this.#installed.then(() => this.#replaceScripts())
    return this.#installed
  }

  async #replaceScripts(): Promise<void> {
    const old = this.#scripts
    const { main, own } = pageScripts(this.#bridgeScript, this.#settings)
    const added = await Promise.all([
      this.command('Page.addScriptToEvaluateOnNewDocument', { source: main }),
      this.command('Page.addScriptToEvaluateOnNewDocument', { source: own, worldName: WORLD }),
      ...old.map(identifier => this.command('Page.removeScriptToEvaluateOnNewDocument', { identifier })),
    ])
    this.#scripts = added.slice(0, 2).map(({ identifier }) => identifier)
  }

  #onEvent(method: string, params: Fields, session?: string): void {
    if (session && session !== this.#session) return
    switch (method) {
      case 'Target.attachedToTarget': {
        const { targetId } = params.targetInfo
        if (!this.#target) {
          this.#target = targetId
          this.#session = params.sessionId
          this.#onAttached()
        } else if (targetId !== this.#target) {
          this.#onStray(params.targetInfo)
        }
        return
      }
      case 'Target.targetInfoChanged':
        if (this.#strays.has(params.targetInfo.targetId)) this.#onStray(params.targetInfo)
        return
      case 'Target.targetDestroyed':
        if (params.targetId === this.#target) this.#lose(false)
        return
      case 'Target.targetCrashed':
        if (params.targetId === this.#target) this.#crash()
        return
      case 'Page.frameAttached':
        this.#frames.set(params.frameId, { id: params.frameId, url: '', parent: params.parentFrameId })
        return
      case 'Page.frameNavigated':
        this.#onNavigated(params.frame)
        return
      case 'Page.navigatedWithinDocument':
        this.#frames.set(params.frameId, { ...this.#frames.get(params.frameId)!, url: params.url })
        return
      case 'Page.frameDetached':
        if (params.reason === 'remove') this.#frames.delete(params.frameId)
        return
      case 'Page.lifecycleEvent':
        this.#onLifecycle(params)
        return
      case 'Fetch.requestPaused':
        this.#onNavigation(params)
        return
      case 'Runtime.executionContextCreated':
        if (params.context.name === WORLD) {
          const { id, auxData } = params.context
          this.#contexts.set(id, { id, frame: auxData.frameId, parts: '' })
        }
        return
      case 'Runtime.executionContextDestroyed':
        this.#contexts.delete(params.executionContextId)
        return
      case 'Runtime.executionContextsCleared':
        this.#contexts.clear()
        return
      case 'Runtime.bindingCalled':
        this.#onReport(this.#contexts.get(params.executionContextId)!, params.payload)
        return
      case 'Page.javascriptDialogOpening':
        // Nobody sees the dialog, but a debugger that is attached may answer it.
        if (headless() && commandLineSwitch('remote-debugging-port') === undefined) {
          this.command('Page.handleJavaScriptDialog', { accept: false }).catch(() => {})
        }
        return
      case 'Runtime.exceptionThrown':
        // A bridge script that fails leaves a page that can't ask for anything: say so.
        if (this.#contexts.has(params.exceptionDetails.executionContextId)) {
          const { text, exception } = params.exceptionDetails
          console.error(`The window's bridge script failed: ${exception?.description ?? text}`)
        }
    }
  }

  /** Nothing may open a second window: what slips past the page's own guard is closed here, once it says where it leads. */
  #onStray({ targetId, url }: Fields): void {
    const isEmpty = url === '' || url === 'about:blank'
    if (isEmpty && !this.#strays.has(targetId)) {
      this.#strays.add(targetId)
      setTimeout(() => this.#closeStray(targetId), STRAY_LIMIT_MS).unref()
    }
    if (isEmpty) return
    this.#closeStray(targetId)
    this.#handlers.openedElsewhere(url)
  }

  #closeStray(targetId: string): void {
    this.#strays.delete(targetId)
    this.chromium.pipe.send('Target.closeTarget', { targetId }).catch(() => {})
  }

  #onNavigated({ id, url, parentId, loaderId }: Fields): void {
    this.#frames.set(id, { id, url, parent: parentId })
    if (id !== this.#target || url === BLANK_PAGE) return
    this.#document = loaderId
    this.#painted = false
    // Only a page can lead away, and the first one comes sooner without.
    this.command('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] }).catch(() => {})
  }

  #onLifecycle({ name, loaderId }: Fields): void {
    if (loaderId !== this.#document) return
    if (name === 'load') this.#loading?.resolve()
    if (name === 'firstPaint' && !this.#painted) {
      this.#painted = true
      this.#handlers.painted()
    }
  }

  #onNavigation({ requestId, frameId, request }: Fields): void {
    const url = request.url + (request.urlFragment ?? '')
    const asked = request.url === this.#requested
    if (frameId !== this.#target || asked || this.#handlers.navigation(url)) {
      this.command('Fetch.continueRequest', { requestId }).catch(() => {})
    } else {
      // An aborted navigation leaves the page as it was.
      this.command('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => {})
    }
  }

  #onReport(context: Context, payload: string): void {
    context.parts += payload.slice(1)
    if (payload.startsWith('+')) return
    const report = decode(context.parts) as PageReport
    context.parts = ''
    this.#handlers.report(report, {
      frame: () => (this.#isThere(context) && this.#frames.get(context.frame)) || null,
      reply: message => this.#sendTo(context, message),
    })
  }

  #crash(): void {
    this.#contexts.clear()
    this.#handlers.crashed()
  }

  #lose(chromiumEnded: boolean): void {
    if (this.#closing) return
    this.#closing = true
    this.#handlers.lost(chromiumEnded)
  }
}

const withoutFragment = (url: string) => url.replace(/#.*/s, '')
