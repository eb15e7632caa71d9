// Everything that can be done with connectors, put together from the room's parts.
import type { connectToolServer } from '#letta-client'
import type { MissingTools } from '../../bridge/records/chat.ts'
import type { Connector, ConnectorInput, ConnectorTool, ConnectorVoice } from '../../bridge/requests/connectors.ts'
import { messageOf } from '../../ground/message-of.ts'
import type { CloudAccess } from '../providers/cloud-api.ts'
import type { StoredConnector } from '../settings/connector-settings.ts'
import type { Settings } from '../settings/settings-store.ts'
import type { Clock } from '../system/clock.ts'
import { settledWithin } from '../system/settled-within.ts'
import { AccountToolServers } from './account/account-tool-servers.ts'
import { ConnectionPool } from './connections/connection-pool.ts'
import { PackageInstalls } from './connections/package-installs.ts'
import { ConnectorSignIns, type SignInWays } from './sign-in/connector-sign-ins.ts'
import { TokenRenewals } from './sign-in/token-renewals.ts'
import { type Computer, importConnectors, listImports } from './stored/claude-servers.ts'
import { buildStored } from './stored/connector-form.ts'
import { ConnectorList, toConnector } from './stored/connector-list.ts'
import { parseServerJson } from './stored/server-json.ts'
import { connectorToolsFor } from './tools/connector-tools.ts'
import { DEFAULTS_VERSION, describeTools, listedTool } from './tools/tool-choice.ts'
import { VoiceFolder } from './voice/voice-folder.ts'
import { listVoices } from './voice/voice-message.ts'

/**
 * The longest that a quit waits for token renewals under way. It runs beside the closing of the
 * pool and isn't added to it.
 */
const RENEWAL_WAIT_MS = 3000

export interface ConnectorSurroundings extends SignInWays {
  settings: Settings
  cloudAccess: CloudAccess
  clock: Clock
  computer: Computer
  packagesRoot: string
  /**
   * A function, so the folder is looked up when it is needed and not when the connectors are
   * opened.
   */
  musicFolder(): string
  appVersion: string
  connect: typeof connectToolServer
}

export type Connectors = ReturnType<typeof openConnectors>

/**
 * Builds the parts once and shares them among the returned methods: the list holds what is stored,
 * the pool the connections. The list comes first because renewals and sign-ins work on it. The
 * returned methods use these variables and no "this", so they can be handed on by themselves.
 */
