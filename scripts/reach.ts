// Which tests to run: those at a named place, or those that a change can reach, since they load a changed file or start a
// program that does.
import { execFileSync } from 'node:child_process'
import { existsSync, globSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

const git = (root: string, ...args: string[]) =>
  execFileSync('git', args, { cwd: root, encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] }).trim()

/** The files that differ from what others have: changed here, committed or not. */
export function changesHere(root: string): string[] {
  let since = 'HEAD'
  try {
    since = git(root, 'merge-base', 'HEAD', '@{upstream}')
  } catch {
    // A branch of one's own, or no other repository: what isn't committed counts.
  }
  const changed = git(root, 'diff', '--name-only', '--no-renames', '--relative', since)
  return `${changed}\n${git(root, 'ls-files', '--others', '--exclude-standard')}`.split('\n').filter(Boolean)
}

/** Names that the project gives to files of its own. */
const names: Record<string, string> = {
  electron: 'platform/electron/index.ts',
  '#letta-client': 'platform/letta-client/index.ts',
}

/** What begins like a place that somebody names; of a file, this and the test beside it. */
export const placeOf = (named: string) =>
  named
    .replaceAll('\\', '/')
    .replace(/^\.\/|\/$/g, '')
    .replace(/(?<!\.test)\.tsx?$/, '.')

export function testsAt(places: string[], root: string): string[] {
  const tests = globSync('{ground,bridge,main,renderer,platform,e2e,scripts}/**/*.test.{ts,tsx}', { cwd: root })
  return tests.map(path => path.replaceAll('\\', '/')).filter(path => places.some(place => path.startsWith(place)))
}

const isWalk = (path: string) => path.startsWith('e2e/')

/**
 * What a file names in quotes, it reaches: by importing it, or by starting it as a program (`join(import.meta.dirname,
 * 'main.ts')`). Every walk starts the whole application: where the walks themselves haven't changed, one
 * stands for all.
 */
export function testsReachedBy(changed: string[], root: string): string[] {
  const sources = globSync('{ground,bridge,main,renderer,platform,e2e,scripts}/**/*.{ts,tsx,js,mjs,cjs}', { cwd: root })
  const paths = sources.map(path => path.replaceAll('\\', '/'))
  const usersOf = new Map(paths.map(path => [path, new Set<string>()]))
  for (const path of paths) {
    // The types are checked anyway.
    const text = readFileSync(join(root, path), 'utf8').replaceAll(/^(im|ex)port type [^']*'.*/gm, '')
    for (const [, name] of text.matchAll(/'([^'\n]+)'/g)) {
      usersOf.get(names[name!] ?? join(path, '..', name!).replaceAll('\\', '/'))?.add(path)
    }
  }
  const reached = new Set(changed)
  // One walk tells whether it still starts and answers.
  if (changed.some(path => usersOf.has(path) && !isWalk(path))) reached.add('e2e/chatting.test.ts')
  for (const path of reached) {
    for (const user of usersOf.get(path) ?? []) if (isWalk(path) || !isWalk(user)) reached.add(user)
  }
  return [...reached].filter(path => /\.test\.tsx?$/.test(path) && existsSync(join(root, path))).sort()
}
