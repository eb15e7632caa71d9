// A package that npx would fetch at every start is installed once, and from then on starts without the network.
import type { ChildProcess } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync } from 'node:fs'
import { mkdir, rm } from 'node:fs/promises'
import { isAbsolute, join } from 'node:path'
import { cutText } from '../../../ground/cut-text.ts'
import { writeFileAtomically } from '../../../ground/files/atomic-file.ts'
import { fieldsOf } from '../../../ground/is-record.ts'
import { messageOf } from '../../../ground/message-of.ts'
import { parseJson } from '../../../ground/parse-json.ts'
import { spawnTied } from '../../../ground/programs/lifeline.ts'
import { endProcessTree } from '../../../ground/programs/process-tree.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import { withoutOwnSecrets } from '../../runtime/child-environment.ts'
import type { Clock } from '../../system/clock.ts'
import { settledWithin } from '../../system/settled-within.ts'
import { sha256 } from '../../system/sha256.ts'
import { withoutSecrets } from '../../system/without-secrets.ts'
import { CLOSING } from './connector-failure.ts'
import { binOf, foldersWithNpx, type NpxLine, npmCli, parseNpx } from './npx-line.ts'

const INSTALL_LIMIT_MS = 5 * 60_000
const STOP_WAIT_MS = 3000
const KEPT_OUTPUT = 4000
const LONGEST_REASON = 300

/** Written when npm has finished; holds the package and version that the folder is for. */
const MARK = '.tallowmere-installed'
const INTERPRETER_MODE = { ELECTRON_RUN_AS_NODE: '1' }

interface Install {
  folder: string
  /** Ends it, with the failure to give. */
  stop: AbortController
  /** The package's command file. */
  result: Promise<string>
}

export class PackageInstalls {
  readonly #packagesRoot: string
  readonly #environment: NodeJS.ProcessEnv
  readonly #clock: Clock
  /** By spec. */
  readonly #installing = new Map<string, Install>()

  constructor(packagesRoot: string, environment: NodeJS.ProcessEnv, clock: Clock) {
    this.#packagesRoot = packagesRoot
    this.#environment = environment
    this.#clock = clock
  }

