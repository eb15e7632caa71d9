// What the operations on Discord bots work with, and a bot's settings in the gateway.

import { fieldsOf, isRecord } from '../../../ground/is-record.ts'
import type { ChatModeHelpers } from '../../live/higher-rooms.ts'
import { addressOf, type Bots } from '../bots/bots.ts'
import type { DiscordReader } from './discord-reader.ts'

export interface DiscordBots extends Bots {
  reader: DiscordReader
  helpers(): ChatModeHelpers
}

export const discordBot = (accountId: string) => addressOf('discord', accountId)

export async function readConfig({ gatewayRequest }: Bots, accountId: string): Promise<Record<string, unknown>> {
  const { config } = fieldsOf((await gatewayRequest('channel_get_config', discordBot(accountId))).config)
  if (!isRecord(config)) throw new Error('Discord account config is unavailable')
  return config
}

/** The keys that it doesn't name stay. */
export const writeConfig = ({ gatewayRequest }: Bots, accountId: string, config: object) =>
  gatewayRequest('channel_account_update', { ...discordBot(accountId), patch: { config } })

/** Runs each step of an undo whatever became of the one before, and fails with the failure that called for it. */
export async function undoAfter(failure: unknown, steps: (() => unknown)[], whenUndoFails: string): Promise<never> {
  const failures = [failure]
  for (const step of steps) {
    try {
      await step()
    } catch (error) {
      failures.push(error)
    }
  }
  throw failures.length > 1 ? new AggregateError(failures, whenUndoFails) : failure
}
