// Looks into the downloaded package and unpacks it, with the system's tar.
import { existsSync } from 'node:fs'
import { isAbsolute, join, normalize } from 'node:path'
import { ChildPrograms } from '../../system/programs/child-programs.ts'
import { CANCELLED, CodexInstallError } from './install-error.ts'

const KEPT_ERROR_OUTPUT = 2000

/** Those that would be unpacked outside the folder. */
export const unsafeEntries = (entries: string[]) =>
  entries
    .map(entry => entry.trim())
    .filter(
      entry => /^(?:[/\\]|[a-z]:)/i.test(entry) || isAbsolute(entry) || normalize(entry).split(/[/\\]/).includes('..'),
    )

export async function listArchive(file: string, signal: AbortSignal): Promise<string[]> {
  const output = await runTar(['-tzf', file], signal)
  return output.split('\n').filter(line => line.trim())
}

export async function extractArchive(file: string, folder: string, signal: AbortSignal): Promise<void> {
  await runTar(['-xzf', file, '-C', folder], signal)
}

/** On Windows the search path may hold Git's tar, which takes "C:" for the name of a computer. */
function systemTar(platform: NodeJS.Platform, { SystemRoot, windir }: NodeJS.ProcessEnv): string {
  const own = join(SystemRoot || windir || 'C:\\Windows', 'System32', 'tar.exe')
  return platform === 'win32' && existsSync(own) ? own : 'tar'
}

export async function runTar(args: string[], signal: AbortSignal, platform = process.platform, env = process.env) {
  const programs = new ChildPrograms()
  let output = ''
  let errors = ''
  function onOutput(piece: string, stream: string): void {
    if (stream === 'stdout') output += piece
    else errors = (errors + piece).slice(-KEPT_ERROR_OUTPUT)
  }
  const line = { command: systemTar(platform, env), args, env }
  const code = await programs.run(line, { signal, onOutput }).catch(async error => {
    // What it unpacked is removed next, and it must not write any more by then.
    await programs.whenEnded()
    throw new CodexInstallError(signal.aborted ? CANCELLED : notStarted(error, platform))
  })
  if (code === 0) return output
  const lastWords = errors.trim().split(/\r?\n/).slice(-2).join(' ')
  throw new CodexInstallError(`The download couldn't be unpacked. ${lastWords}`.trim())
}

const notStarted = ({ code, message }: NodeJS.ErrnoException, platform: NodeJS.Platform) =>
  code === 'ENOENT' && platform === 'win32'
    ? "This version of Windows doesn't include the tar program Tallowmere needs to unpack the download. Update Windows, or install Codex yourself and Tallowmere will use it."
    : `The download couldn't be unpacked: ${message}`
