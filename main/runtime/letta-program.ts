import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import {
  LAUNCH_HOOKS,
  type PersonsFolder,
  personsFolders,
  realHomeHints,
  STATE_REDIRECTS,
  withoutGitRedirects,
  withoutVariables,
} from './child-environment.ts'
import { gitHooksHint } from './git-hooks.ts'
import { modsDisabledBy } from './mods-folders.ts'
import {
  checkRuntimeFolder,
  INSTALL_CHANGED,
  type InstalledAt,
  type RuntimePins,
  runtimeFolder,
} from './runtime-folder.ts'

export interface RuntimeHome {
  /** The home given to children; null when they keep the person's own. */
  home: string | null
  sandbox: boolean
}

export interface LettaProgramOptions extends InstalledAt {
  userData: string
  pins: RuntimePins
  /** The person's home folder. */
  realHome?: string
  /** Where the person's folder of this kind is. */
  folderOf?: (kind: PersonsFolder) => string
  /** The application's own environment. */
  env?: NodeJS.ProcessEnv
  platform?: NodeJS.Platform
}

/**
 * The Letta command-line program as the application starts it, for the runtime and for every other use:
 * `spawn(program.executable, [program.resolveLettaCli(), …], { env: program.runtimeChildEnv() })`.
 */
export class LettaProgram {
  /** Runs scripts, since the environment of a child switches it into that mode. */
  readonly executable = process.execPath
  readonly #options: LettaProgramOptions
  readonly #env: NodeJS.ProcessEnv
  readonly #realHome: string
  readonly #externalModsDisable: string | null
  #useRealHome = false
  #modsOff = false
  #debugLog: string | null = null
  #warnedOfHooks = false

  constructor(options: LettaProgramOptions) {
    this.#options = options
    this.#env = options.env ?? process.env
    this.#realHome = options.realHome ?? homedir()
    this.#externalModsDisable = modsDisabledBy(this.#env)
  }

  /** The program's script. Its files are checked each time, so that a change is noticed at the next start. */
  resolveLettaCli(): string {
    try {
      const folder = runtimeFolder(this.#options)
      checkRuntimeFolder(folder, this.#options.pins)
      return join(folder, 'letta.js')
    } catch (error) {
      throw this.#options.packaged ? new Error(INSTALL_CHANGED, { cause: error }) : error
    }
  }

  setUseRealLettaHome(on: boolean): void {
    this.#useRealHome = on
  }

  /** The application's own home for the runtime or the person's; a variable can settle it either way. */
  resolveRuntimeHome(): RuntimeHome {
    const forced = this.#env.TALLOWMERE_USE_REAL_LETTA_HOME
    if (forced === '1' || (this.#useRealHome && forced !== '')) return { home: null, sandbox: false }
    return { home: join(this.#options.userData, 'sandbox-home'), sandbox: true }
  }

  /** The folder that the runtime finds as its home; its state is in `.letta` there. */
  effectiveRuntimeHome(): string {
    return this.resolveRuntimeHome().home ?? this.#realHome
  }

  /** For the short-lived files of a running runtime. */
  runtimeStateDir(): string {
    return join(this.#options.userData, 'runtime')
  }

  setModsOff(on: boolean): void {
    this.#modsOff = on
  }

  modsOffSetting(): boolean {
    return this.#modsOff
  }

  /** The variable with which the application itself was started without mods, or null. */
  externalModsDisable(): string | null {
    return this.#externalModsDisable
  }

  setRuntimeDebugLog(path: string | null): void {
    this.#debugLog = path
  }

  /** The whole environment of a child that runs the program. */
  runtimeChildEnv(extra: Record<string, string> = {}): NodeJS.ProcessEnv {
    const inherited = withoutVariables(withoutGitRedirects(this.#env), [...LAUNCH_HOOKS, ...STATE_REDIRECTS])
    const env: NodeJS.ProcessEnv = { ...inherited, ...extra, ELECTRON_RUN_AS_NODE: '1' }
    if (this.#modsOff && !modsDisabledBy(env)) env.LETTA_DISABLE_MODS = '1'
    if (this.#debugLog) {
      Object.assign(env, { LETTA_DEBUG: '1', LETTA_DEBUG_TIMINGS: '1', LETTA_DEBUG_FILE: this.#debugLog })
    }
    const folders = personsFolders(this.#realHome, this.#options.folderOf)
    if (folders) env.TALLOWMERE_USER_FOLDERS = folders
    const { home } = this.resolveRuntimeHome()
    if (home) this.#moveInto(home, env)
    return env
  }

  #moveInto(home: string, env: NodeJS.ProcessEnv): void {
    mkdirSync(home, { recursive: true })
    Object.assign(env, realHomeHints(this.#realHome, env), { HOME: home, USERPROFILE: home })
    const noHooksDir = join(home, 'git-no-hooks')
    const hint = gitHooksHint(env, noHooksDir, this.#options.platform)
    if (Object.keys(hint).length === 0) return
    mkdirSync(noHooksDir, { recursive: true })
    Object.assign(env, hint)
    if (this.#warnedOfHooks) return
    this.#warnedOfHooks = true
    console.warn(
      "[git] no bash found for git hooks; the runtime's memory hooks are turned off (install Git for Windows to have them)",
    )
  }
}
