/*
 * Runs the system's own finder for each name, all at once, and goes by whether it succeeded.
 */
import { execFile } from 'node:child_process'

const LIMIT_MS = 5000

/** Which of these programs are on this computer's search path. */
export async function checkPrograms(names: string[]): Promise<Record<string, boolean>> {
  return Object.fromEntries(await Promise.all(names.map(async name => [name, await isInstalled(name)])))
}

function isInstalled(name: string): Promise<boolean> {
  const finder = process.platform === 'win32' ? 'where' : 'which'
  return new Promise(resolve => {
    // A finder that fails to start or takes over five seconds counts as "not installed".
    execFile(finder, [name], { timeout: LIMIT_MS, windowsHide: true }, error => resolve(!error))
  })
}
