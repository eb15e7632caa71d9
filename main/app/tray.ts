import { Menu, nativeImage, Tray } from 'electron'
import { showNotification } from './notifications.ts'
import { trayIcon } from './tray-icon.ts'

interface TrayActions {
  open(): void
  newChat(): void
  quit(): void
}

/** The icon lives as long as its object is held. */
export function createTray({ open, newChat, quit }: TrayActions): Tray {
  const image = nativeImage.createEmpty()
  for (const size of trayIcon) image.addRepresentation(size)
  const tray = new Tray(image)
  tray.setToolTip('Tallowmere')
  tray.setContextMenu(
    Menu.buildFromTemplate([
      { label: 'Open Tallowmere', click: open },
      { label: 'New chat', click: newChat },
      { type: 'separator' },
      { label: 'Quit Tallowmere', click: quit },
    ]),
  )
  tray.on('click', open)
  return tray
}

/** Says where the window went. Only Windows has balloons. */
export function showTrayHint(tray: Tray): void {
  const title = 'Tallowmere is still running'
  const content = "It's down here by the clock. Right-click the icon to quit."
  if (process.platform === 'win32') tray.displayBalloon({ iconType: 'info', title, content })
  else showNotification({ title, body: content })
}
