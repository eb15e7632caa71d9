/*
 * Checks what a backup notes of a companion's channels, schedules, skills and connectors, and that
 * no secret gets into it. The first test feeds channelInventory a stub gateway whose replies it
 * varies, the second uses the gateway of channelsFixture and goes across a restart, and the third
 * gives backupExtras readers of which some fail. Secrets are planted as texts that begin with sk-,
 * or as the fixture bot's token, and looked for in the JSON of the whole result.
 */
import { expect, test } from 'vitest'
import type { Connector } from '../../../bridge/requests/connectors.ts'
import type { Schedule } from '../../../bridge/requests/schedules.ts'
import { channelsFixture } from '../../channels/channels.fixture.ts'
import { settingsFixture } from '../../settings/fixture/settings.ts'
import { sha256 } from '../../system/sha256.ts'
import { backupExtras } from './backup-extras.ts'
import { channelConfigFingerprint, channelInventory } from './channel-inventory.ts'

/**
 * Has each field that inventoryBot insists on, while config stays undefined unless given, which is
 * how a case below gets a bot without a configuration.
 */
const bot = (account_id: string, config?: object) => ({
  account_id,
  config,
  dm_policy: 'pairing',
  allowed_users: [],
  enabled: true,
  running: false,
})
const route = (agent_id: string, account_id: string) => ({
  agent_id,
  account_id,
  chat_id: '7',
  conversation_id: 'default',
})

function inventoryWith(change: object) {
  const { settings } = settingsFixture({ channelBots: { own: { agentId: 'wren' } } })
  const lists = {
    channels: [{ channel_id: 'telegram' }],
    routes: [route('wren', 'lent'), route('ada', 'foreign')],
    accounts: [
      bot('own', { agent_id: 'wren', token: 'sk-1' }),
      bot('lent', { binding: { agent_id: 'ada' } }),
      bot('foreign', {}),
    ],
  }
  // Answers every request with all three lists, of which the inventory takes the one it asked for.
  // Since change is spread last, it can replace a list or the success mark.
  const gateway = async (type: string) => ({ type: `${type}_response`, success: true, ...lists, ...change })
  return channelInventory(gateway, settings).captureChannelInventory('wren')
}

test('a companion’s bots are those bound to it and those that serve its routes, without their tokens', async () => {
  const inventory = await inventoryWith({})
  // The bot own is bound by its configuration, lent is bound to ada but serves a route of wren,
  // and foreign is neither, so two of the three remain.
  expect(inventory).toMatchObject({
    routes: [{ channelId: 'telegram', accountId: 'lent', threadId: null, enabled: true }],
    bots: [
      { accountId: 'own', ownerAgentId: 'wren', claimed: true, chatMode: 'channel', connection: 'local' },
      { accountId: 'lent', ownerAgentId: null, binding: { agentId: 'ada', conversationId: 'default' } },
    ],
  })
  expect(JSON.stringify(inventory)).not.toContain('sk-1')
  await expect(inventoryWith({ success: undefined })).rejects.toThrow('could not be verified')
  await expect(inventoryWith({ routes: [null] })).rejects.toThrow('response is incomplete')
  await expect(inventoryWith({ routes: [{ agent_id: 'wren' }] })).rejects.toThrow('route identity is incomplete')
  // This bot has nothing to do with wren, yet its missing configuration fails the whole inventory,
  // because bindings are read before bots are sorted out.
  await expect(inventoryWith({ accounts: [bot('foreign')] })).rejects.toThrow('binding configuration is unavailable')
  await expect(inventoryWith({ accounts: [{ account_id: 'lent', config: {} }] })).rejects.toThrow(
    'listener state is incomplete',
  )

  // Stored backups depend on this very order.
  const config = { a: { 9: 1, 10: 1 }, Z: 1 }
  // Keys are sorted as text, so Z comes before a and 10 before 9, where plain JSON.stringify would
  // put 9 first. The added agent_id and binding leave no trace.
  expect(channelConfigFingerprint({ config: { ...config, agent_id: 'x', binding: {} } })).toBe(
    sha256('{"Z":1,"a":{"10":1,"9":1}}'),
  )
})

test('the real gateway’s answers make an inventory, which a restart leaves as it is', async () => {
  const { channels, settings, setUp, approve, restart, telegram, discord, wren } = await channelsFixture()
  const [bot, ana] = [telegram.newBot(), { id: 7, name: 'Ana' }]
  const { accountId } = await setUp('telegram', bot.token, 'pairing')
  await setUp('discord', discord.newBot().token)
  bot.write(ana, 'Hello')
  await approve('telegram', ana)
  const { captureChannelInventory } = channelInventory(channels.gatewayRequest, settings)
  const inventory = await captureChannelInventory(wren)
  const own = { running: true, ownerAgentId: wren, binding: { agentId: wren } }
  expect(inventory).toMatchObject({ routes: [{ accountId, chatId: '7', enabled: true }], bots: [own, own] })
  expect(JSON.stringify(inventory)).not.toContain(bot.token)
  await restart()
  // Equality covers the running state and the fingerprints too, so the bots must be up again with
  // their configuration unchanged.
  expect(await captureChannelInventory(wren)).toEqual(inventory)
}, 90_000)

test('a section that can’t be read costs only itself, and neither a key nor what later versions add is kept', async () => {
  const fails = () => Promise.reject(new Error('sk-1'))
  const connector = {
    id: 'c',
    args: ['--key', 'sk-2'],
    url: 'https://host/mcp?key=sk-3',
    tools: [{ name: 'look' }],
    agentIds: ['wren'],
  }
  const run = { at: 1, status: 'success', error: null, summary: null }
  const skill = { id: 'agent:tea', name: 'tea', description: '', path: 'skills/tea/SKILL.md', source: 'agent' as const }
  const added = { added: 1 }
  const extras = await backupExtras(
    {
      captureChannelInventory: fails,
      listSchedules: async () => [{ id: 'good' }, { id: 'bad' }] as Schedule[],
      listScheduleRuns: async id => (id === 'good' ? [{ ...run, ...added }] : fails()),
      listConversations: async () => [],
      listSkills: async () => [{ ...skill, ...added }],
      listConnectors: async () => ({
        connectors: [connector, { ...connector, agentIds: [] }] as Connector[],
        lettaError: 'sk-5',
      }),
    },
    'wren',
  )
  const partly = 'One or more components failed; see per-component errors in extras.json.'
  const unavailable = { code: 'component_unavailable' }
  // toMatchObject compares the length of arrays, so the connector with no agentIds must be gone,
  // and the failed half of the list must show as an item.
  expect(extras).toMatchObject({
    scheduleRuns: { items: [{ runs: [run] }, { runs: [], code: 'schedule_runs_unavailable' }], error: partly },
    channelRoutes: { items: [unavailable], error: expect.stringMatching(/^Backup source or/) },
    channelBots: { items: [unavailable] },
    skills: { items: [skill] },
    connectors: { items: [{ argCount: 2, url: 'https://host/mcp', tools: ['look'] }, unavailable], error: partly },
  })
  expect(JSON.stringify(extras)).not.toMatch(/sk-|added/)
})
