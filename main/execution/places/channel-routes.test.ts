// With the real gateway, on an account of the real service.
import { expect, onTestFinished, test } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { ana, answeredWith } from '../../../platform/messengers/fixture/messengers.ts'
import { channelsFixture, soon } from '../../channels/channels.fixture.ts'
import { noNeighbours } from '../../chat/road.fixture.ts'
import { Execution } from '../execution.ts'
import { moveConversation } from '../moves/move-conversation.ts'
import { listExecutionPlaces } from './place-facts.ts'

// One companion gets a bot and another stays without, so each stage also shows that the block
// doesn't spread to chats that no bot answers in.
test('the chat that a bot answers in stays until it is disconnected, also while the gateway is down', async () => {
  // The application's clock stands still, and the service must not be ahead of it.
  const now = Date.now()
  const cloud = await startCloud({ now: () => now })
  onTestFinished(cloud.close)
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  const { live, channels, ask, telegram, wren, setUp, gatewayPid, newCompanion } = await channelsFixture({ stored })
  const execution = new Execution(live, { ...noNeighbours, channels })
  // Undefined means that the chat may move to the cloud.
  const refusal = async (agentId = wren) =>
    (await listExecutionPlaces(execution, mainChatId(agentId))).find(({ id }) => id === 'cloud')?.moveBlocked
  const other = await newCompanion()
  expect([await refusal(), channels.channelServiceStatus().state]).toEqual([undefined, 'off'])

  const phone = telegram.newBot()
  await setUp('telegram', phone.token)
  phone.write(ana, answeredWith('telegram', 'Hello'))
  await soon(() => phone.textsIn(ana.id)).toEqual(['Hello'])
  await soon(() => refusal()).toMatch(/^Telegram is connected to this chat/)
  // The move has to refuse by itself too, not just the list of places.
  await expect(moveConversation(execution, mainChatId(wren), 'cloud')).rejects.toThrow('Telegram is connected')
  expect(await refusal(other)).toBeUndefined()

  // The routes can't be read now. With a bot on record, channelEvidence gives null instead of an
  // empty list, so the chat stays blocked for want of proof.
  process.kill(gatewayPid(), 'SIGKILL')
  await soon(() => refusal()).toContain("couldn't verify this chat's channel routes")
  // Without a bot on record, the same failed reading counts as no routes.
  expect(await refusal(other)).toBeUndefined()

  // Recovery comes first because the route's ids, needed to remove it, are read from the list.
  await ask.recoverChannelService()
  const [route] = await ask.listChannelRoutes(wren)
  await ask.removeChannelRoute('telegram', route!.accountId, route!.chatId, wren)
  expect(await refusal()).toBeUndefined()
})
