/*
 * Switches between cloud accounts while Telegram bots are set up, and checks where the bots run,
 * who can remove them and when a token can be used afresh. A sign-in is a changed API key and a
 * restart, and the outcome is read through `listed`. The steps of a test share one cloud, one
 * gateway and one set of records, so a later step builds on what earlier ones left behind. Where a
 * step needs a rare state, it rewrites a bot's record or swaps `companionIds`.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../../../platform/cloud/index.ts'
import { ana, answeredWith } from '../../../platform/messengers/fixture/messengers.ts'
import { channelsFixture, soon } from '../channels.fixture.ts'

test('two accounts are two homes: a bot is off in the other one, and answers again in its own', async () => {
  const now = Date.now()
  const cloud = await startCloud({ now: () => now })
  onTestFinished(cloud.close)
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  const { ask, settings, channels, clock, live, telegram, wren, setUp, listed, restart, newCompanion } =
    await channelsFixture({
      stored,
    })
  const phone = telegram.newBot()
  const { accountId } = await setUp('telegram', phone.token)
  // `restart` completes once the owners are settled, so whatever follows a sign-in can look at the
  // bots at once.
  const signIn = async (apiKey: string) => {
    settings.updateSettings({ apiKey })
    await restart()
  }
  /** As with a new sign-in, by which the account can't be told. */
  const signInAtHome = () => signIn(cloud.createApiKey())

  await signIn(cloud.createApiKey('another'))
  const stranger = await newCompanion()
  const elsewhere = { here: false, unclaimed: false, running: false, connectionLabel: 'another account on Ruror Oviva' }
  expect(await listed('telegram', accountId, stranger)).toMatchObject(elsewhere)
  await expect(ask.removeUnassignedChannelBot('telegram', accountId)).rejects.toThrow('belongs to a companion')
  // Whoever has its token may use it here too, and it stays as it is there.
  await setUp('telegram', phone.token, 'open', stranger)
  // The line before gave the bot a place in this account, so the same companion can't take it
  // twice.
  await expect(setUp('telegram', phone.token, 'open', stranger)).rejects.toThrow('already answers for this companion')

  await signInAtHome()
  phone.write(ana, answeredWith('telegram', 'At home'))
  await soon(() => phone.textsIn(ana.id)).toEqual(['At home'])
  expect(await listed('telegram', accountId)).toMatchObject({ mine: true, running: true })

  // A list that can't be had is asked for again.
  await signIn(cloud.createApiKey('another'))
  const { bots } = channels
  const { companionIds } = bots
  // `channels.bots` is the very object that `createChannels` settles the owners with, so the swap
  // reaches the next settling.
  bots.companionIds = () => Promise.reject(new Error('No network.'))
  await signInAtHome()
  expect(await listed('telegram', accountId)).toMatchObject({ here: false, running: false })
  await expect(setUp('telegram', phone.token)).rejects.toThrow('Try again in a moment')
  bots.companionIds = companionIds
  // The same 30 seconds as `LOOK_AGAIN_MS`: the look that was put off for want of a list runs now,
  // without another restart.
  clock.advance(30_000)
  await soon(() => listed('telegram', accountId)).toMatchObject({ mine: true, running: true })

  // Nor is a bot set up twice while the list is on its way.
  bots.companionIds = async () => {
    await wait(1_000)
    return companionIds()
  }
  settings.updateSettings({ apiKey: cloud.createApiKey() })
  // Reconnects without `restart`, which would wait for the settling: the set-up has to arrive
  // while the list is still held back for its second of real time.
  await live.connection.reconnect()
  await expect(setUp('telegram', phone.token)).rejects.toThrow('already answers for this companion')
  bots.companionIds = companionIds

  // As earlier versions stored it.
  channels.bots.records.change(accountId, { connection: settings.connectionKey() })
  await restart()
  expect(await listed('telegram', accountId, wren)).toMatchObject({ mine: true, running: true })

  // Of a deleted companion: here, on another computer, and before accounts were told apart.
  const [other] = [await newCompanion(), await newCompanion()]
  const lost = telegram.newBot()
  const second = await setUp('telegram', telegram.newBot().token, 'open', other)
  const third = await setUp('telegram', lost.token, 'open', other)

  // Two with one token, however they came about.
  const { records } = channels.bots
  // Kept to be put back further down, once the pair has been tried.
  const { tokenFingerprint = '' } = records.get(second.accountId)!
  records.change(second.accountId, { tokenFingerprint: records.get(accountId)!.tokenFingerprint! })
  await restart()
  const pair = [await listed('telegram', accountId), await listed('telegram', second.accountId)]
  // Sorted, since either of the two may be the one that runs.
  expect(pair.map(bot => bot!.running).sort()).toEqual([false, true])
  const off = pair.find(bot => !bot!.running)!
  // `turn` refuses for a wanted twin before it writes the record or asks the gateway to start
  // anything.
  await expect(ask.setChannelAccountRunning('telegram', off.accountId, true, off.ownerAgentId!)).rejects.toThrow(
    'Stop that one first',
  )
  records.change(second.accountId, { tokenFingerprint })
  // One that the gateway has lost keeps nobody off.
  const on = pair.find(bot => bot!.running)!.accountId
  // A copy of the running bot's record under an id for which the gateway has no account: a twin by
  // its token, yet nothing that could run.
  records.set('lost', { ...records.get(on)! })
  await restart()
  expect(await listed('telegram', on)).toMatchObject({ running: true })
  records.change('lost', { wanted: false, agentId: undefined })

  const remove = async (agentId: string) => (await live.connection.ensureClient()).agents.delete(agentId)
  // The two deletions differ: for `wren` the bots are stopped as well, for `other` the channels
  // aren't told.
  await remove(wren)
  await channels.stopBotsForAgent(wren)
  await restart()
  await remove(other)
  await signIn(cloud.createApiKey('another'))
  // Back home, removing the bot with this rewritten record is refused, but its token still serves
  // for a new bot.
  channels.bots.records.change(third.accountId, { connection: settings.connectionKey(), neighbours: [] })
  await signInAtHome()
  for (const bot of [accountId, second.accountId]) await ask.removeUnassignedChannelBot('telegram', bot)
  await expect(ask.removeUnassignedChannelBot('telegram', third.accountId)).rejects.toThrow()
  const again = await setUp('telegram', lost.token, 'open', await newCompanion())
  expect(await listed('telegram', again.accountId)).toMatchObject({ running: true })
})

