// Which shell runs a companion's commands on this system, what it inherits, and what the model must know of it.
import { existsSync } from 'node:fs'
import { join, win32 } from 'node:path'

export interface CommandShell {
  /** As `spawn` takes it; true is the system's own, on Windows cmd.exe. */
  program: string | true
  /** How the tool's description begins. */
  description: string
}

/** Leads to the `xdg-open` that keeps open what it opens. Elsewhere the system opens things by itself. */
export const keptOpen = (env: NodeJS.ProcessEnv, platform = process.platform): NodeJS.ProcessEnv =>
  platform === 'linux' ? { PATH: `${join(import.meta.dirname, '../on-path')}:${env.PATH}` } : {}

/** Whoever has their downloads sorted every month has an "invoice.pdf" each time, and only the last one would be left. */
const LIKE_UNIX =
  "What it starts in the background with & goes on until the application is closed. To sort or rename the person's files use mv -n, which replaces none, and look what stayed behind. $MEMORY_DIR is your memory folder."

export function commandShell(platform: NodeJS.Platform, env: NodeJS.ProcessEnv, exists = existsSync): CommandShell {
  if (platform !== 'win32') {
    const opening = platform === 'linux' ? ' Open what the person is to see with xdg-open, so that it stays open.' : ''
    const description = `Runs a shell command in the working folder and gives its output. ${LIKE_UNIX}${opening}`
    // Models write for the shell that the tool is named after, and Debian's own knows neither `source` nor `[[`.
    return { program: exists('/bin/bash') ? '/bin/bash' : '/bin/sh', description }
  }
  const bash = gitsBash(env, exists)
  if (bash) {
    const description = `Runs a command with Git Bash on Windows in the working folder and gives its output. Write paths with forward slashes, as in C:/Users. ${LIKE_UNIX}`
    return { program: bash, description }
  }
  return {
    program: true,
    description:
      'Runs a command with cmd.exe on Windows in the working folder and gives its output. There is no bash: write one line in the syntax of cmd.exe (dir, type, &&). %MEMORY_DIR% is your memory folder.',
  }
}

/**
 * `bin\bash.exe` of Git for Windows, which puts Git's Unix programs on the search path by itself. A `bash.exe` found
 * by its name alone would mostly be Windows' launcher of a Linux system.
 */
function gitsBash(env: NodeJS.ProcessEnv, exists: (path: string) => boolean): string | undefined {
  const variable = (name: string) => Object.entries(env).find(([key]) => key.toUpperCase() === name)?.[1] ?? ''
  const withGit = variable('PATH')
    .split(';')
    .map(folder => folder.replaceAll('"', ''))
    .filter(folder => win32.isAbsolute(folder) && exists(win32.join(folder, 'git.exe')))
  const installations = [
    // git.exe lies one or two levels below the root.
    ...withGit.flatMap(folder => [win32.join(folder, '..'), win32.join(folder, '../..')]),
    win32.join(variable('PROGRAMFILES'), 'Git'),
    win32.join(variable('LOCALAPPDATA'), 'Programs/Git'),
  ]
  return installations
    .filter(root => win32.isAbsolute(root) && exists(win32.join(root, 'usr/bin/bash.exe')))
    .map(root => win32.join(root, 'bin/bash.exe'))
    .find(path => exists(path))
}

/**
 * What a command finds in its environment. The runtime may have a home of its own, but a command works for the person:
 * its "~" is theirs, and so are the sign-ins and settings that programs look for there. The runtime's keys are none of
 * its business.
 */
export function commandEnvironment(env: NodeJS.ProcessEnv, platform = process.platform): NodeJS.ProcessEnv {
  const { LETTA_API_KEY: _key, ELECTRON_RUN_AS_NODE: _mode, NODE_CHANNEL_FD: _channel, ...own } = env
  // What is started from the Dock has no locale, and `pbcopy` and `tar` then garble or refuse every letter beyond ASCII.
  const lacksLocale = platform === 'darwin' && !(env.LC_ALL || env.LC_CTYPE || env.LANG)
  const inherited = withPoint(lacksLocale ? { ...own, LC_CTYPE: 'en_US.UTF-8' } : own)
  const home = env.TALLOWMERE_USER_HOME
  if (!home) return inherited
  const { USERPROFILE: _profile, GIT_CONFIG_GLOBAL: gitSettings, ...rest } = inherited
  return {
    ...rest,
    HOME: home,
    ...(platform === 'win32' && { USERPROFILE: home }),
    // Git finds this file by itself; named, it would be the only one that counts.
    ...(gitSettings && gitSettings !== join(home, '.gitconfig') && { GIT_CONFIG_GLOBAL: gitSettings }),
  }
}

/** Where 1,5 is written for 1.5, awk takes "800.50" for 800, and sort 10.5 for 105. Models write commands for the point. */
function withPoint(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const { LC_ALL: language } = env
  if (!language) return { ...env, LC_NUMERIC: 'C' }
  // It outweighs every other, so it goes on as the one that gives way.
  const others = Object.entries(env).filter(([name]) => !name.startsWith('LC_'))
  return { ...Object.fromEntries(others), LANG: language, LC_NUMERIC: 'C' }
}
