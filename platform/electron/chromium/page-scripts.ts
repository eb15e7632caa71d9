// What runs in the page before its own scripts. The application's bridge script gets a world of its own there; the page
// sees only what that exposes. All of this travels as source text: a function may use nothing outside itself.
import { decode, encode } from './clone.ts'
import { type Callable, joinWorlds } from './join-worlds.ts'

export type Presence = { visible: boolean; focused: boolean }
export type PageSettings = {
  /** Keys that belong to the menu, such as "ctrl+n". */
  accelerators: string[]
  /** What the page is told of its window where there is no desktop that could tell it. */
  presence: Presence | null
}

/** Main process to page. */
export type PageMessage =
  | { type: 'reply'; id: number; value: unknown }
  | { type: 'failure'; id: number; message: string }
  | { type: 'event'; channel: string; args: unknown[] }
  | { type: 'settings'; settings: PageSettings }
  /** A test's answer to the page's next question. */
  | { type: 'answer'; yes: boolean }

/** Page to main process. */
export type PageReport =
  | { type: 'invoke'; id: number; channel: string; args: unknown[] }
  | { type: 'accelerator'; key: string }
  | { type: 'new window' | 'navigation'; url: string }
  | { type: 'presence'; presence: Presence }
  | { type: 'resized' }
  | { type: 'answered'; question: string }

export const WORLD = 'electron'
export const SEND = 'electronSend'
export const RECEIVE = 'electronReceive'
/**
 * A message longer than this crosses in parts. The protocol takes no more than 100 MB at once, and on its way each part is
 * copied a dozen times: small ones use the same memory again, while each copy of a large one gets new memory from the
 * system, which takes three times as long in all.
 */
export const PART = 30_000

type MainWorld = {
  expose(key: string, api: unknown): void
  present(presence: Presence): void
  answer(yes: boolean): void
}
type OwnWorld = { openWindow(url: string): void; answered(question: string): void }

/** In the page's own world: takes what the bridge script exposes, and stands in for what a window's desktop would do. */
function prepareMainWorld(join: typeof joinWorlds) {
  const freeze = (value: unknown): unknown => {
    if (typeof value === 'object' && value !== null) Object.values(value).forEach(freeze)
    return Object.freeze(value)
  }
  let presence: Presence | undefined
  const present = (next: Presence) => {
    const before = presence ?? { visible: true, focused: true }
    if (!presence) {
      // A debugger that is attached makes the page believe that it has the focus: here the window's state counts.
      const own = { configurable: true }
      Object.defineProperty(document, 'hasFocus', { ...own, value: () => presence!.focused })
      Object.defineProperty(document, 'hidden', { ...own, get: () => !presence!.visible })
      Object.defineProperty(document, 'visibilityState', {
        ...own,
        get: () => (presence!.visible ? 'visible' : 'hidden'),
      })
      for (const type of ['focus', 'blur', 'visibilitychange']) {
        const drop = (event: Event) => {
          if (event.isTrusted && (event.target === window || event.target === document))
            event.stopImmediatePropagation()
        }
        window.addEventListener(type, drop, true)
      }
    }
    presence = next
    if (before.visible !== next.visible) document.dispatchEvent(new Event('visibilitychange', { bubbles: true }))
    if (before.focused !== next.focused) window.dispatchEvent(new FocusEvent(next.focused ? 'focus' : 'blur'))
  }
  const expose = (key: string, api: unknown) => {
    Object.defineProperty(window, key, { value: freeze(api), enumerable: true })
  }
  const answers: boolean[] = []
  const confirm = window.confirm.bind(window)
  const meet = (event: Event) => {
    event.stopImmediatePropagation()
    const link = (event as FocusEvent).relatedTarget!
    const joined = join(link, 'main', 'own', api => {
      window.open = url => {
        if (url) (api as OwnWorld).openWindow(new URL(url, document.baseURI).href)
        return null
      }
      window.confirm = (question = '') => {
        const yes = answers.shift()
        if (yes === undefined) return confirm(question)
        ;(api as OwnWorld).answered(question)
        return yes
      }
    })
    joined.offer({ expose, present, answer: yes => void answers.push(yes) } satisfies MainWorld)
  }
  document.addEventListener('electron-link', meet, { once: true })
}

