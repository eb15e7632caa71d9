// Run by the keyring's test inside a session of its own: one change of the settings, then what they say.
import { app, safeStorage } from 'electron'
import { openSettings } from './settings-store.ts'

const [folder, change] = process.argv.slice(2)
await app.whenReady()
const settings = openSettings({ folder: folder!, protectedStorage: safeStorage, environment: {} })
let refusal: string | null = null
try {
  settings.updateSettings(JSON.parse(change!))
} catch (error) {
  refusal = (error as Error).message
}
const { apiKey } = settings.getConnectionConfig()
console.log(JSON.stringify({ apiKey, theme: settings.getSettings().theme, refusal }))
app.exit(0)
