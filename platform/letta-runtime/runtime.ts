// Everything that the chats of one running server share, put together in one place.
import { join } from 'node:path'
import { Audience, scopeKey } from './audience.ts'
import { AccountModels } from './models/account-models.ts'
import { Connections } from './models/connections/connections.ts'
import { Models } from './models/models.ts'
import type { PlanState } from './models/plan/practice-plan.ts'
import { Mods, modsDisabled, modsFolder } from './mods/mods.ts'
import type { ConnectionIdentity } from './open-store.ts'
import type { Scope } from './protocol/frames.ts'
import type { Log } from './server/log.ts'
import type { AccountAccess } from './store/account-service.ts'
import type { Store } from './store/store.ts'
import { StateFile } from './system/state-file.ts'
import { personsHome } from './tools/places.ts'
import { Skills } from './tools/skill.ts'
import { TOOLSETS } from './tools/toolset.ts'
import { BorrowedTools } from './turns/borrowed-tools.ts'
import { ChannelTool } from './turns/calls/channel-tool.ts'
import { Permissions } from './turns/calls/permissions.ts'
import { OpenTurns } from './turns/open-turns.ts'
import { Reflections } from './turns/reflections.ts'

/**
 * The constructor builds the shared parts from `options` and hands some of them to one another, so
 * the order of its assignments matters. What the person chose or was told goes through a
 * `StateFile` in the state folder, and the methods below read it anew at each call instead of
 * keeping a copy in a field.
 */
export class Runtime {
  readonly store: Store
  readonly stateFolder: string
  readonly log: Log
  readonly defaultCwd = personsHome()
  readonly connection: ConnectionIdentity

  readonly audience = new Audience()
  readonly connections: Connections
  readonly models: Models
  readonly practicePlan: StateFile<PlanState | null>
  readonly mods: Mods
  readonly skills: Skills
  readonly permissions: Permissions
  readonly channelTool: ChannelTool
  readonly borrowedTools: BorrowedTools
  readonly openTurns: OpenTurns
  private readonly told: StateFile<string[]>
  private readonly toolsets: StateFile<Record<string, string>>
  private readonly folders: StateFile<Record<string, string>>
  readonly reflections: Reflections

  /** `place` tells the stores of one home apart. */
  constructor(
    store: Store,
    options: {
      stateFolder: string
      place: string
      connection: ConnectionIdentity
      account: AccountAccess | null
      env: NodeJS.ProcessEnv
      log: Log
    },
  ) {
    const { stateFolder, place, env } = options
    this.connection = options.connection
    this.store = store
    this.stateFolder = stateFolder
    this.log = options.log
    // Each name is a file of its own directly in the state folder, so two settings must never
    // share one.
    const file = <T>(name: string, otherwise: T) => new StateFile(join(stateFolder, name), otherwise)
    this.connections = new Connections(stateFolder)
    // `AccountModels` and `Models` get this same object, so both work on one set of facts rather
    // than on two views of one file.
    const facts = file('model-facts.json', {})
    this.models = new Models({
      connections: this.connections,
      account: options.account && new AccountModels(options.account, facts),
      facts,
      stage: { dropSockets: () => this.audience.dropAll() },
      // `this.mods` is only assigned further down, so this has to stay a function that looks it up
      // when called. If `Models` called it while being constructed, it would fail on undefined.
      ofMods: () => this.mods.providers,
    })
    this.practicePlan = file('practice-plan.json', null)
    // Without an account no file of allowed mods is passed, and the last function asks the store
    // for the companion's tags. With an account that function gives false without asking the store
    // at all.
    this.mods = new Mods(
      modsFolder(stateFolder, env),
      modsDisabled(env),
      agentId => store.memory(agentId).folder,
      options.account ? file('allowed-mods.json', {}) : undefined,
      // A restored copy, until it has taken over. On an account its mods wait for the person's answer anyway.
      async agentId => !options.account && (await store.retrieveAgent(agentId)).tags.includes('recovery-inactive'),
    )
    this.skills = new Skills(stateFolder)
    this.permissions = new Permissions(file('permissions.json', {}))
    this.channelTool = new ChannelTool(file('channel-bots.json', []))
    this.borrowedTools = new BorrowedTools(file('tool-lender.json', false))
    this.openTurns = new OpenTurns(join(stateFolder, 'open-turns'), place)
    this.told = file('told.json', [])
    this.toolsets = file('toolsets.json', {})
    this.folders = file('working-folders.json', {})
    this.reflections = new Reflections(file('reflection.json', {}), file('unread.json', {}))
  }

  /** Whether the person hasn't been told of this yet. */
  tellsOnce(what: string): boolean {
    // Answering true also records `what`, so the caller has to tell it then: the next call with
    // the same string gives false.
    if (this.told.read().includes(what)) return false
    this.told.change(told => void told.push(what))
    return true
  }

  /** A schedule or a bot works there too, also when the runtime was restarted since. */
  setFolder(scope: Scope, folder: string): void {
    // The comparison includes the default, so naming the default folder for a chat that has no
    // entry writes nothing, and that chat goes on following `defaultCwd`.
    if (folder === this.folderOf(scope)) return
    this.folders.change(chosen => {
      chosen[scopeKey(scope)] = folder
    })
  }

  /**
   * An arrow function keeps its `this` when it is passed on as a bare function.
   */
  folderOf = (scope: Scope) => this.folders.read()[scopeKey(scope)] ?? this.defaultCwd

  /**
   * A choice made for the conversation `default` also reaches the companion's other chats that
   * have none, through the fallback in `toolsetOf`. The id is stored without a check.
   */
  setToolset(scope: Scope, id: string): void {
    this.toolsets.change(chosen => {
      chosen[scopeKey(scope)] = id
    })
  }

  /** A chat without a choice of its own has that of the main chat, for which a companion's settings are made. */
  toolsetOf(scope: Scope): string {
    // For the chat `garden` this looks under `garden`, then under `default` of the same agent, and
    // then takes the first of `TOOLSETS`.
    const chosen = this.toolsets.read()
    const main = { ...scope, conversation_id: 'default' }
    return chosen[scopeKey(scope)] ?? chosen[scopeKey(main)] ?? TOOLSETS[0]!.id
  }
}
