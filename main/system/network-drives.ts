// Windows gives network folders drive letters, so that their paths look like those of this computer.
import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { type Clock, systemClock } from './clock.ts'

const REMEMBERED_MS = 5_000
const QUERY_LIMIT_MS = 10_000
const QUERY = `[IO.DriveInfo]::GetDrives() | Where-Object { $_.DriveType -eq 'Network' } | ForEach-Object { $_.Name[0] }`

type Letters = ReadonlySet<string>

/** Gives the letters of the network drives, in upper case; `ask` lists them with white space in between. */
export function networkDriveList(ask = askWindows, clock: Clock = systemClock): () => Promise<Letters> {
  let known: { letters: Letters; at: number } | undefined
  let query: Promise<Letters> | undefined

  async function learn(): Promise<Letters> {
    try {
      const letters = new Set((await ask()).toUpperCase().split(/\s+/).filter(Boolean))
      known = { letters, at: clock.now() }
      return letters
    } catch {
      return allButOwnDrives()
    } finally {
      query = undefined
    }
  }

  return async () => {
    if (known && clock.now() - known.at < REMEMBERED_MS) return known.letters
    query ??= learn()
    return query
  }
}

export const mappedNetworkDrives = networkDriveList()

async function askWindows(): Promise<string> {
  const args = ['-NoProfile', '-NonInteractive', '-Command', QUERY]
  const options = { timeout: QUERY_LIMIT_MS, windowsHide: true }
  return (await promisify(execFile)('powershell.exe', args, options)).stdout
}

/** While Windows doesn't answer, only the drives that surely belong to this computer are read. */
function allButOwnDrives(): Letters {
  const own = ['C', (process.env.SystemDrive || 'C:')[0]!.toUpperCase()]
  return new Set([...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].filter(letter => !own.includes(letter)))
}
