/*
 * Runs intentionsAudience against a fake channel service and compares the verdicts for two chats
 * of one companion. Each row gives the bots, the routes and the expected pair, first for the main
 * chat and then for a named one. The rows show that a bot affects only the main chat, and that an
 * unreadable answer never counts as private.
 */
import { expect, test } from 'vitest'
import { type AudienceChannels, intentionsAudience } from './audience.ts'

const bot = { ownerAgentId: null, boundAgentId: null, here: false }
/**
 * Stands in the bots column as a marker: when the fake meets this very object, it rejects.
 */
const silent = new Error('The channel service is not running.')

test.for<[string, unknown, unknown, string]>([
  ['nothing', [], [], 'private private'],
  ['a bound bot', [{ ...bot, boundAgentId: 'wren' }], [], 'shared private'],
  ['an own bot here', [{ ...bot, ownerAgentId: 'wren', here: true }], [], 'shared private'],
  ['an own bot elsewhere', [{ ...bot, ownerAgentId: 'wren' }], [], 'private private'],
  ['a route to the main chat', [], [{ conversation_id: 'default' }], 'shared private'],
  ['a route to the named chat', [], [{ conversation_id: 'chat' }], 'private shared'],
  ['a route to nowhere', [], [{}], 'shared unknown'],
  ['an unreadable bot', [{}], [], 'unknown unknown'],
  ['no list of bots', silent, [], 'unknown unknown'],
  ['no list of routes', [], undefined, 'unknown unknown'],
])('with %s', async ([, bots, routes, expected]) => {
  const channels = {
    audienceChannelBindings: () => (bots === silent ? Promise.reject(silent) : Promise.resolve(bots)),
    // Every channel gets the same routes. An undefined list makes the lookup throw, which gives
    // unknown for both chats.
    gatewayRequest: async () => ({ routes }),
  } as unknown as AudienceChannels
  const decisions = await Promise.all(['main:wren', 'chat'].map(chatId => intentionsAudience(channels, 'wren', chatId)))
  expect(decisions.map(({ audience }) => audience).join(' ')).toBe(expected)
})
