// Paths that tools and companions name may lead off this computer: looking at a network share alone tells its server who
// the person is. So a path is looked at only after it has been checked, and every link in it as well.
import { lstat, readlink } from 'node:fs/promises'
import { dirname, isAbsolute, join, parse, posix, sep, win32 } from 'node:path'
import { mappedNetworkDrives } from './network-drives.ts'

/** A refusal of these guards, told apart from a file that can't be read for another reason. */
export class MediaPathRefused extends Error {}

const NETWORK_OR_DEVICE = /^(?:[\\/]{2}|\\\?\?\\)/
const MOST_LINKS = 8

const NO_PATH = "That isn't a file path."
const NETWORK_SHARE = "Files on network shares aren't opened here."
const NETWORK_DRIVE = "Files on network drives aren't opened here."
const ELSEWHERE = 'Only files on this computer are shown.'

export const isNetworkOrDevicePath = (path: string) => NETWORK_OR_DEVICE.test(path)

/** The normalised path of something on this computer. */
export async function checkLocalPath(
  path: string,
  platform = process.platform,
  networkDrives: () => Promise<ReadonlySet<string>> = mappedNetworkDrives,
): Promise<string> {
  const given = path.trim()
  if (given === '' || given.includes('\0')) throw new MediaPathRefused(NO_PATH)
  if (isNetworkOrDevicePath(given)) throw new MediaPathRefused(NETWORK_SHARE)
  if (platform !== 'win32') {
    if (!posix.isAbsolute(given)) throw new MediaPathRefused(ELSEWHERE)
    return posix.resolve(given)
  }
  if (!/^[a-z]:[\\/]/i.test(given)) throw new MediaPathRefused(ELSEWHERE)
  const resolved = win32.resolve(given)
  if (isNetworkOrDevicePath(resolved) || !/^[a-z]:\\/i.test(resolved)) throw new MediaPathRefused(NETWORK_SHARE)
  if ((await networkDrives()).has(resolved[0]!.toUpperCase())) throw new MediaPathRefused(NETWORK_DRIVE)
  return resolved
}

/**
 * The path with every link in it followed, each target checked before it's looked at. What isn't there leads nowhere, so
 * such a path comes back as it was.
 */
export async function resolveWithoutNetwork(
  full: string,
  check: (target: string) => Promise<string> = checkLocalPath,
  hops = 0,
): Promise<string> {
  const { root } = parse(full)
  // Elsewhere than on Windows a backslash is a character like any other.
  const parts = full
    .slice(root.length)
    .split(sep === '\\' ? /[\\/]/ : sep)
    .filter(Boolean)
  let walked = root
  for (const [index, part] of parts.entries()) {
    walked = join(walked, part)
    const found = await lstat(walked).catch(nullWhenMissing)
    if (!found) return full
    if (!found.isSymbolicLink()) continue
    if (hops >= MOST_LINKS) throw new MediaPathRefused('That path goes through too many links.')
    const target = await readlink(walked)
    const isWhole = isAbsolute(target) || isNetworkOrDevicePath(target)
    const checked = await check(isWhole ? target : join(dirname(walked), target))
    return resolveWithoutNetwork(join(checked, ...parts.slice(index + 1)), check, hops + 1)
  }
  return walked
}

function nullWhenMissing(error: NodeJS.ErrnoException): null {
  if (error.code === 'ENOENT' || error.code === 'ENOTDIR') return null
  throw error
}
