// The socket on which a test plays the person and their desktop: a JSON command a line, answered by a line.
import { rmSync } from 'node:fs'
import { createServer } from 'node:net'
import { createInterface } from 'node:readline'
import { app } from './app.ts'
import { BrowserWindow } from './browser-window.ts'
import { answerDialog, controlled, type StorageMode, takeNotes } from './controls.ts'
import { Menu, Tray } from './menu.ts'
import { Notification } from './notification.ts'
import { powerMonitor } from './power-monitor.ts'
import { setStorageMode } from './safe-storage.ts'
import { setDesktopTheme } from './theme.ts'

/**
 * The `command` field picks the case in `carryOut`. A parsed line is only cast to this type, so an
 * unknown name gets as far as the default case there.
 */
export type Command =
  | { command: 'noted' | 'resume' }
  /** `paths` for the next file dialog, `yes` for the page's next question; neither cancels a file dialog. */
  | { command: 'answer'; paths?: string[]; yes?: boolean }
  | { command: 'menu'; item: string }
  | { command: 'tray'; item?: string }
  /** Of several notifications the latest, unless its `id` is given. */
  | { command: 'notification'; action: 'click' | 'close'; id?: number }
  | { command: 'window'; action: 'close' | 'minimise' | 'focus' | 'blur' | 'crash' }
  | { command: 'dark'; dark: boolean }
  | { command: 'storage'; mode: StorageMode }

/**
 * What this returns becomes the `value` of the answer, and what it throws becomes the `error`.
 */
function carryOut(command: Command): unknown {
  switch (command.command) {
    case 'noted':
      return takeNotes()
    case 'answer':
      // `yes: false` is an answer too, so only a missing `yes` means a file dialog. With neither
      // field an empty list is queued, which the next dialog reports as cancelled.
      if (command.yes === undefined) return answerDialog(command.paths ?? [])
      return theWindow().page?.send({ type: 'answer', yes: command.yes })
    case 'menu':
      return choose(Menu.application(), command.item)
    case 'tray': {
      const tray = Tray.all.at(-1)
      if (!tray) throw new Error('There is no tray icon.')
      // `void` keeps the boolean of `emit` out of the answer.
      return command.item === undefined ? void tray.emit('click', {}) : choose(tray.menu, command.item)
    }
    case 'notification':
      return answerNotification(command.id ?? [...Notification.shown.keys()].at(-1), command.action)
    case 'window':
      return changeWindow(command.action)
    case 'resume':
      return void powerMonitor.emit('resume')
    case 'dark':
      return setDesktopTheme(command.dark)
    case 'storage':
      return setStorageMode(command.mode)
    default:
      throw new Error(`There is no control ${JSON.stringify(command)}.`)
  }
}

function choose(menu: Menu | null, item: string): void {
  if (!menu?.choose(item)) throw new Error(`There is no menu item "${item}".`)
}

/**
 * Takes the entry out before the events, so a second answer to the same notification throws. A
 * click is followed by `close` as well.
 */
function answerNotification(id: number | undefined, action: 'click' | 'close'): void {
  const notification = id === undefined ? undefined : Notification.shown.get(id)
  if (!notification) throw new Error('No such notification is shown.')
  Notification.shown.delete(id!)
  if (action === 'click') notification.emit('click', {})
  notification.emit('close', {})
}

function theWindow(): BrowserWindow {
  const [window] = BrowserWindow.getAllWindows()
  if (!window) throw new Error('There is no window.')
  return window
}

function changeWindow(action: Extract<Command, { command: 'window' }>['action']): void {
  const window = theWindow()
  if (action === 'close') window.close()
  else if (action === 'minimise') window.minimize()
  else if (action === 'blur') window.blur()
  else if (action === 'crash') window.page?.command('Page.crash').catch(() => {})
  else {
    // What remains is `focus`: a minimised window has to come back before it can take the focus.
    window.restore()
    window.focus()
  }
}

function listen(path: string): void {
  // A socket file left by an earlier process would make `listen` fail with an address in use;
  // `force` accepts that there is none.
  rmSync(path, { force: true })
  const server = createServer(socket => {
    // Without a listener, an error on a connection that the test has dropped would be thrown and
    // could end the application.
    socket.on('error', () => {})
    // Readline does not wait for this handler, and answers carry no number. A client therefore
    // waits for each answer before it sends the next line.
    createInterface(socket).on('line', async line => {
      let answer: object
      try {
        // The `await` inside `try` turns a rejected promise into an error answer too.
        answer = { ok: true, value: await carryOut(JSON.parse(line) as Command) }
      } catch (error) {
        answer = { ok: false, error: (error as Error).message }
      }
      socket.write(`${JSON.stringify(answer)}\n`)
    })
  })
  server.on('error', error => console.error('The controls are not there:', error))
  server.listen(path)
}

// Listening starts only when the application is ready, so a successful connection tells the test
// that it is.
if (controlled()) void app.whenReady().then(() => listen(process.env.ELECTRON_STANDIN_CONTROL!))
