// The one place that knows everybody: a list of rooms. Each front door names what it needs of the rooms before it, and
// gives back what others may use, what those before it need of it, and its part of the quit. Nothing runs yet:
// `start-up.ts` starts them.
import { app } from 'electron'
import { createBackups } from '../backup/create-backups.ts'
import { createChannels } from '../channels/create-channels.ts'
import { createChat } from '../chat/create-chat.ts'
import { createCommands } from '../commands/create-commands.ts'
import { createCompanions } from '../companions/create-companions.ts'
import { createConnectors } from '../connectors/create-connectors.ts'
import { createExecution } from '../execution/create-execution.ts'
import { createIntentions } from '../intentions/create-intentions.ts'
import { createLive } from '../live/create-live.ts'
import type { HigherRooms } from '../live/higher-rooms.ts'
import type { Emit } from '../live/live.ts'
import { shutdownForQuit } from '../live/shutdown.ts'
import { createMemory } from '../memory/create-memory.ts'
import { createHistoryImport } from '../memory/history-import/create-history-import.ts'
import { createSkills } from '../memory/skills/create-skills.ts'
import { createProviders } from '../providers/create-providers.ts'
import { createImageSetup } from '../providers/image-setup/create-image-setup.ts'
import { createRecovery } from '../recovery/create-recovery.ts'
import { createRecoveryGuards } from '../recovery/create-recovery-guards.ts'
import { createLongWorks } from '../requests/long-work.ts'
import { broadcast } from '../requests/serve.ts'
import { createRuntime } from '../runtime/create-runtime.ts'
import { createSchedules } from '../schedules/create-schedules.ts'
import { createSettings } from '../settings/create-settings.ts'
import { createTools } from '../tools/create-tools.ts'
import { createImageMaking } from '../tools/images/create-image-making.ts'
import { createSelfUpdate } from '../update/create-self-update.ts'
import { createDesktop } from './create-desktop.ts'
import { House } from './house.ts'
import type { LogFile } from './log-file.ts'
import { installedProgram } from './login-item.ts'
import { showNotification } from './notifications.ts'
import { QuitGuard } from './quit.ts'

export type Application = ReturnType<typeof createApplication>

export function createApplication(log: LogFile) {
  const installedAt = {
    packaged: app.isPackaged,
    resources: process.resourcesPath,
    appPath: app.getAppPath(),
    mainFolder: import.meta.dirname,
  }

  /** The road of every event: to the page, then to the desktop for a person who looks elsewhere. */
  const emit: Emit = (event, options) => {
    broadcast(event)
    house.offers.notifier.notifyFor(event, options)
  }

  const higherRooms = (): HigherRooms => house.forLowerRooms

  /** Ends everything that the application started; fails when something may still run. */
  async function shutdown(limitMs: number): Promise<void> {
    await shutdownForQuit(house.offers.live, house.offers.runtime, house.ownedWork, limitMs)
  }

  const quit = new QuitGuard(shutdown)
  const house = new House({ installedAt, logPath: log.path, emit, higherRooms, showNotification, quit })
    .with(createSettings)
    .with(createRuntime)
    .with(createLive)
    .with(createRecoveryGuards)
    .with(createProviders)
    .with(createImageSetup)
    .with(createMemory)
    .with(createHistoryImport)
    .with(createSkills)
    .with(createTools)
    .with(createImageMaking)
    .with(createSchedules)
    .with(createConnectors)
    .with(createChannels)
    .with(createExecution)
    .with(createIntentions)
    .with(createChat)
    .with(createCompanions)
    .with(createCommands)
    .with(createBackups)
    .with(createRecovery)
    .with(createLongWorks)
    .with(() => createSelfUpdate(emit, installedProgram()))
    .with(createDesktop)

  return house.offers
}
