// A `Live` on settings of its own, with the real runtime program behind it.
import { cpSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { createTranscript } from '#letta-client'
import type { AppEvent } from '../../bridge/events.ts'
import { listProcesses } from '../../ground/programs/process-tree.ts'
import { builtRuntime } from '../../platform/letta-runtime/pins.ts'
import { LettaProgram } from '../runtime/letta-program.ts'
import { checkRuntimeFolder, type RuntimePins } from '../runtime/runtime-folder.ts'
import { RuntimeManager } from '../runtime/runtime-manager.ts'
import { settingsFixture } from '../settings/fixture/settings.ts'
import type { Clock } from '../system/clock.ts'
import { HelperFeed } from './helper-feed.ts'
import type { HigherRooms } from './higher-rooms.ts'
import { Live, type LiveOptions } from './live.ts'

/** A copy, since the next build replaces the files; one that replaces them during the copying is waited for. */
async function installRuntime(folder: string): Promise<RuntimePins> {
  for (let attempt = 1; ; attempt++) {
    try {
      cpSync(builtRuntime, folder, { recursive: true })
      const pins: RuntimePins = JSON.parse(readFileSync(join(folder, 'manifest.json'), 'utf8'))
      checkRuntimeFolder(folder, pins)
      return pins
    } catch (error) {
      if (attempt === 20) throw error
      await new Promise(resolve => setTimeout(resolve, 100))
    }
  }
}

/** Nobody is shown what others have the companions answer. */
const unseenReplies: HigherRooms['watchDestination'] = place => ({
  ...place,
  accumulator: createTranscript(),
  sent: new Map(),
  retired: [],
  approvals: new Map(),
  activity: null,
  flushTimer: null,
  running: false,
  take: () => {},
  ask: async () => undefined,
  beginTurn: () => {},
  showAgain: () => {},
  stop: () => {},
  release: () => {},
})

/** As they are for a person without commands, bots, other places, follow-ups or recovery copies. */
function idleRooms(): HigherRooms {
  const nothing = () => {}
  const needsChats = () => {
    throw new Error("This test needs the chats' room.")
  }
  return {
    clearQuarantineForNewRuntime: nothing,
    releaseCommandSlots: nothing,
    forgetModImport: nothing,
    setGatewayTarget: nothing,
    setComputerListener: nothing,
    releaseAllMoveDestinations: nothing,
    resumeMoveWatching: async () => {},
    markAutomaticRows: async (_chatId, rows) => rows,
    isRecordedHistoryVolume: () => false,
    watchDestination: unseenReplies,
    toolsToLend: async () => [],
    chatModeHelpers: { createChat: needsChats, renameChat: needsChats, idle: needsChats },
  }
}

interface FixtureOptions extends Partial<LiveOptions> {
  /** What stands in `settings.json`; the backend is this computer when it says nothing. */
  stored?: object
  /** For the runtime's process, beside what makes it follow scripts. */
  env?: Record<string, string>
  /** The clock of the runtime's restarts. */
  restartClock?: Clock
}

/**
 * Everything is real: the first `live.connection.ensureClient()` starts the runtime in a home of its own, and the test's
 * end stops it. A companion with the model "built-in/companion" follows scripts ("!say Hello", see
 * platform/letta-runtime/models/built-in/script.ts).
 */
export async function liveFixture({ stored = {}, env = {}, restartClock, ...options }: FixtureOptions = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'tallowmere-live-'))
  const appPath = join(folder, 'installed')
  const pins = await installRuntime(join(appPath, 'build', 'patched-runtime'))
  const settings = options.settings ?? settingsFixture(stored).settings
  const program = new LettaProgram({
    packaged: false,
    resources: '',
    appPath,
    mainFolder: '',
    userData: folder,
    realHome: join(folder, 'home'),
    env: { PATH: process.env.PATH, BUILT_IN_SCRIPTS: '1', ...env },
    pins,
  })
  const runtime = options.runtime ?? new RuntimeManager({ program, ...(restartClock && { clock: restartClock }) })
  const events: AppEvent[] = []
  const higherRooms = idleRooms()
  const live = new Live({
    higherRooms: () => higherRooms,
    lettaSignIn: { currentLettaAccessToken: async () => null, onLettaAccessToken: () => () => {} },
    emit: event => events.push(event),
    helpers: new HelperFeed(),
    ...options,
    settings,
    runtime,
  })
  onTestFinished(async () => {
    live.connection.closeForQuit()
    await live.connection.disconnect()
    await runtime.whenStopped(10_000)
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  })

  return {
    live,
    settings,
    runtime,
    program,
    folder,
    /** Joins a room that the test has made, or what it plays of one. */
    serve: (forLowerRooms: Partial<HigherRooms>) => void Object.assign(higherRooms, forLowerRooms),
    /** Everything that the window was told. */
    events,
    eventsOf: <Type extends AppEvent['type']>(type: Type) =>
      events.filter((event): event is Extract<AppEvent, { type: Type }> => event.type === type),
    /** Waits until the window has been told something that fits; what it was told before counts. */
    async event(fits: (event: AppEvent) => boolean, limitMs = 30_000): Promise<AppEvent> {
      const end = Date.now() + limitMs
      for (;;) {
        const found = events.find(fits)
        if (found) return found
        if (Date.now() > end) throw new Error(`No such event came. The last were ${JSON.stringify(events.slice(-5))}`)
        await new Promise(resolve => setTimeout(resolve, 5))
      }
    },
    /** The runtime's processes of this fixture. */
    runtimes: async () => (await listProcesses()).filter(({ command }) => command.includes(folder)),
    /** Has the companion answer a schedule now: a reply that nobody here has begun. */
    async runSchedule(agent_id: string, prompt: string, conversation_id = 'default'): Promise<void> {
      const fields = { agent_id, conversation_id, name: 'Tea', description: '', timezone: 'UTC', prompt }
      const never = { recurring: false, cron: '0 0 1 1 *', scheduled_for: '9999-01-01T00:00:00.000Z' }
      const { task } = await live.control.request('cron_add', { ...fields, ...never })
      await live.control.request('cron_trigger', { task_id: (task as { id: string }).id })
    },
    /** A companion that follows scripts. */
    async newCompanion(name = 'Wren'): Promise<string> {
      const client = await live.connection.ensureClient()
      return client.createAgent({ name, model: 'built-in/companion' })
    },
  }
}
