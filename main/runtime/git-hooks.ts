// Git runs its hooks with bash. On Windows that is only there with Git for Windows; without it every commit of the
// runtime's memory would fail, so hooks are then turned off.
import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { pathEntries } from './search-path.ts'

/** The variables that turn git's hooks off, or none where bash is at hand. */
export function gitHooksHint(
  env: NodeJS.ProcessEnv,
  noHooksDir: string,
  platform: NodeJS.Platform = process.platform,
): Record<string, string> {
  if (platform !== 'win32' || hasUsableBash(env)) return {}
  const counted = env.GIT_CONFIG_COUNT ?? ''
  const n = /^\d+$/.test(counted) ? Number(counted) : 0
  return {
    [`GIT_CONFIG_KEY_${n}`]: 'core.hooksPath',
    [`GIT_CONFIG_VALUE_${n}`]: noHooksDir,
    GIT_CONFIG_COUNT: `${n + 1}`,
  }
}

function hasUsableBash(env: NodeJS.ProcessEnv): boolean {
  return pathEntries(env).some(entry => {
    const root = dirname(entry)
    const besideGit = [root, dirname(root)].some(folder => existsSync(join(folder, 'usr', 'bin', 'bash.exe')))
    if (existsSync(join(entry, 'git.exe')) && besideGit) return true
    // Windows' own launchers of that name start a Linux system, if anything.
    return !/windowsapps|system32$/i.test(entry) && existsSync(join(entry, 'bash.exe'))
  })
}
