/*
 * Merges the request families into one flat object whose keys are the request names. A new family
 * needs both an import and a spread line here, or its requests are missing from `requestSchemas`
 * and from `RequestName`. The families share one namespace, so a name must be unique across all of
 * them: if two used the same key, the later spread would replace the earlier entry, and the
 * compiler doesn't report that.
 */
import { agentSecretRequests } from './agent-secrets.ts'
import { agentSettingsRequests } from './agent-settings.ts'
import { agentRequests } from './agents.ts'
import { applicationRequests } from './application.ts'
import { backupRequests } from './backups.ts'
import { calendarRequests } from './calendar.ts'
import { channelRequests } from './channels.ts'
import { chatRequests } from './chat.ts'
import { chatPreferenceRequests } from './chat-preferences.ts'
import { commandRequests } from './commands.ts'
import { connectionRequests } from './connection.ts'
import { connectorRequests } from './connectors.ts'
import { conversationRequests } from './conversations.ts'
import { executionRequests } from './execution.ts'
import { followupRequests } from './followups.ts'
import { historyImportRequests } from './history-import.ts'
import { imageRequests } from './images.ts'
import { lookRequests } from './looks.ts'
import { mediaRequests } from './media.ts'
import { memoryRequests } from './memory.ts'
import { modRequests } from './mods.ts'
import { providerRequests } from './providers.ts'
import { recoveryRequests } from './recovery.ts'
import { scheduleRequests } from './schedules.ts'
import { settingsRequests } from './settings.ts'
import { signInRequests } from './sign-in.ts'
import { skillRequests } from './skills.ts'
import { updateRequests } from './update.ts'
import { workingFolderRequests } from './working-folder.ts'

/** Every request that the window can make: a line for each family. */
export const requestSchemas = {
  ...settingsRequests,
  ...signInRequests,
  ...updateRequests,
  ...applicationRequests,
  ...connectionRequests,
  ...agentRequests,
  ...agentSecretRequests,
  ...agentSettingsRequests,
  ...conversationRequests,
  ...chatRequests,
  ...chatPreferenceRequests,
  ...commandRequests,
  ...modRequests,
  ...workingFolderRequests,
  ...providerRequests,
  ...imageRequests,
  ...memoryRequests,
  ...historyImportRequests,
  ...skillRequests,
  ...lookRequests,
  ...connectorRequests,
  ...mediaRequests,
  ...executionRequests,
  ...channelRequests,
  ...followupRequests,
  ...scheduleRequests,
  ...calendarRequests,
  ...backupRequests,
  ...recoveryRequests,
}

/**
 * Derived from the object, so a request added to a listed family joins this union without an edit
 * here, as `'reconnect'` does through `connectionRequests`. Renaming or removing one makes code
 * that still uses the old name as a `RequestName` fail to compile.
 */
export type RequestName = keyof typeof requestSchemas