/** In the world of its own: runs the bridge script with its `electron` module, and watches keys and links. */
function runBridgeScript(
  join: typeof joinWorlds,
  codec: { encode: typeof encode; decode: typeof decode; part: number },
  script: (require: (name: string) => unknown, module: object, exports: object, process: object) => void,
  settings: PageSettings,
) {
  const world = globalThis as unknown as Record<string, Callable>
  if (world.electronReceive) {
    // A page that began while its scripts were exchanged runs the old and the new ones: these bring their settings.
    world.electronReceive(codec.encode({ type: 'settings', settings }), false)
    return
  }
  const send = world.electronSend!
  const report = (message: PageReport) => {
    const text = codec.encode(message)
    let start = 0
    for (; text.length - start > codec.part; start += codec.part) send(`+${text.slice(start, start + codec.part)}`)
    send(`.${text.slice(start)}`)
  }

  // A page may hold frames of other people: they get no bridge, and none of their links starts a program.
  const embedded = window !== window.top
  const navigation = (window as unknown as { navigation?: EventTarget }).navigation
  navigation?.addEventListener('navigate', event => {
    const { destination, cancelable } = event as Event & { destination: { url: string } }
    if (!cancelable || /^(https?|file|about|blob|data|javascript):/.test(destination.url)) return
    event.preventDefault()
    if (!embedded) report({ type: 'navigation', url: destination.url })
  })
  const openedElsewhere = (event: MouseEvent) => {
    const anchor = event
      .composedPath()
      .find(node => node instanceof HTMLAnchorElement || node instanceof HTMLAreaElement)
    if (!anchor?.href || event.defaultPrevented || event.button === 2) return
    const elsewhere = anchor.target && !/^_(self|top|parent)$/i.test(anchor.target)
    if (!elsewhere && !event.ctrlKey && !event.shiftKey && !event.metaKey && event.button === 0) return
    event.preventDefault()
    report({ type: 'new window', url: anchor.href })
  }
  window.addEventListener('click', openedElsewhere)
  window.addEventListener('auxclick', openedElsewhere)
  if (embedded) return

  const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const listeners = new Map<string, Callable[]>()
  let lastId = 0
  let parts = ''
  let main: MainWorld | undefined

  const take = (message: PageMessage) => {
    if (message.type === 'event') {
      for (const listener of [...(listeners.get(message.channel) ?? [])]) listener({}, ...message.args)
    } else if (message.type === 'settings') {
      settings = message.settings
      if (settings.presence) main!.present(settings.presence)
    } else if (message.type === 'answer') {
      main!.answer(message.yes)
    } else {
      const request = waiting.get(message.id)
      waiting.delete(message.id)
      if (message.type === 'reply') request?.resolve(message.value)
      else request?.reject(new Error(message.message))
    }
  }
  world.electronReceive = (text, more) => {
    parts += text
    if (more) return
    const whole = parts
    parts = ''
    take(codec.decode(whole) as PageMessage)
  }

  const link = document.createElement('i')
  const joined = join(link, 'own', 'main', api => {
    main = api as MainWorld
  })
  document.dispatchEvent(new FocusEvent('electron-link', { relatedTarget: link }))
  joined.offer({
    openWindow: url => report({ type: 'new window', url }),
    answered: question => report({ type: 'answered', question }),
  } satisfies OwnWorld)

  window.addEventListener('keydown', event => {
    const key = `${event.ctrlKey ? 'ctrl+' : ''}${event.altKey ? 'alt+' : ''}${event.shiftKey ? 'shift+' : ''}${event.key.toLowerCase()}`
    if (event.defaultPrevented) return
    const chosen = settings.accelerators.includes(key)
    // These would open windows of a browser: new, reopened and private ones, history, downloads, sources.
    if (chosen || /^ctrl\+(shift\+)?[tnhju]$/.test(key)) event.preventDefault()
    if (chosen) report({ type: 'accelerator', key })
  })
  window.addEventListener('resize', () => report({ type: 'resized' }))
  if (settings.presence) {
    main!.present(settings.presence)
  } else {
    const tell = () => {
      const presence = { visible: document.visibilityState === 'visible', focused: document.hasFocus() }
      report({ type: 'presence', presence })
    }
    for (const type of ['focus', 'blur', 'visibilitychange']) window.addEventListener(type, tell)
    tell()
  }

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        report({ type: 'invoke', id, channel, args })
        waiting.set(id, { resolve, reject })
      }),
    on: (channel: string, listener: Callable) => {
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener])
    },
    off: (channel: string, listener: Callable) => {
      const left = [...(listeners.get(channel) ?? [])]
      const index = left.lastIndexOf(listener)
      if (index >= 0) left.splice(index, 1)
      listeners.set(channel, left)
    },
  }
  const contextBridge = { exposeInMainWorld: (key: string, api: unknown) => main!.expose(key, api) }
  const require = (name: string) => {
    if (name !== 'electron') throw new Error(`module not found: ${name}`)
    return { contextBridge, ipcRenderer }
  }
  const module = { exports: {} }
  script(require, module, module.exports, { platform: 'linux' })
}

/** The two scripts that a new document runs first: in the page's world, then in the bridge's. */
export function pageScripts(bridgeScript: string, settings: PageSettings): { main: string; own: string } {
  const codec = `{ encode: ${encode}, decode: ${decode}, part: ${PART} }`
  const script = `function (require, module, exports, process) {\n${bridgeScript}\n}`
  return {
    main: `(${prepareMainWorld})(${joinWorlds})`,
    own: `(${runBridgeScript})(${joinWorlds}, ${codec}, ${script}, ${JSON.stringify(settings)})`,
  }
}
