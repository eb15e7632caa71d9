/*
 * Turns whatever stopped an install into a `CodexInstallError`; `writeFailure` gives full disks
 * and refused access their own words and leaves the rest to `inWords`.
 */
import { errorCode } from '../../../ground/error-code.ts'

/** Its message is written for the person. */
export class CodexInstallError extends Error {}

export const CANCELLED = 'Setup was cancelled.'

/** `otherwise` stands before the reason of a failure that has no words of ours. */
export function inWords(failure: unknown, otherwise = "Codex couldn't be set up"): CodexInstallError {
  // Already worded failures pass unchanged, so wrapping twice doesn't stack prefixes.
  if (failure instanceof CodexInstallError) return failure
  const { name, message, cause } = failure as Error
  if (name === 'AbortError' || /abort/i.test(message)) return new CodexInstallError(CANCELLED)
  // `fetch` reports network trouble as a bare "fetch failed" and keeps the real reason in `cause`.
  const reason = message === 'fetch failed' && cause instanceof Error && cause.message ? cause.message : message
  return new CodexInstallError(`${otherwise}: ${reason}`, { cause: failure })
}

export function writeFailure(failure: unknown): CodexInstallError {
  switch (errorCode(failure)) {
    case 'ENOSPC':
      return new CodexInstallError(
        "There isn't enough space on this computer to download Codex. Free some up and try again.",
      )
    case 'EACCES':
    case 'EPERM':
      return new CodexInstallError(
        "Tallowmere isn't allowed to write to its own folder on this computer, so Codex couldn't be downloaded.",
      )
    default:
      return inWords(failure, "The download couldn't be saved")
  }
}