export function openConnectors(around: ConnectorSurroundings) {
  const { settings, clock, computer } = around
  const list = new ConnectorList(settings)
  const voiceFolder = new VoiceFolder(around.musicFolder, clock)
  const renewals = new TokenRenewals(list, clock)
  // Taken off its object and passed around bare, so tokenFor has to work without "this".
  const { tokenFor } = renewals
  const installs = new PackageInstalls(around.packagesRoot, computer.environment, clock)
  const pool = new ConnectionPool({ ...around, installs, tokenFor, voiceFolder: () => voiceFolder.path() })
  const signIns = new ConnectorSignIns({ ...around, list, renewals })
  const account = new AccountToolServers(settings, around.cloudAccess, clock)
  const toolNeeds = { list, pool, clock, voiceFolder, tokenFor }

  // Merges over what is stored at that moment. A field given as undefined overwrites the old
  // value, which is how a voice is cleared. The pool isn't told of the change here.
  const set = (id: string, fields: Partial<StoredConnector>) =>
    list.updateStored(id, stored => ({ ...stored, ...fields }))

  /** Its package may have to be installed, or the person to sign in: a first message that comes soon has its tools. */
  function startPrograms(added: StoredConnector[]): void {
    // Nobody waits for these starts, so a failure is swallowed here; otherwise it would surface as
    // an unhandled rejection.
    for (const one of added) if (one.kind === 'command') pool.connection(one).catch(() => {})
  }

  return {
    /** The account's come first. This computer's are listed even when the account can't be read. */
    async listConnectors(agentId: string): Promise<{ connectors: Connector[]; lettaError: string | null }> {
      // A function, so the list is read after the account has answered and includes what changed
      // in the meantime.
      const onComputer = () => list.all().map(toConnector)
      try {
        // The account is asked only with the cloud backend. Reading the configuration stands
        // inside the try as well, so its failure also ends up in lettaError.
        const onAccount =
          settings.getConnectionConfig().backend === 'cloud' ? await account.cloudConnectors(agentId) : []
        return { connectors: [...onAccount, ...onComputer()], lettaError: null }
      } catch (error) {
        return { connectors: onComputer(), lettaError: messageOf(error) }
      }
    },

    saveConnector(input: ConnectorInput): Connector {
      const stored = buildStored(input, list.find(input.id))
      // The second argument names the fields whose text came with the input: envText without
      // headersText gives ['env']. An empty text counts as given, since only undefined is left
      // out.
      list.put(
        stored,
        (['env', 'headers'] as const).filter(field => input[`${field}Text`] !== undefined),
      )
      // After the list has the new version and before the program starts, so the start asks for a
      // connection once the pool knows of the change.
      pool.changed(stored.id)
      startPrograms([stored])
      return toConnector(stored)
    },

    addConnectorsFromJson(json: string, agentIds: string[]): string[] {
      // Parsing comes before anything is stored, so JSON that can't be parsed leaves the list as
      // it was.
      const added = parseServerJson(json).map(server => ({ ...server, agentIds }))
      list.append(added)
      startPrograms(added)
      return added.map(({ name }) => name)
    },

    listImports: () => listImports(list, computer),
    async importConnectors(picks: { from: string; name: string }[], agentIds: string[]): Promise<number> {
      const added = await importConnectors(list, computer, picks, agentIds)
      startPrograms(added)
      // Counts what was added, which need not be the number of picks.
      return added.length
    },

    removeConnector(id: string): void {
      // Done even for an id that the list doesn't know; after that, an unknown id ends quietly.
      pool.forget(id)
      const stored = list.find(id)
      if (!stored) return
      // Needs the stored connector, so it comes before the removal from the list.
      signIns.forgetSavedSignIn(stored)
      list.remove(id)
    },

    async testConnectorInput(input: ConnectorInput): Promise<ConnectorTool[]> {
      pool.assertConnectorOpen()
      // Built without an earlier version and never put into the list, so a trial leaves no stored
      // connector behind.
      return (await pool.tryOut(buildStored(input))).map(listedTool)
    },

    async testConnector(id: string): Promise<ConnectorTool[]> {
      // The pool gets a function to look the connector up with, and the next line looks it up
      // again: it may have been edited while the connection was being made.
      const tools = await pool.currentTools(id, () => list.existing(id))
      return describeTools(list, list.existing(id), tools)
    },

    async signInConnector(id: string, assertMayChange?: () => void): Promise<void> {
      await signIns.signInConnector(id, assertMayChange)
      // Reached only when the sign-in succeeded; one that fails or is cancelled with an error
      // leaves the pool untold.
      pool.changed(id)
    },
    signOutConnector(id: string): void {
      pool.changed(id)
      // Not awaited, so the sign-out goes on without waiting for the connection to close.
      void pool.dropConnection(id)
      signIns.signOut(id)
    },

    setConnectorAgents: (id: string, agentIds: string[]) => set(id, { agentIds }),
    setConnectorTools: (id: string, enabledTools: string[]) =>
      set(id, { enabledTools, defaultsVersion: DEFAULTS_VERSION }),
    setLettaToolAttached: account.setLettaToolAttached.bind(account),

    // Async, so that an error from looking up the connector arrives as a rejection and isn't
    // thrown at the caller.
    listConnectorVoices: async (id: string) => listVoices(toolNeeds, list.existing(id)),
    setConnectorVoice: (id: string, voice: ConnectorVoice | null) => set(id, { defaultVoice: voice ?? undefined }),
    setConnectorVoiceModel: (id: string, model: string | null) => set(id, { voiceModel: model ?? undefined }),

    connectorToolsFor: (agentId: string, onMissing?: (missing: MissingTools) => void, isUnattended?: boolean) =>
      connectorToolsFor(toolNeeds, agentId, onMissing, isUnattended),
    /** The connector and its tool as they are named by the person and the server. */
    titleOf: (toolName: string) => list.toolTitles.get(toolName),

    async closeConnectorsForQuit(): Promise<void> {
      // Sign-ins are cancelled before the waiting begins. The pool and the renewals are then
      // awaited side by side.
      signIns.cancelAll()
      await Promise.all([pool.closeConnectorsForQuit(), settledWithin(clock, renewals.whenRenewed(), RENEWAL_WAIT_MS)])
    },
    reopenConnectorsAfterFailedQuit: () => pool.reopenConnectorsAfterFailedQuit(),
  }
}
