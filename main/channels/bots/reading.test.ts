/*
 * Checks how the bot listings, the route readers and the per-bot queue behave when the gateway's
 * answers are broken or changes overlap. The reading tests go through `botsWith`, which wraps a
 * canned reply as a gateway. They set tolerant readers, which still give the screen something,
 * against strict ones, which reject the same data. The last test needs no gateway: it drives the
 * queue directly and reads the order of events from a list.
 */
import { expect, test } from 'vitest'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { botQueue, withoutBotContext } from '../gateway/bot-queue.ts'
import { audienceChannelBindings, listChannelAccounts } from './accounts.ts'
import { BotRecords } from './bot-records.ts'
import { addressOf, type Bots } from './bots.ts'
import { listChannels } from './channel-list.ts'
import { accountRoutes, companionRoutes, inspectChannelRoutes } from './routes.ts'

/** With a gateway that says this of Telegram, and fails for Discord when `discord` does. */
function botsWith(reply: object, discord: object | Error = { accounts: [], routes: [] }): Bots {
  const { settings } = settingsFixture()
  // Whatever is asked gets the same payload. The type and channel are echoed because
  // `inspectChannelRoutes` rejects a reply that lacks them.
  const gatewayRequest = async (type: string, { channel_id }: { channel_id?: string } = {}) => {
    if (channel_id === 'discord' && discord instanceof Error) throw discord
    return { type: `${type}_response`, success: true, channel_id, ...(channel_id === 'discord' ? discord : reply) }
  }
  // The cast hides that only three members exist, so code under test that calls `withBot` or
  // `companionIds` here fails with a TypeError.
  return { settings, records: new BotRecords(settings), gatewayRequest } as unknown as Bots
}

test.each([
  { account_id: 'a' },
  { account_id: ' ', config: {} },
  { account_id: 'a', config: { binding: {} } },
  { account_id: 'a', config: { agent_id: 5 } },
  { account_id: 'a', config: {}, dm_policy: [] },
])('the bot %j is shown, and leaves the audience unknown', async account => {
  const bots = botsWith({ accounts: [account] })
  expect(await listChannelAccounts(bots, 'telegram')).toMatchObject([{ claimable: true, access: 'pairing' }])
  await expect(audienceChannelBindings(bots, 'wren')).rejects.toThrow('The telegram bot list could not be read.')
})

test('routes that can’t be read are none only for the screen', async () => {
  const route = { channel_id: 'telegram', account_id: 'a', chat_id: '1', agent_id: 'wren', conversation_id: '' }
  const inspected = (routes: unknown) => inspectChannelRoutes(botsWith({ routes }), 'wren')
  // Discord throws and the Telegram route has no `enabled`. One chat still comes out, and it
  // counts as enabled.
  expect(await companionRoutes(botsWith({ routes: [route] }, new Error('Down')), 'wren')).toMatchObject([
    { enabled: true },
  ])
  expect(await inspected([{ ...route, enabled: true }])).toHaveLength(1)
  await expect(inspected(undefined)).rejects.toThrow('could not be read')
  await expect(inspected([[]])).rejects.toThrow('Incomplete channel route.')
  // The first lacks a boolean `enabled`, the second names another companion; either one spoils the
  // whole list.
  for (const wrong of [route, { ...route, enabled: true, agent_id: 'other' }]) {
    await expect(inspected([wrong])).rejects.toThrow('out-of-scope')
  }
  const ofBot = accountRoutes(botsWith({ routes: [{ ...route, agent_id: '' }] }), addressOf('telegram', 'a'))
  await expect(ofBot).rejects.toThrow('incomplete chat route')
})

test('only Telegram and Discord are shown, with fields of their own where the gateway describes none', async () => {
  const channels = [
    { channel_id: 'slack' },
    { channel_id: 'discord', config_schema: { fields: [{ key: 'guild', scope: 'other' }] } },
    { channel_id: 'telegram', config_schema: { fields: [] } },
  ]
  expect(await listChannels(botsWith({ channels }))).toMatchObject([
    { id: 'telegram', fields: [{ key: 'token', required: true }, { key: 'transcribe_voice' }] },
    { id: 'discord', fields: [{ label: 'guild', type: 'text', scope: 'account' }] },
  ])
})

test('changes to one bot keep their order, and none waits for a second bot', async () => {
  const withBot = botQueue()
  const done: string[] = []
  // Holds the first change open, so that `second` has to queue behind it while bot b goes ahead.
  const gate = Promise.withResolvers<void>()
  const later: Promise<unknown>[] = []
  const first = withBot('a', async () => {
    await gate.promise
    // Waiting in line here would be waiting for itself, so a nested change to the same bot runs at
    // once.
    await withBot('a', () => done.push('inside'))
    // Outside the bot's context the call queues like any other, behind `second`. It is collected
    // rather than awaited, since awaiting it here would never end.
    later.push(withoutBotContext(() => withBot('a', () => done.push('set off'))))
    await withBot('b', () => done.push('never'))
  })
  const second = withBot('a', () => done.push('second'))
  await withBot('b', () => done.push('other'))
  gate.resolve()
  await expect(first).rejects.toThrow('A change to bot a must not wait for bot b')
  await Promise.all([second, ...later])
  expect(done).toEqual(['other', 'inside', 'second', 'set off'])
})