test('the bot of an account’s only companion, deleted elsewhere, is removed or begun afresh after a new sign-in', async () => {
  const now = Date.now()
  const cloud = await startCloud({ now: () => now })
  onTestFinished(cloud.close)
  // Kept, because the last step signs in with this very key again.
  const key = cloud.createApiKey()
  const stored = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${key}` }
  const { ask, settings, live, telegram, wren, setUp, listed, restart, newCompanion } = await channelsFixture({
    stored,
  })
  const signIn = async (apiKey: string) => {
    settings.updateSettings({ apiKey })
    await restart()
  }
  const bots = [telegram.newBot(), telegram.newBot()]
  const [first, second] = [await setUp('telegram', bots[0]!.token), await setUp('telegram', bots[1]!.token)]
  // Deletes through the runtime client alone: the channels aren't told, and the account is left
  // without a companion.
  await (await live.connection.ensureClient()).agents.delete(wren)

  await signIn(cloud.createApiKey())
  expect(await listed('telegram', first.accountId)).toMatchObject({ here: false, running: false })
  const afresh = await setUp('telegram', bots[0]!.token, 'open', await newCompanion())
  expect(await listed('telegram', afresh.accountId)).toMatchObject({ here: true, running: true })

  // Both bots were set up under this key, so the second can be removed here although its companion
  // is gone.
  await signIn(key)
  await ask.removeUnassignedChannelBot('telegram', second.accountId)
  expect(await listed('telegram', second.accountId)).toBeUndefined()
})
