import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../../../platform/cloud/index.ts'
import { ana, answeredWith } from '../../../platform/messengers/fixture/messengers.ts'
import { channelsFixture, soon } from '../channels.fixture.ts'

test('two accounts are two homes: a bot is off in the other one, and answers again in its own', async () => {
  const now = Date.now()
  const cloud = await startCloud({ now: () => now })
  onTestFinished(cloud.close)
  const key = cloud.createApiKey()
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${key}` }
  const { ask, settings, channels, clock, live, telegram, wren, setUp, listed, restart, newCompanion } =
    await channelsFixture({
      stored,
    })
  const phone = telegram.newBot()
  const { accountId } = await setUp('telegram', phone.token)
  const signIn = async (apiKey: string) => {
    settings.updateSettings({ apiKey })
    await restart()
  }

  await signIn(cloud.createApiKey('another'))
  const stranger = await newCompanion()
  const elsewhere = { here: false, unclaimed: false, running: false, connectionLabel: 'another account on Ruror Oviva' }
  expect(await listed('telegram', accountId, stranger)).toMatchObject(elsewhere)
  await expect(ask.removeUnassignedChannelBot('telegram', accountId)).rejects.toThrow('belongs to a companion')
  await expect(setUp('telegram', phone.token, 'open', stranger)).rejects.toThrow('another account on Ruror Oviva')

  await signIn(key)
  phone.write(ana, answeredWith('telegram', 'At home'))
  await soon(() => phone.textsIn(ana.id)).toEqual(['At home'])
  expect(await listed('telegram', accountId)).toMatchObject({ mine: true, running: true })

  // A list that can't be had is asked for again.
  await signIn(cloud.createApiKey('another'))
  const { bots } = channels
  const { companionIds } = bots
  bots.companionIds = () => Promise.reject(new Error('No network.'))
  await signIn(key)
  expect(await listed('telegram', accountId)).toMatchObject({ here: false, running: false })
  bots.companionIds = companionIds
  clock.advance(30_000)
  await soon(() => listed('telegram', accountId)).toMatchObject({ mine: true, running: true })

  // As earlier versions stored it.
  channels.bots.records.change(accountId, { connection: settings.connectionKey() })
  await restart()
  expect(await listed('telegram', accountId, wren)).toMatchObject({ mine: true, running: true })

  // Of a deleted companion: here, on another computer, and before accounts were told apart.
  const [other] = [await newCompanion(), await newCompanion()]
  const lost = telegram.newBot()
  const second = await setUp('telegram', telegram.newBot().token, 'open', other)
  const third = await setUp('telegram', lost.token, 'open', other)
  const remove = async (agentId: string) => (await live.connection.ensureClient()).agents.delete(agentId)
  await remove(wren)
  await channels.stopBotsForAgent(wren)
  await restart()
  await remove(other)
  await signIn(cloud.createApiKey('another'))
  channels.bots.records.change(third.accountId, { connection: settings.connectionKey(), neighbours: [] })
  await signIn(key)
  for (const bot of [accountId, second.accountId]) await ask.removeUnassignedChannelBot('telegram', bot)
  await expect(ask.removeUnassignedChannelBot('telegram', third.accountId)).rejects.toThrow()
  await setUp('telegram', lost.token, 'open', await newCompanion())
  expect(await ask.listChannelAccounts('telegram', '')).toMatchObject([{ running: true }])
})
