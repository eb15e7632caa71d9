import { Menu, nativeImage, Tray } from 'electron'
import { showNotification } from './notifications.ts'
import { trayIcon } from './tray-icon.ts'

interface TrayActions {
  open(): void
  newChat(): void
  quit(): void
}

/** The application's icon by the clock; macOS has none. */
export class ApplicationTray {
  readonly #platform: NodeJS.Platform
  /** The icon lives as long as its object is held. */
  #tray: Tray | undefined
  #open = () => {}

  constructor(platform: NodeJS.Platform) {
    this.#platform = platform
  }

  create({ open, newChat, quit }: TrayActions): void {
    if (this.#platform === 'darwin') return
    this.#open = open
    const image = nativeImage.createEmpty()
    for (const size of trayIcon) image.addRepresentation(size)
    this.#tray = new Tray(image)
    this.#tray.setToolTip('Tallowmere')
    this.#tray.setContextMenu(
      Menu.buildFromTemplate([
        { label: 'Open Tallowmere', click: open },
        { label: 'New chat', click: newChat },
        { type: 'separator' },
        { label: 'Quit Tallowmere', click: quit },
      ]),
    )
    this.#tray.on('click', open)
  }

  /** Says where the window went. Only Windows has balloons, and many a Linux desktop shows no icon. */
  showHint(): void {
    const title = 'Tallowmere is still running'
    if (this.#platform === 'win32') {
      const content = "It's down here by the clock. Right-click the icon to quit."
      this.#tray?.displayBalloon({ iconType: 'info', title, content })
    } else if (this.#tray) {
      const body = 'Click here, or start it again, to open its window. To quit, press Ctrl+Q there.'
      showNotification({ title, body }, this.#open)
    }
  }
}
