/*
 * Describes, in types alone, everything that the request handlers can draw on. Each `create…`
 * function contributes the type of what it returns, so a property added to such a result reaches
 * the handlers without a change here. `Room` takes out `atQuit` and `forLowerRooms`, and a handler
 * that names either doesn't compile. As the imports are type imports, they vanish when the program
 * runs and load none of these modules. Since one interface extends all the rooms, two of them
 * can't give the same property with different types: the compiler refuses that.
 */
import type { createBackups } from '../backup/create-backups.ts'
import type { createChannels } from '../channels/create-channels.ts'
import type { createChat } from '../chat/create-chat.ts'
import type { createCommands } from '../commands/create-commands.ts'
import type { createCompanions } from '../companions/create-companions.ts'
import type { createConnectors } from '../connectors/create-connectors.ts'
import type { createExecution } from '../execution/create-execution.ts'
import type { createIntentions } from '../intentions/create-intentions.ts'
import type { createLive } from '../live/create-live.ts'
import type { createMemory } from '../memory/create-memory.ts'
import type { createHistoryImport } from '../memory/history-import/create-history-import.ts'
import type { createSkills } from '../memory/skills/create-skills.ts'
import type { createProviders } from '../providers/create-providers.ts'
import type { createImageSetup } from '../providers/image-setup/create-image-setup.ts'
import type { createRecovery } from '../recovery/create-recovery.ts'
import type { createRecoveryGuards } from '../recovery/create-recovery-guards.ts'
import type { createRuntime } from '../runtime/create-runtime.ts'
import type { createSchedules } from '../schedules/create-schedules.ts'
import type { createSettings } from '../settings/create-settings.ts'
import type { createTools } from '../tools/create-tools.ts'
import type { createImageMaking } from '../tools/images/create-image-making.ts'
import type { createSelfUpdate } from '../update/create-self-update.ts'
import type { createLongWorks } from './long-work.ts'

/** What a front door gives to others. */
type Room<Create extends (...needs: never[]) => object> = Omit<ReturnType<Create>, 'atQuit' | 'forLowerRooms'>

/** What the handlers work with: a line for each room. */
export interface Services
  extends Room<typeof createSettings>,
    Room<typeof createRuntime>,
    Room<typeof createLive>,
    Room<typeof createRecoveryGuards>,
    Room<typeof createProviders>,
    Room<typeof createImageSetup>,
    Room<typeof createMemory>,
    Room<typeof createHistoryImport>,
    Room<typeof createSkills>,
    Room<typeof createTools>,
    Room<typeof createImageMaking>,
    Room<typeof createSchedules>,
    Room<typeof createConnectors>,
    Room<typeof createChannels>,
    Room<typeof createExecution>,
    Room<typeof createChat>,
    Room<typeof createCompanions>,
    Room<typeof createCommands>,
    Room<typeof createBackups>,
    Room<typeof createRecovery>,
    Room<typeof createIntentions>,
    Room<typeof createLongWorks>,
    Room<typeof createSelfUpdate> {
  /** Makes room for an update's installer. */
  quit: { prepareUpdateQuit(): Promise<void>; cancelUpdateQuit(): void }
  /**
   * Like `quit` and `applyLoginItem`, this is declared here and not drawn from a `create…`
   * function, so whoever puts the services together has to add it.
   */
  logPath: string
  /** Brings the stored setting into effect. */
  applyLoginItem(): void
}
