import { contextBridge } from 'electron'

contextBridge.exposeInMainWorld('bridge', { platform: process.platform })
