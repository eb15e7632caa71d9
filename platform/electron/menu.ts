// The application menu, which shows as no bar: its items answer to their keys. And the tray, which no desktop shows.
import { EventEmitter } from 'node:events'
import type { Menu as ElectronMenu, Tray as ElectronTray, MenuItemConstructorOptions, NativeImage } from 'electron'
import { app, windows } from './app.ts'

type Item = MenuItemConstructorOptions
type Role = NonNullable<Item['role']>

/** What the standard items do that Chromium doesn't do by itself, with Electron's keys. */
const standard: Partial<Record<Role, { label: string; accelerator: string; click: () => void }>> = {
  quit: { label: 'Quit', accelerator: 'Ctrl+Q', click: () => app.quit() },
  close: { label: 'Close', accelerator: 'Ctrl+W', click: () => [...windows].at(-1)?.close() },
}

function withRole(item: Item): Item[] {
  if (item.role?.toLowerCase() === 'windowmenu') return [{ ...standard.close, ...item }]
  const role = Object.entries(standard).find(([name]) => name === item.role?.toLowerCase())?.[1]
  return [{ ...role, ...item }]
}

export class Menu {
  static #application: Menu | null = null
  readonly template: Item[]

  constructor(template: Item[] = []) {
    this.template = template
  }

  static buildFromTemplate = (template: Item[]) => new Menu(template) as Menu & ElectronMenu

  static setApplicationMenu(menu: Menu | ElectronMenu | null): void {
    Menu.#application = menu as Menu | null
    for (const window of windows) window.refresh()
  }

  static application = () => Menu.#application

  /** Every item that can be chosen, those of submenus too. */
  items(): Item[] {
    const all = (items: Item[]): Item[] =>
      items.flatMap(item => [
        ...withRole(item),
        ...(Array.isArray(item.submenu) ? all(item.submenu) : ((item.submenu as unknown as Menu)?.items() ?? [])),
      ])
    return all(this.template).filter(item => item.click)
  }

  /** Chooses an item by its label, or by its key as the page names it; gives whether there is one. */
  choose(name: string): boolean {
    const item = this.items().find(
      ({ label, accelerator }) => label === name || (accelerator && shortcutOnPage(accelerator) === name),
    )
    ;(item?.click as (() => void) | undefined)?.()
    return item !== undefined
  }
}

/** "CmdOrCtrl+," as the page names the key: "ctrl+,". */
const shortcutOnPage = (accelerator: string) =>
  accelerator.toLowerCase().replace(/\b(cmdorctrl|commandorcontrol|control)\b/, 'ctrl')

export const menuKeys = () =>
  (Menu.application()?.items() ?? []).flatMap(({ accelerator }) => (accelerator ? [shortcutOnPage(accelerator)] : []))

export class Tray extends EventEmitter implements Pick<ElectronTray, 'setToolTip' | 'setContextMenu'> {
  /** Kept for as long as the application runs, like an icon in a tray that isn't shown. */
  static readonly all: Tray[] = []
  readonly image: NativeImage | string
  toolTip = ''
  menu: Menu | null = null

  constructor(image: NativeImage | string) {
    super()
    this.image = image
    Tray.all.push(this)
  }

  setToolTip(text: string): void {
    this.toolTip = text
  }

  setContextMenu(menu: Menu | ElectronMenu | null): void {
    this.menu = menu as Menu | null
  }
}
