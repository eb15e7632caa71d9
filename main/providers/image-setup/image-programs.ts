// Finds the two programs that make pictures. Nothing is remembered: either may be installed or removed at any time.
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { withoutOwnSecrets, withoutVariables } from '../../runtime/child-environment.ts'
import { CODEX_VERSION, codexTriple, managedCodexBinary } from './codex-release.ts'

export const SYSTEM_PACKAGE_FOLDERS = ['/usr/local/lib/node_modules', '/opt/homebrew/lib/node_modules']

export interface ImageComputer {
  /** The person's own, not the runtime's. */
  home: string
  env: NodeJS.ProcessEnv
  platform: string
  arch: string
  /** Where npm installs for everybody. */
  packageFolders: string[]
  /** Where Tallowmere installs Codex. */
  managedCodexRoot: string
}

export interface CodexProgram {
  command: string
  /** Goes before Codex's own arguments. */
  prefix: string[]
  env: NodeJS.ProcessEnv
  source: 'user' | 'managed'
  version: string | null
}

/** Both programs run commands on a companion's words. */
const programEnvironment = ({ env }: ImageComputer) => withoutOwnSecrets(env)
const executable = ({ platform }: ImageComputer, name: string) => (platform === 'win32' ? `${name}.exe` : name)

/** The person's own Codex comes first. */
export function resolveCodex(computer: ImageComputer): CodexProgram | null {
  const packageRoot = codexPackageRoot(computer)
  return packageRoot ? userInstall(computer, packageRoot) : managedInstall(computer)
}

function codexPackageRoot({ home, env, packageFolders }: ImageComputer): string | undefined {
  const personal = join(env.APPDATA || join(home, 'AppData', 'Roaming'), 'npm', 'node_modules')
  return [personal, ...packageFolders]
    .map(folder => join(folder, '@openai', 'codex'))
    .find(root => existsSync(join(root, 'bin', 'codex.js')))
}

function userInstall(computer: ImageComputer, packageRoot: string): CodexProgram {
  const native = entriesOf(join(packageRoot, 'node_modules', '@openai'), 'codex-')
    .flatMap(build => entriesOf(join(build, 'vendor')))
    .map(vendor => join(vendor, 'bin', executable(computer, 'codex')))
    .find(existsSync)
  const env = programEnvironment(computer)
  const own = { source: 'user', version: null } as const
  if (native) {
    // The package's own launcher, which is left out here, sets these two.
    const launched = { ...env, CODEX_MANAGED_PACKAGE_ROOT: packageRoot, CODEX_MANAGED_BY_NPM: '1' }
    return { ...own, command: native, prefix: [], env: launched }
  }
  const prefix = [join(packageRoot, 'bin', 'codex.js')]
  return { ...own, command: process.execPath, prefix, env: { ...env, ELECTRON_RUN_AS_NODE: '1' } }
}

function entriesOf(folder: string, beginning = ''): string[] {
  try {
    return readdirSync(folder).flatMap(name => (name.startsWith(beginning) ? join(folder, name) : []))
  } catch {
    return []
  }
}

function managedInstall(computer: ImageComputer): CodexProgram | null {
  const command = managedCodexBinary(computer.managedCodexRoot, codexTriple(computer.platform, computer.arch))
  if (!command) return null
  return { command, prefix: [], env: programEnvironment(computer), source: 'managed', version: CODEX_VERSION }
}

export function grokProgram(computer: ImageComputer) {
  // Without these keys it uses the account that the person signed in to.
  const env = withoutVariables(programEnvironment(computer), ['XAI_API_KEY', 'GROK_CODE_XAI_API_KEY'])
  return {
    command: join(computer.home, '.grok', 'bin', executable(computer, 'grok')),
    env: { ...env, GROK_IMAGE_GEN_HARNESS: '1' },
  }
}

export function grokStatus(computer: ImageComputer) {
  const installed = existsSync(grokProgram(computer).command)
  return { installed, signedIn: installed && existsSync(join(computer.home, '.grok', 'auth.json')) }
}
