// Command lines that only ask npx for one package, and the npm that lies beside npx.
import { existsSync, readFileSync } from 'node:fs'
import { join, win32 } from 'node:path'
import { isRecord } from '../../../ground/is-record.ts'
import { pathEntries } from '../../runtime/search-path.ts'

const NPX_NAMES = ['npx', 'npx.cmd', 'npx.exe']
/** With one of these, npx would fetch something else or from elsewhere than a plain install does. */
const OWN_WAY = /^(--package|-p|--registry|--cache|--userconfig|--prefix)(=|$)/
const PACKAGE_NAME = /^(@[\w.-]+\/)?[\w.-]+$/

export interface NpxLine {
  /** As it was typed, with its version. */
  spec: string
  name: string
  rest: string[]
}

export function parseNpx(command: string, args: string[]): NpxLine | undefined {
  // Windows' rules know both separators.
  if (!NPX_NAMES.includes(win32.basename(command).toLowerCase())) return
  const at = args.findIndex(arg => !arg.startsWith('-'))
  const spec = args[at]
  if (spec === undefined || args.slice(0, at).some(option => OWN_WAY.test(option))) return
  const name = /^@?[^@]*/.exec(spec)![0]
  const leadsElsewhere = name.split('/').some(part => /^@?\.+$/.test(part))
  return PACKAGE_NAME.test(name) && !leadsElsewhere ? { spec, name, rest: args.slice(at + 1) } : undefined
}

export const foldersWithNpx = (environment: NodeJS.ProcessEnv) =>
  pathEntries(environment).filter(folder => ['npx.cmd', 'npx'].some(name => existsSync(join(folder, name))))

export function npmCli(environment: NodeJS.ProcessEnv): string | undefined {
  const script = join('node_modules', 'npm', 'bin', 'npm-cli.js')
  return foldersWithNpx(environment)
    .flatMap(folder => [join(folder, script), join(folder, '..', 'lib', script)])
    .find(candidate => existsSync(candidate))
}

/** The command file that a package's manifest names. */
export function binOf(packageDir: string, name: string): string | undefined {
  try {
    const { bin } = JSON.parse(readFileSync(join(packageDir, 'package.json'), 'utf8'))
    const commands = new Map(isRecord(bin) ? Object.entries(bin) : [[name, bin]])
    const file = commands.get(name.split('/').at(-1)!) ?? commands.values().next().value
    return typeof file === 'string' ? join(packageDir, file) : undefined
  } catch {
    return undefined
  }
}
