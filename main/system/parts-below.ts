import { isAbsolute, relative, sep } from 'node:path'

/** The parts of the way from a folder down to a path; nothing when it doesn't lie below. */
export function partsBelow(folder: string, full: string): string[] | undefined {
  const way = relative(folder, full)
  const parts = way.split(sep)
  return way === '' || isAbsolute(way) || parts[0] === '..' ? undefined : parts
}
