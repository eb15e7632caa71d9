// A backup may be restored on any system, so it holds only names that all of them can.
import { DEVICE_NAME } from '../../ground/files/portable-name.ts'

const hasUsableParts = (path: string) =>
  path.split('/').every(part => part !== '' && !/[. ]$/.test(part) && !DEVICE_NAME.test(part))

/** For what goes into a backup. */
export function safePath(path: string): string {
  if (/[\\<>"|?*:\x00-\x1f]/.test(path) || !hasUsableParts(path)) throw new UnusablePath(`Unsafe backup path: ${path}`)
  return path
}

/** For what comes out of one. */
export const isSafeRestorePath = (path: string) => !/[\\:\x00-\x1f\x7f]/.test(path) && hasUsableParts(path)

export class UnusablePath extends Error {}

/** Two names that some systems take for one. */
export class PathCollision extends UnusablePath {}
