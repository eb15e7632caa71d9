// A main process for tests of the window: it answers as the test says, when the test says.
import type { Bridge } from '../../bridge/bridge.ts'
import type { AppEvent } from '../../bridge/events.ts'
import { parseRequestArgs } from '../../bridge/parse-request.ts'
import type { AgentSummary } from '../../bridge/records/agents.ts'
import type { ConversationSummary, HistoryPage } from '../../bridge/records/chat.ts'
import type { ExecutionView } from '../../bridge/records/execution.ts'
import type { SettingsView } from '../../bridge/records/settings.ts'
import type { RequestName } from '../../bridge/requests/index.ts'

/**
 * Ties each reply to the arguments and result of its request, and lets it give the bare value or
 * the promise, so most replies need no async wrapper.
 */
export type Replies = {
  [Name in RequestName]?: (
    ...args: Parameters<Bridge[Name]>
  ) => Awaited<ReturnType<Bridge[Name]>> | ReturnType<Bridge[Name]>
}

export interface ScriptedBridge {
  bridge: Bridge
  /** What answers each request; may be changed at any time. For a late reply, return a promise. */
  replies: Replies
  /** The arguments of each call of a request, oldest first. */
  calls<Name extends RequestName>(name: Name): Parameters<Bridge[Name]>[]
  /**
   * Reaches those who listen at that moment, before it returns; an event without a listener isn't
   * kept for later.
   */
  emit(event: AppEvent): void
}

/** Checks the arguments by the real rules. A request without a reply fails. */
export function scriptedBridge(replies: Replies = {}): ScriptedBridge {
  // Holds the arguments as they were passed, not as the check returned them.
  const made: { name: RequestName; args: unknown[] }[] = []
  const listeners = new Set<(event: AppEvent) => void>()
  // The test's replies win over the quiet defaults. This is a copy, so later changes must go
  // through the returned `replies`, not the object that was passed in.
  const answers: Replies = { ...quietMainProcess(), ...replies }

  // Being async, it turns refused arguments, a missing reply and a reply that throws into a
  // rejected promise, not an exception at the call.
  async function ask(name: RequestName, args: unknown[]) {
    // Recorded before the check, so a call with bad arguments still shows up in `calls`.
    made.push({ name, args })
    const checked = parseRequestArgs(name, args)
    // Looked up at each call, which is what lets a test swap a reply halfway through.
    const answer = answers[name] as ((...args: unknown[]) => unknown) | undefined
    if (!answer) throw new Error(`The test has no reply for ${name}.`)
    return answer(...checked)
  }

  const own: Partial<Bridge> = {
    platform: 'linux',
    onEvent(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  }
  const bridge = new Proxy(own, {
    // Whatever `own` doesn't have becomes a request of that name, so no list of requests is needed
    // here. Each read makes a new function: two reads of one request aren't equal.
    get: (target, name) => Reflect.get(target, name) ?? ((...args: unknown[]) => ask(name as RequestName, args)),
  }) as Bridge

  return {
    bridge,
    replies: answers,
    // Builds a new array each time, so a result taken earlier doesn't grow with later calls.
    calls: <Name extends RequestName>(name: Name) =>
      made.filter(call => call.name === name).map(call => call.args as Parameters<Bridge[Name]>),
    emit(event) {
      for (const listener of listeners) listener(event)
    },
  }
}

/** One companion, "anna", with her main chat and nothing else. */
function quietMainProcess(): Replies {
  // Lives in this closure, so each scripted bridge has settings of its own and no test sees
  // another's updates.
  let settings = sampleSettings()
  return {
    getSettings: () => settings,
    updateSettings(update) {
      // A shallow merge into a new object: a list such as `recentCwds` is replaced whole, and
      // settings handed out earlier don't change.
      settings = { ...settings, ...(update as Partial<SettingsView>) }
      return settings
    },
    getConnection: () => ({ status: 'ready', backend: 'local', detail: 'This computer', providers: true }),
    getUpdateReady: () => null,
    getLooks: () => ({ me: { avatar: null }, agents: {} }),
    getChannelServiceStatus: () => ({ state: 'off', reason: null, nextRetryAt: null, recovered: null, revision: 0 }),
    listAgents: () => [sampleAgent('anna')],
    listModels: () => [],
    listProviders: () => [],
    // The chat follows the companion that was asked for: 'anna' gets `main:anna`.
    listConversations: agentId => [sampleChat(`main:${agentId}`, { agentId, title: 'Main chat', main: true })],
    listHistory: () => [],
    getChatPreferences: () => ({ scope: 'local', revision: 0, items: {} }),
    loadHistory: () => samplePage(),
    listChatCommands: conversationId => ({ agentId: 'anna', conversationId, commands: [], error: null }),
    getConversationExecution: conversationId => sampleExecution(conversationId),
    listMemory: () => ({ enabled: true, files: [] }),
  }
}

/**
 * In this and the other samples the change is spread last, so it beats the defaults, even with
 * null or an explicit undefined.
 */
export const sampleAgent = (id: string, change: Partial<AgentSummary> = {}): AgentSummary => ({
  id,
  name: id,
  description: null,
  model: null,
  effort: null,
  ...change,
})

/**
 * Belongs to 'anna', the companion that the default replies list; a chat for another needs its
 * `agentId` changed too.
 */
export const sampleChat = (id: string, change: Partial<ConversationSummary> = {}): ConversationSummary => ({
  id,
  agentId: 'anna',
  title: id,
  updatedAt: 0,
  model: null,
  effort: null,
  cwd: null,
  ...change,
})

/**
 * An empty page that is also the last: no cursor, nothing more to load and no turn running.
 */
export const samplePage = (change: Partial<HistoryPage> = {}): HistoryPage => ({
  rows: [],
  nextBefore: null,
  messageKeys: {},
  hasMore: false,
  running: false,
  activity: null,
  approvals: [],
  usage: null,
  ...change,
})

/**
 * The status isn't 'blocked', so by default a chat doesn't count as out of reach.
 */
export const sampleExecution = (conversationId: string, change: Partial<ExecutionView> = {}): ExecutionView => ({
  conversationId,
  selected: { kind: 'default' },
  observed: null,
  status: 'confirmed',
  revision: 1,
  canMoveExecution: true,
  ...change,
})

/**
 * `connectionRevision` stays 'r1' through `updateSettings` unless the update carries a new one, so
 * a test of a changed connection must set it.
 */
export const sampleSettings = (change: Partial<SettingsView> = {}): SettingsView => ({
  backend: 'local',
  executionComputer: null,
  serverUrl: '',
  apiBaseUrl: '',
  hasApiKey: false,
  hasLettaSignIn: false,
  hasServerToken: false,
  connectionRevision: 'r1',
  permissionMode: 'standard',
  agentId: null,
  recentCwds: [],
  defaultCwd: '/home/person',
  theme: 'system',
  textSize: 'medium',
  showReasoning: false,
  closeToTray: false,
  reachableComputer: false,
  computerName: '',
  favouriteAgents: [],
  showUsage: false,
  showCompactions: false,
  notifications: true,
  startAtLogin: false,
  useRealLettaHome: false,
  channelsUsed: false,
  gifsAvailable: false,
  gifs: false,
  gifFilter: 'medium',
  weather: false,
  homeTown: '',
  obsidianVault: '',
  imageEngine: 'off',
  welcomed: true,
  toured: true,
  runtimeDebugLog: false,
  modsOff: false,
  ...change,
})
