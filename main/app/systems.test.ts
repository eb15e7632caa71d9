// What the application asks of each system's desktop.
import type { EventEmitter } from 'node:events'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { createDesktop } from './create-desktop.ts'
import { buildMenu, textMenu } from './menu.ts'
import { systemSteps } from './system-steps.ts'

/**
 * Vitest lifts `vi.mock` calls above the imports, so whatever their factories use has to be made
 * in `vi.hoisted`. The mocks push short words into `asked` in the order they're called, and the
 * tests compare that list as a whole, so a step that's missing, extra or out of order fails.
 */
const { asked, app, windows } = vi.hoisted(() => {
  const asked: string[] = []
  const app = {
    isPackaged: false,
    on: () => {},
    getName: () => 'Tallowmere',
    getPath: () => 'data',
    quit: () => asked.push('quit'),
    // The program's path differs between machines, so it's recorded as "its program", which the
    // table can spell out.
    setAppUserModelId: (name: string) => asked.push(`known as ${name === process.execPath ? 'its program' : name}`),
    setLoginItemSettings: () => asked.push('login item'),
  }
  return { asked, app, windows: [] as EventEmitter[] }
})

vi.mock('electron', async () => {
  const { EventEmitter } = await import('node:events')
  return {
    app,
    ipcMain: { handle() {} },
    nativeTheme: {},
    nativeImage: { createEmpty: () => ({ addRepresentation() {} }) },
    Menu: { buildFromTemplate: (template: object) => Object.assign(template, { popup: () => asked.push('menu') }) },
    BrowserWindow: class extends EventEmitter {
      /**
       * Real emitters stand in for the window and its contents, so a test can send `close` or
       * `context-menu` as Electron would.
       */
      webContents = Object.assign(new EventEmitter(), { setWindowOpenHandler() {} })
      constructor({ titleBarStyle }: { titleBarStyle?: string }) {
        super()
        windows.push(this)
        // Only macOS is given a `titleBarStyle`, so on the other systems opening the window leaves
        // no trace here.
        if (titleBarStyle) asked.push(`${titleBarStyle} title bar`)
      }
      loadURL() {}
      hide = () => asked.push('hide')
    },
    Tray: class extends EventEmitter {
      setToolTip = () => asked.push('tray')
      setContextMenu() {}
      displayBalloon = () => asked.push('balloon')
    },
    Notification: class extends EventEmitter {
      static isSupported = () => true
      show = () => asked.push('notification')
    },
  }
})
vi.mock('./shell-path.ts', () => ({ inheritShellPath: () => asked.push("shell's PATH") }))
// The delay is recorded and the callback dropped, so no test waits 30 seconds or removes a folder.
vi.mock('../system/clock.ts', () => ({ systemClock: { after: (ms: number) => asked.push(`tidy up after ${ms}`) } }))
// The rest of `node:fs` stays real. Only making folders and writing files are replaced, so the
// machine that runs the tests keeps its own autostart entry.
vi.mock('node:fs', async original => ({
  ...(await original<object>()),
  mkdirSync: () => {},
  writeFileSync: (path: string) => asked.push(path.endsWith('autostart/tallowmere.desktop') ? 'autostart' : path),
}))

const settings = { getSettings: () => ({ closeToTray: true, startAtLogin: true }), takeTrayHint: () => true }
const desktopOn = (platform: NodeJS.Platform) => createDesktop({ settings, quit: {} } as never, platform)

test.each([
  ['win32', ['tray', 'stays', 'hide', 'balloon', 'quit'], 'File'],
  ['linux', ['tray', 'stays', 'hide', 'notification', 'quit'], 'File'],
  ['darwin', ['hidden title bar'], 'Tallowmere'],
] as const)('on %s the window is opened and closed so: %j', (platform, steps, firstMenu) => {
  // Emptied in place, because the mocks hold this very array; a new one would stay empty while
  // they fill the old.
  asked.length = 0
  const { window, tray, onLastWindowClosed } = desktopOn(platform)
  window.create()
  tray.create({ open() {}, newChat() {}, quit() {} })
  // "stays" is recorded only if the close handler prevents the closing. On macOS it returns before
  // that, so its row has neither "stays" nor "hide".
  windows.at(-1)!.emit('close', { preventDefault: () => asked.push('stays') })
  onLastWindowClosed()
  expect(asked).toEqual(steps)
  expect(buildMenu(() => {}, platform)).toHaveProperty('0.label', firstMenu)
})

interface Item {
  role?: string
  enabled?: boolean
  click?(): void
}

const clicked = { isEditable: false, selectionText: '', editFlags: {}, dictionarySuggestions: [] }

test('a right click offers what can be done with the text there', () => {
  desktopOn('linux').window.create()
  const { webContents } = windows.at(-1)! as unknown as { webContents: EventEmitter }
  // Opening the window may have recorded something already; from here on only the menu counts.
  asked.length = 0
  webContents.emit('context-menu', {}, clicked)
  // With nothing selected and no field to edit there's no menu at all, rather than an empty one.
  expect(asked).toEqual([])
  webContents.emit('context-menu', {}, { ...clicked, selectionText: 'Words' })
  expect(asked).toEqual(['menu'])
  const field = { ...clicked, isEditable: true, editFlags: { canPaste: true }, dictionarySuggestions: ['rose'] }
  const menu = textMenu({ replaceMisspelling: word => asked.push(word) }, field as never) as unknown as Item[]
  // The only edit flag set is `canPaste`, so of the items with a role just "paste" may be enabled.
  expect(menu.filter(({ enabled }) => enabled).map(({ role }) => role)).toEqual(['paste'])
  // Spelling suggestions come first in the menu, and a click hands the chosen word to
  // `replaceMisspelling`.
  menu[0]!.click!()
  expect(asked.at(-1)).toBe('rose')
})

const CERTIFICATES = join('data', 'certificates.pem')

test.each([
  ['win32', true, ['known as tallowmere', CERTIFICATES, 'tidy up after 30000', 'login item']],
  ['win32', false, ['known as its program', CERTIFICATES]],
  ['linux', true, ["shell's PATH", 'autostart']],
  ['linux', false, []],
  ['darwin', true, ["shell's PATH"]],
  ['darwin', false, []],
] as const)('on %s, installed: %s, the start also does %j', (platform, isPackaged, steps) => {
  asked.length = 0
  app.isPackaged = isPackaged
  // The steps write to `process.env` directly, so each row starts by clearing what the row before
  // it left there.
  vi.stubEnv('NoDefaultCurrentDirectoryInExePath', undefined)
  vi.stubEnv('PATH', '/usr/bin')
  vi.stubEnv('TALLOWMERE_CERTIFICATES', undefined)
  // The steps run in the order in which `systemSteps` lists them, and the expected lists rely on
  // that order.
  for (const step of Object.values(systemSteps({} as never, platform))) step()
  expect(process.env.NoDefaultCurrentDirectoryInExePath).toBe(platform === 'win32' ? '1' : undefined)
  // `toContain` rather than `toBe`, since on Windows the Node folder follows these two.
  expect(process.env.PATH).toContain(`/usr/bin:${homedir()}/.local/bin`)
  desktopOn(platform).applyLoginItem()
  expect(asked).toEqual(steps)
})
