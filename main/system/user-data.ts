import { join } from 'node:path'
import { app } from 'electron'

/** The folder that holds everything the application keeps, or a file in it. */
export function userDataPath(...names: string[]): string {
  return join(app.getPath('userData'), ...names)
}
