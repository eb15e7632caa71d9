// Electron's interface as far as the application uses it, for machines where Electron's binary can't be had: the same
// names, with a Chromium window and the desktop's own programs behind them.
import './control-server.ts'

export { app } from './app.ts'
export { BrowserWindow } from './browser-window.ts'
export { dialog } from './dialog.ts'
export { ipcMain } from './ipc-main.ts'
export { Menu, Tray } from './menu.ts'
export { nativeImage } from './native-image.ts'
export { Notification } from './notification.ts'
export { powerMonitor } from './power-monitor.ts'
export { safeStorage } from './safe-storage.ts'
export { shell } from './shell.ts'
export { nativeTheme } from './theme.ts'
