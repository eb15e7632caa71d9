// What programs started by the application must not inherit, and what points them back to the person's own tools.
import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { GIT_REDIRECTS } from '../../ground/programs/git-redirects.ts'
import { pathEntries, pathVariable } from './search-path.ts'

/** Load code into a program or change how it starts. */
export const LAUNCH_HOOKS = [
  'NODE_OPTIONS',
  'NODE_REPL_EXTERNAL_MODULE',
  'NODE_V8_COVERAGE',
  'LD_PRELOAD',
  'LD_AUDIT',
  'LD_LIBRARY_PATH',
  'DYLD_INSERT_LIBRARIES',
  'DYLD_LIBRARY_PATH',
  'DYLD_FRAMEWORK_PATH',
  'ELECTRON_RUN_AS_NODE',
  'ELECTRON_EXTRA_LAUNCH_ARGS',
]

/** Lead the runtime to another state than that of its home. */
export const STATE_REDIRECTS = ['LETTA_CONFIG_DIR', 'LETTA_SECRETS_SERVICE_NAME']

/** The application's own, which no program that runs others' code needs. */
const OWN_SECRETS = ['LETTA_API_KEY', 'LETTA_SERVER_TOKEN', 'LETTA_APP_SERVER_TOKEN', 'TALLOWMERE_GIF_API_KEY']

/** A copy of the environment without the named variables, whatever the case of their letters. */
export function withoutVariables(env: NodeJS.ProcessEnv, names: readonly string[]): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(env).filter(([name]) => !names.includes(name.toUpperCase())))
}

export const withoutOwnSecrets = (env: NodeJS.ProcessEnv) => withoutVariables(env, OWN_SECRETS)

export const withoutGitRedirects = (env: NodeJS.ProcessEnv = process.env) => withoutVariables(env, GIT_REDIRECTS)

/** For a child with a home of its own: where the person's tools keep their sign-ins and settings. */
export function realHomeHints(realHome: string, env: NodeJS.ProcessEnv): Record<string, string> {
  const hints: Record<string, string> = { TALLOWMERE_USER_HOME: realHome }
  const places = { CODEX_HOME: '.codex', GROK_HOME: '.grok', GIT_CONFIG_GLOBAL: '.gitconfig' }
  for (const [variable, name] of Object.entries(places)) {
    const path = join(realHome, name)
    if (env[variable] === undefined && existsSync(path)) hints[variable] = path
  }
  const grok = join(realHome, '.grok', 'bin')
  if (existsSync(grok) && !pathEntries(env).includes(grok)) {
    const variable = pathVariable(env)
    hints[variable] = env[variable] ? `${env[variable]}${delimiter}${grok}` : grok
  }
  return hints
}

export type PersonsFolder = 'desktop' | 'documents' | 'downloads' | 'pictures'

/**
 * Those that lie elsewhere than in English directly below the home, as with OneDrive or on a German Linux. A companion would
 * put a file "on the desktop" into a new folder that the person never looks into.
 */
export function personsFolders(home: string, folderOf?: (kind: PersonsFolder) => string): string {
  const usual = { Desktop: 'desktop', Documents: 'documents', Downloads: 'downloads', Pictures: 'pictures' } as const
  const elsewhere = Object.entries(usual).flatMap(([name, kind]) => {
    try {
      const path = folderOf?.(kind) ?? join(home, name)
      // On a Linux that names none, the home itself is given.
      const isUsual = path === join(home, name) || (path === home && existsSync(join(home, name)))
      return isUsual ? [] : [`${name} is ${path}`]
    } catch {
      // On a network drive that isn't there.
      return []
    }
  })
  return elsewhere.join(', ')
}
