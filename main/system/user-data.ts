import { chmodSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { app } from 'electron'

/** The folder that holds everything the application keeps, or a file in it. */
export function userDataPath(...names: string[]): string {
  return join(app.getPath('userData'), ...names)
}

/** Whoever made the folder first: nobody but the person looks into it. */
export function closeUserData(folder = userDataPath()): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 })
    chmodSync(folder, 0o700)
  } catch (error) {
    console.warn(`[tallowmere] ${folder} may be open to other users: ${(error as Error).message}`)
  }
}