  /** What to start in place of an npx line; nothing for a line that runs as it is. */
  async directNpx(command: string, args: string[]) {
    const line = parseNpx(command, args)
    const file = line && (await this.#ensureInstalled(line, command))
    if (!file) return undefined
    const node = hasCompiled(this.#folderFor(line.spec)) ? 'node' : process.execPath
    return { command: node, args: [file, ...line.rest], env: INTERPRETER_MODE }
  }

  /** Never fails. What was stopped is installed anew at its next start. */
  async cancelNpxInstalls(): Promise<void> {
    await Promise.all([...this.#installing.values()].map(install => this.#cancel(install)))
  }

  async #cancel({ stop, result, folder }: Install): Promise<void> {
    stop.abort(new Error(CLOSING))
    if (await settledWithin(this.#clock, result, STOP_WAIT_MS)) {
      await removeFolder(folder).catch(error =>
        console.warn(`[connectors] couldn't remove a stopped package install: ${messageOf(error)}`),
      )
    } else {
      console.warn("[connectors] a package install didn't stop within 3 seconds; carrying on without waiting for it")
    }
  }

  #ensureInstalled(line: NpxLine, npx: string): Promise<string> | string | undefined {
    const running = this.#installing.get(line.spec)
    if (running) return running.result
    const folder = this.#folderFor(line.spec)
    const installed = markOf(folder) === line.spec && commandFile(folder, line.name)
    if (installed) return installed

    const npm = npmCli(this.#environment)
    if (!npm) {
      // Some systems keep npm elsewhere; their npx knows where.
      if (foldersWithNpx(this.#environment).length > 0 || (isAbsolute(npx) && existsSync(npx))) return undefined
      throw new Error("This connector needs Node.js and npm installed (npx wasn't found).")
    }
    const stop = new AbortController()
    const cancelLimit = this.#clock.after(INSTALL_LIMIT_MS, () =>
      stop.abort(new Error(`Installing ${line.name} took too long.`)),
    )
    const result = this.#install(npm, line, folder, stop.signal).finally(() => {
      cancelLimit()
      this.#installing.delete(line.spec)
    })
    this.#installing.set(line.spec, { folder, stop, result })
    return result
  }

  /** Two specs may read the same as a folder's name; the later one gets a digest beside it. */
  #folderFor(spec: string): string {
    const plain = join(this.#packagesRoot, spec.replace(/[^\w.-]+/g, '_'))
    const owner = markOf(plain)
    if (owner === spec) return plain
    const own = `${plain}-${sha256(spec).slice(0, 8)}`
    const isInUse = [...this.#installing.values()].some(({ folder }) => folder.toLowerCase() === plain.toLowerCase())
    return owner !== undefined || isInUse || markOf(own) === spec ? own : plain
  }

  async #install(npm: string, { spec, name }: NpxLine, folder: string, signal: AbortSignal): Promise<string> {
    // npm would take a half-unpacked package for a whole one.
    await removeFolder(folder)
    await mkdir(folder, { recursive: true })
    signal.throwIfAborted()
    const options = ['--prefix', folder, '--no-fund', '--no-audit', '--omit=dev', '--loglevel=error']
    const { child, untie } = spawnTied(process.execPath, [npm, 'install', ...options, spec], {
      // A package's install scripts are a stranger's code.
      env: { ...withoutOwnSecrets(this.#environment), ...INTERPRETER_MODE },
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    const { code, output } = await outcomeOf(child, signal).finally(untie)
    if (code !== 0) {
      throw new Error(`Couldn't install ${name}: ${cutText(reasonIn(withoutSecrets(output)), LONGEST_REASON)}`)
    }
    const file = commandFile(folder, name)
    if (!file) throw new Error(`${name} installed, but it has no command to run.`)
    writeFileAtomically(join(folder, MARK), spec)
    return file
  }
}

/** npm's own line on a package or version that there isn't; otherwise its last two. */
function reasonIn(output: string): string {
  const lines = output.trim().split(/\r?\n/)
  const missing = lines.find(line => /is not in this registry|could not be found|No matching version found/.test(line))
  return missing?.replace(/^npm (?:error|ERR!) \w+\s+/, '') ?? lines.slice(-2).join(' ')
}

/** However it ends, nothing that it started runs on. */
async function outcomeOf(child: ChildProcess, signal: AbortSignal): Promise<{ code: number | null; output: string }> {
  let output = ''
  for (const stream of [child.stdout!, child.stderr!]) {
    stream.setEncoding('utf8').on('data', text => {
      output = (output + text).slice(-KEPT_OUTPUT)
    })
  }
  const allRead = new Promise(resolve => child.once('close', resolve))
  try {
    await once(child, 'exit', { signal })
  } catch (error) {
    if (!signal.aborted) throw error
  } finally {
    await endProcessTree(child, { politeMs: 1000 })
  }
  signal.throwIfAborted()
  await unlessAborted(allRead, signal)
  return { code: child.exitCode, output }
}

function textIn(...path: string[]): string | undefined {
  try {
    return readFileSync(join(...path), 'utf8')
  } catch {
    return undefined
  }
}

const markOf = (folder: string) => textIn(folder, MARK)

/** Modules that were compiled during the install, as databases are, load only in the person's own Node, which did it. */
function hasCompiled(folder: string): boolean {
  const installed = parseJson(textIn(folder, 'node_modules', '.package-lock.json') ?? '')
  return Object.entries(fieldsOf(fieldsOf(installed).packages)).some(
    ([path, one]) => fieldsOf(one).hasInstallScript && existsSync(join(folder, path, 'build', 'Release')),
  )
}

function commandFile(folder: string, name: string): string | undefined {
  const file = binOf(join(folder, 'node_modules', name), name)
  return file && existsSync(file) ? file : undefined
}

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 })
