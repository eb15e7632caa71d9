// Electron's interface as far as the application uses it, for machines where Electron's binary can't be had: the same
// names, with a Chromium window and the desktop's own programs behind them.
export { app } from './app.ts'
export { BrowserWindow } from './browser-window.ts'
export { ipcMain } from './ipc-main.ts'
