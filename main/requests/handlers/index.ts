/*
 * Joins the handler families into one table that answers the window's requests by name. Each
 * family gets the same services and takes what it needs from them. The types at the end compare
 * the table's keys with the list of request names, so a request without a handler stops the build
 * and not the running program. What createHandlers gives out has been through sparingLocked, which
 * receives the full table and the services.
 */
import type { RequestName } from '../../../bridge/requests/index.ts'
import { sparingLocked } from '../locked-companions.ts'
import type { Services } from '../services.ts'
import { agentSettingsHandlers } from './agent-settings.ts'
import { agentHandlers } from './agents.ts'
import { applicationHandlers } from './application.ts'
import { backupHandlers } from './backups.ts'
import { calendarHandlers } from './calendar.ts'
import { channelHandlers } from './channels.ts'
import { chatHandlers } from './chat.ts'
import { chatPreferenceHandlers } from './chat-preferences.ts'
import { commandHandlers } from './commands.ts'
import { connectionHandlers } from './connection.ts'
import { connectorHandlers } from './connectors.ts'
import { conversationHandlers } from './conversations.ts'
import { executionHandlers } from './execution.ts'
import { followupHandlers } from './followups.ts'
import { historyImportHandlers } from './history-import.ts'
import { imageHandlers } from './images.ts'
import { lookHandlers } from './looks.ts'
import { mediaHandlers } from './media.ts'
import { memoryHandlers } from './memory.ts'
import { modHandlers } from './mods.ts'
import { providerHandlers } from './providers.ts'
import { recoveryHandlers } from './recovery.ts'
import { scheduleHandlers } from './schedules.ts'
import { settingsHandlers } from './settings.ts'
import { signInHandlers } from './sign-in.ts'
import { skillHandlers } from './skills.ts'
import { updateHandlers } from './update.ts'
import { workingFolderHandlers } from './working-folder.ts'

/** What serves the window's requests: a line for each family, which is a table or a function of its services. */
function allFamilies(services: Services) {
  // Later spreads win: if two families had a handler of the same name, the lower one would replace
  // the upper without an error from the compiler.
  return {
    ...settingsHandlers(services),
    ...signInHandlers(services),
    ...connectionHandlers(services),
    ...applicationHandlers(services),
    ...agentHandlers(services),
    ...conversationHandlers(services),
    ...chatHandlers(services),
    ...chatPreferenceHandlers(services),
    ...commandHandlers(services),
    ...modHandlers(services),
    ...agentSettingsHandlers(services),
    ...workingFolderHandlers(services),
    ...executionHandlers(services),
    ...providerHandlers(services),
    ...imageHandlers(services),
    ...memoryHandlers(services),
    ...historyImportHandlers(services),
    ...skillHandlers(services),
    ...scheduleHandlers(services),
    ...calendarHandlers(services),
    ...connectorHandlers(services),
    ...channelHandlers(services),
    ...followupHandlers(services),
    ...lookHandlers(services),
    ...mediaHandlers(services),
    ...backupHandlers(services),
    ...recoveryHandlers(services),
    ...updateHandlers(services),
  }
}

/**
 * Accepts nothing but never. If a request called 'x' had no handler, Exclude would leave 'x',
 * which breaks the constraint, and the compiler's message would name it.
 */
type Nothing<Names extends never> = Names & never
/** When the compiler stops here, the requests that it names have no handler yet. */
type Unserved = Nothing<Exclude<RequestName, keyof ReturnType<typeof allFamilies>>>

/**
 * With every request served, Unserved is never, and a union with never is the same type as without
 * it. Naming it here keeps the check in use without changing what callers see.
 */
export const createHandlers: (services: Services) => ReturnType<typeof allFamilies> | Unserved = services =>
  sparingLocked(allFamilies(services), services)
