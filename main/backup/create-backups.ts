/*
 * Puts the backup service together from the parts of the app that it draws on. The key ring and
 * the use counts are given places in the user-data folder, while looks, schedules, chats, skills
 * and connectors are passed as small functions that ask their owner at the time of the call. The
 * caller gets the service's members and the channel inventory in one object.
 */
import { app } from 'electron'
import type { Channels } from '../channels/create-channels.ts'
import type { Conversations } from '../chat/conversations.ts'
import type { Skills } from '../memory/skills/skills.ts'
import type { RuntimeSchedules } from '../schedules/runtime-schedules.ts'
import { userDataPath } from '../system/user-data.ts'
import type { LooksFolder } from '../tools/looks.ts'
import { type BackupNeeds, backupService } from './backup-service.ts'
import type { Surroundings } from './sources/backup-extras.ts'
import { settledChannelInventory } from './sources/channel-inventory.ts'

/**
 * Each part is narrowed to the methods used here where a `Pick` is given, so a test or another
 * caller needs to supply no more than those.
 */
interface Needs
  extends Pick<BackupNeeds, 'live' | 'program' | 'runtime' | 'lettaSignIn' | 'cloudAccess' | 'localMemoryDir'> {
  channels: Pick<Channels, 'gatewayRequest' | 'hasNeverHadBots' | 'whenSettled'>
  connectors: Pick<Surroundings, 'listConnectors'>
  conversations: Conversations
  looks: LooksFolder
  schedules: RuntimeSchedules
  skills: Skills
}

/** Keeps every companion safe in a folder of the person's choice. */
export function createBackups(needs: Needs) {
  const { live, program, runtime, lettaSignIn, cloudAccess, localMemoryDir } = needs
  const { channels, connectors, conversations, looks, schedules, skills } = needs
  // One inventory serves both the service and the caller, who gets the same object back as
  // `channelInventory`.
  const inventory = settledChannelInventory(channels, live.settings)
  const backups = backupService({
    ...{ live, program, runtime, lettaSignIn, cloudAccess, localMemoryDir },
    keyRingPath: userDataPath('backup-keys.json'),
    usesFolder: userDataPath('backup-uses'),
    appVersion: app.getVersion(),
    getLooks: () => looks.getLooks(),
    surroundings: {
      captureChannelInventory: inventory.captureChannelInventory,
      listSchedules: agentId => schedules.listSchedules(agentId),
      listScheduleRuns: scheduleId => schedules.listScheduleRuns(scheduleId),
      listConversations: agentId => conversations.listConversations(agentId),
      listSkills: agentId => skills.listSkills(agentId),
      listConnectors: agentId => connectors.listConnectors(agentId),
    },
  })
  return { ...backups, channelInventory: inventory }
}
