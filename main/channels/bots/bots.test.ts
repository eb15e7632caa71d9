/*
 * Takes bots from setup to removal on messengers that the fixture plays, and checks what people,
 * companions and the records see of them. Each test builds its own world with `channelsFixture`.
 * Calls go in through `ask`, while `channels`, the records and the settings bring about states
 * that are harder to reach. People write through the played bots, and answers are read back from
 * `textsIn` or `sent`. Work in the background is awaited with `soon`, and time passes when `clock`
 * is advanced. Steps within a test build on each other, so their order matters.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import type { ChannelId } from '../../../bridge/records/channels.ts'
import { ana, answeredWith, bo } from '../../../platform/messengers/fixture/messengers.ts'
import { channelsFixture, soon } from '../channels.fixture.ts'

// Far above Vitest's own limit of five seconds, since the tests restart the service and wait for
// answers to arrive.
vi.setConfig({ testTimeout: 90_000 })

/**
 * Makes a message that tells the companion what to answer, so a test can look for those exact
 * words among the bot's texts.
 */
const say = (message: string) => answeredWith('telegram', message)

test('a setup that fails leaves nothing, and one token is one bot', async () => {
  const { ask, setUp, telegram, discord, settings, wren, newCompanion } = await channelsFixture()
  const plain = discord.newBot()
  // The token is right here; the missing intent alone has to be enough to refuse the bot.
  plain.messageContentIntent = false
  await expect(setUp('telegram', '1:wrong')).rejects.toThrow("Telegram didn't accept that token.")
  await expect(setUp('discord', 'wrong')).rejects.toThrow("Discord didn't accept that token.")
  await expect(setUp('discord', plain.token)).rejects.toThrow('Discord needs Message Content Intent')
  const away = telegram.newBot()
  // Troubles are used up one by one, so this single 502 fails the next call and the same token
  // works further down.
  away.trouble('getMe', 502)
  await expect(setUp('telegram', away.token)).rejects.toThrow("Couldn't reach Telegram.")
  // After all four failures no channel is configured and no bot is on record.
  expect([await ask.listChannels(), settings.channelBots()]).toMatchObject([
    [
      { id: 'telegram', configured: false, fields: [{ key: 'token', type: 'secret', required: true }] },
      { id: 'discord', configured: false },
    ],
    {},
  ])

  // Both start at once, and the second has a space before the token: it must still be recognised
  // as the same bot.
  const both = await Promise.allSettled([setUp('telegram', away.token, 'just-me'), setUp('telegram', ` ${away.token}`)])
  // The access is "just me" while the policy is `pairing`, because nobody is allowed yet.
  expect(both).toMatchObject([
    { value: { name: 'Pip', running: true, mine: true, access: 'just-me', dmPolicy: 'pairing' } },
    { reason: { message: expect.stringContaining('being set up already') } },
  ])
  // Once the bot is set up, the refusal tells whether it is this companion's own or another's.
  await expect(setUp('telegram', away.token)).rejects.toThrow('"Pip", which already answers for this companion')
  await expect(setUp('telegram', away.token, 'open', await newCompanion())).rejects.toThrow('for another companion')
  // The token must not turn up in a setup's result, in the records or in the list for the page.
  expect(JSON.stringify([both, settings.channelBots(), await ask.listChannelAccounts('telegram', wren)])).not.toContain(
    away.token,
  )
  expect(await ask.getPresenceChannels(wren)).toMatchObject({ configured: 1, running: 1, problems: 0 })
})

test('a bot without a name is called what the platform calls it', async () => {
  const { ask, telegram, discord, wren } = await channelsFixture()
  const bots = { telegram: telegram.newBot('otter_bot'), discord: discord.newBot() }
  // Sets up with an empty name, so the name that comes back has to be the platform's.
  const nameOf = async (channelId: ChannelId) => {
    const input = { channelId, agentId: wren, name: '', access: 'open' as const }
    return (await ask.setupChannel({ ...input, config: { token: bots[channelId].token } })).name
  }
  expect([await nameOf('telegram'), await nameOf('discord')]).toEqual(['otter_bot', 'wren'])
})

// Follows one bot through a wrong token, a revoked one and a renewed one; the account id has to
// stay the same throughout.
test('a bot that gets a new token, since the old one was revoked, keeps its chats and its people', async () => {
  const { ask, setUp, listed, approve, telegram, wren } = await channelsFixture()
  const bot = telegram.newBot()
  const { accountId } = await setUp('telegram', bot.token, 'pairing')
  bot.write(ana, 'Hello')
  await approve('telegram', ana)
  // A group chat, which must outlast the change of token just as Ana's approval does.
  bot.write(ana, `/hi${say('Hello all')}`, { group: -5 })
  await soon(() => bot.textsIn(-5)).toEqual(['Hello all'])

  const wrong = { channelId: 'telegram', agentId: wren, name: 'Pop', access: 'pairing' } as const
  // The right bot id with a wrong secret: it points at the existing bot, which must keep its name
  // and go on running.
  const refused = ask.setupChannel({ ...wrong, config: { token: `${bot.id}:wrong` } })
  await expect(refused).rejects.toThrow("Telegram didn't accept that token.")
  expect(await listed('telegram', accountId)).toMatchObject({ name: 'Pip', running: true, problem: null })
  bot.renewToken()
  // The bot is stopped and started so that it has to sign in again with the token on record, which
  // is the revoked one.
  await ask.setChannelAccountRunning('telegram', accountId, false, wren)
  await expect(ask.setChannelAccountRunning('telegram', accountId, true, wren)).rejects.toThrow('refused the token')
  const reason = expect.stringContaining('use “Connect another bot” below')
  expect(await listed('telegram', accountId)).toMatchObject({ problem: { reason } })
  const renewed = { accountId, running: true, problem: null, access: 'pairing' }
  // Setting up with the new token repairs the old account instead of adding one. "Just me" is
  // asked for, yet the access stays `pairing`.
  expect(await setUp('telegram', bot.token, 'just-me')).toMatchObject(renewed)
  expect(await ask.listChannelAccounts('telegram', wren)).toHaveLength(1)
  // Bo gets an answer in the same group, so the chat still leads to the companion.
  bot.write(bo, `/hi${say('Hello Bo')}`, { group: -5 })
  await soon(() => bot.textsIn(-5)).toEqual(['Hello all', 'Hello Bo'])
  // With a working token on record, another setup is a duplicate again and is refused.
  await expect(setUp('telegram', bot.token)).rejects.toThrow('already answers for this companion')
})

// Tries the three ways by which a bot could come to run for a fenced companion: setup, start and
// reassignment.
test('no bot is set going for a recovery copy, which it would reach with all its tools', async () => {
  const { ask, setUp, telegram, fences, wren, newCompanion } = await channelsFixture()
  const other = await newCompanion()
  const own = await setUp('telegram', telegram.newBot().token)
  // Belongs to another companion, so it can be moved to the fenced one below.
  const { accountId } = await setUp('telegram', telegram.newBot().token, 'open', other)
  fences.fenceAgentForRecovery(wren)
  fences.allowManualRecovery(wren)
  // Stopping is still permitted; it also leaves the bot off, so that starting it is a real
  // attempt.
  await ask.setChannelAccountRunning('telegram', own.accountId, false, wren)

  const { connection } = await ask.previewChannelBotReassign('telegram', accountId, wren)
  // Functions rather than promises, so each attempt begins in its own turn and its refusal is
  // awaited at once.
  for (const attempt of [
    () => setUp('telegram', telegram.newBot().token),
    () => ask.setChannelAccountRunning('telegram', own.accountId, true, wren),
    () => ask.reassignChannelBot({ channelId: 'telegram', accountId, fromAgentId: other, toAgentId: wren, connection }),
  ]) {
    await expect(attempt()).rejects.toThrow('Automatic turns are disabled for this recovery copy.')
  }
})

// Goes through the branches of `setChannelAccess` on one bot. The approvals are counted in the
// gateway's own file, since a list that looks right could still leave an old approval behind.
test('“just me” is the first person approved; who is taken off the list or disconnected is out at once', async () => {
  const { ask, setUp, listed, approve, telegram, wren, root } = await channelsFixture()
  const bot = telegram.newBot()
  const { accountId } = await setUp('telegram', bot.token, 'just-me')
  // Allowed people are kept as text, so the numeric ids are turned into strings for comparing.
  const [a, b] = [`${ana.id}`, `${bo.id}`]
  const approved = () =>
    JSON.parse(readFileSync(join(root, 'telegram/pairing.yaml'), 'utf8'))
      .approved.map(Object.values)
      .map(String)
  // Gives the policy, the allowed list and the number of approvals left, so ['pairing', [a], 1]
  // reads as one person on the list and one approval.
  const access = async (...args: [access: 'just-me' | 'pairing', allowed: string[]]) => {
    const { dmPolicy, allowedUsers } = await ask.setChannelAccess('telegram', accountId, ...args, wren)
    return [dmPolicy, allowedUsers, approved().length]
  }
  for (const person of [ana, bo, { id: 3, name: 'Cy' }]) bot.write(person, 'Hello')
  // The first approval puts Ana on the empty list, which turns the policy from `pairing` to
  // `allowlist`.
  await approve('telegram', ana)
  expect(await listed('telegram', accountId)).toMatchObject({ dmPolicy: 'allowlist', allowedUsers: [a], personId: a })
  await approve('telegram', bo)
  // Cy is the one still waiting, as Ana and Bo have been approved.
  await soon(() => ask.listPairings('telegram', wren)).toHaveLength(1)
  // The cast is for the type checker alone: it lets `code` be passed on without spelling out the
  // pairing's type.
  const [{ code }] = (await ask.listPairings('telegram', wren)) as [never]
  ask.declinePairing(code)
  const declined = ask.approvePairing({ channelId: 'telegram', accountId, code, agentId: wren })
  // A declined code is filtered out by `listPairings`, so approving it fails as if it had expired.
  await expect(declined).rejects.toThrow("isn't waiting on this bot")

  // Bo goes off the list [a, b], so his approval is revoked and Ana's is the one left.
  expect(await access('pairing', [a])).toEqual(['pairing', [a], 1])
  // Bo has to ask again, and this message must stay unanswered; the test looks for its words near
  // the end.
  bot.write(bo, say('To Bo'))
  await soon(() => ask.listPairings('telegram', wren)).toMatchObject([{ senderName: 'Bo' }])
  await approve('telegram', bo)
  // Bo was approved under `pairing` and isn't on the list, so nothing is "removed"; his approval
  // goes because he isn't allowed.
  expect(await access('just-me', [a])).toEqual(['allowlist', [a], 1])
  // On Telegram a private chat has the id of the person, so Ana's id names her chat too.
  await ask.removeChannelRoute('telegram', accountId, a, wren)
  // With Ana disconnected nobody is allowed, so the bot pairs again though its access is still
  // "just me".
  expect([await listed('telegram', accountId), approved()]).toMatchObject([
    { access: 'just-me', dmPolicy: 'pairing', personId: null },
    [],
  ])

  await access('pairing', [])
  bot.write(bo, 'Me again')
  await approve('telegram', bo)
  // The list is empty and Bo is the one person approved, so he is adopted: [] becomes [b].
  expect(await access('just-me', [])).toEqual(['allowlist', [b], 1])
  // Being adopted doesn't make Bo the person; that takes `nameOwnChat`, as the next step shows.
  expect(await listed('telegram', accountId)).toMatchObject({ personId: null })
  expect(await ask.nameOwnChat('telegram', accountId, b, wren)).toMatchObject({ allowedUsers: [b], personId: b })
  // Ana's chat was removed above, so it is no longer among the bot's routes.
  await expect(ask.nameOwnChat('telegram', accountId, a, wren)).rejects.toThrow('no longer connected')
  expect(bot.textsIn(b)).not.toContain('To Bo')
  // The file still parses, but holds no approvals in the expected shape. Bo would be removed,
  // which needs a revocation, so the change has to fail.
  writeFileSync(join(root, 'telegram/pairing.yaml'), '[]')
  await expect(access('pairing', [])).rejects.toThrow("couldn't read who has been approved")
})

test('who is disconnected on Discord is out at once, too, and nobody else is', async () => {
  const { ask, setUp, listed, approve, discord, wren } = await channelsFixture()
  const bot = discord.newBot()
  const { accountId } = await setUp('discord', bot.token, 'just-me')
  for (const person of [ana, bo]) bot.write(person, 'Hello')
  await soon(() => ask.listPairings('discord', wren)).toHaveLength(2)
  for (const person of [ana, bo]) await approve('discord', person)
  // Unlike on Telegram, a direct chat on Discord has an id of its own, so Bo must be found from
  // his chat.
  await ask.removeChannelRoute('discord', accountId, bot.directChat(bo), wren)
  // Ana stays on the list, so the policy remains `allowlist` instead of falling back to pairing.
  expect(await listed('discord', accountId)).toMatchObject({ dmPolicy: 'allowlist', allowedUsers: [`${ana.id}`] })
})

test('an approval that keeps coming back is reported', async () => {
  // The fixture writes a revoked approval back into the store, so revoking can't succeed.
  const { ask, setUp, approve, telegram, wren } = await channelsFixture({ fault: 'approval write-back' })
  const bot = telegram.newBot()
  const { accountId } = await setUp('telegram', bot.token, 'just-me')
  bot.write(ana, 'Hello')
  await approve('telegram', ana)
  // Ana is being removed, so she isn't adopted again. The pattern wants both halves: the setting
  // was saved, and the approval came back.
  await expect(ask.setChannelAccess('telegram', accountId, 'just-me', [], wren)).rejects.toThrow(
    /^The new setting was saved, but .* kept putting it back/,
  )
})

// Three bots are off after the restart for different reasons: stopped by the person, stopped for a
// recovery, and unable to reach Telegram.
test('a stopped bot stays off over a restart, and one without a network is tried again', async () => {
  const { ask, setUp, listed, restart, telegram, channels, clock, wren } = await channelsFixture()
  const [stopped, handedOver, away] = [telegram.newBot(), telegram.newBot(), telegram.newBot()]
  const ids: string[] = []
  // Set up one after another, so that the ids stand in the same order as the bots.
  for (const { token } of [stopped, handedOver, away]) ids.push((await setUp('telegram', token)).accountId)
  const running = () => Promise.all(ids.map(async id => (await listed('telegram', id))?.running))
  await ask.setChannelAccountRunning('telegram', ids[0]!, false, wren)
  await channels.setRecoveryBotRunning('telegram', ids[1]!, false)
  // Enough failures to outlast the start and the first retry; what is left over is cleared below.
  away.trouble('getMe', ...Array(20).fill(502))
  await restart()
  expect(await running()).toEqual([false, false, false])
  // The two that were stopped have no problem to show; the third has a reason and a next try 30
  // seconds away.
  expect(await Promise.all(ids.map(async id => (await listed('telegram', id))?.problem))).toEqual([
    null,
    null,
    { reason: expect.stringMatching(/^Couldn't reach Telegram/), nextTryAt: clock.now() + 30_000 },
  ])
  // No problem is counted yet: two bots are switched off, and the third is within the minute that
  // a start is given.
  expect(await ask.getPresenceChannels(wren)).toMatchObject({ configured: 3, running: 0, problems: 0 })

  clock.advance(30_000)
  // The second try has failed too, and the wait has doubled from 30 to 60 seconds.
  await soon(() => clock.waits).toContain(60_000)
  // Empties the queue of failures, so that the next try gets through.
  while (away.takeTrouble('getMe'));
  clock.advance(30_000)
  // Sixty seconds have passed since the start, so the grace is over, while the next try is still
  // 30 seconds off.
  expect(await ask.getPresenceChannels(wren)).toMatchObject({ problems: 1 })
  clock.advance(30_000)
  // The 60 seconds of the second wait are up, and the bot comes back without anyone starting it.
  await soon(running).toEqual([false, false, true])
  await ask.setChannelAccountRunning('telegram', ids[0]!, true, wren)
  await channels.setRecoveryBotRunning('telegram', ids[1]!, true)
  // A second restart shows that being switched on again is remembered as well.
  await restart()
  expect(await running()).toEqual([true, true, true])
})

// Brings six running bots into six different states, restarts once, and compares what became of
// each. The names in `ids` follow the order of the rows expected below.
test('at a start each bot is held, followed or left by its record', async () => {
  const { setUp, listed, restart, telegram, channels, settings, wren, newCompanion } = await channelsFixture()
  const { records } = channels.bots
  const other = await newCompanion('Other')
  const played = Array.from({ length: 6 }, () => telegram.newBot())
  const ids: string[] = []
  for (const { token } of played) ids.push((await setUp('telegram', token)).accountId)
  const [foreign, moving, unknown, rebound, split, orphan] = ids as [string, string, string, string, string, string]
  // Speaks to the gateway directly, so that its binding and the application's record can be made
  // to disagree.
  const tell = (type: string, account_id: string, agent_id: string, more = {}) =>
    channels.gatewayRequest(type, { channel_id: 'telegram', account_id, runtime: { agent_id }, ...more })
  records.change(foreign, { connection: 'cloud' })
  records.change(moving, { transfer: { fromAgentId: wren, toAgentId: other, stage: 'bind', startedAt: '' } })
  // Without a record, the bot is expected to run on for the companion that the gateway leads it
  // to.
  settings.forgetChannelBot(unknown)
  // Both are bound to the other companion. `split` also gets a chat that goes to the first one,
  // and that alone sets the two apart.
  for (const id of [rebound, split]) await tell('channel_account_bind', id, other)
  await tell('channel_route_update', split, wren, { chat_id: '1' })
  await tell('channel_account_bind', orphan, 'agent-gone')
  records.change(orphan, { agentId: 'agent-gone' })
  // A parked bot never gets as far as its platform.
  for (const bot of played.slice(0, 2)) bot.trouble('getMe', 502)
  await restart()

  const states = await Promise.all(
    ids.map(async id => [(await listed('telegram', id))?.running, records.get(id)?.wanted, records.get(id)?.agentId]),
  )
  // Each row gives running, wanted and owner. The foreign bot stays wanted, for its own
  // connection; the moving, split and orphaned ones are no longer wanted; the rebound one has
  // followed the gateway to its new companion.
  expect(states).toEqual([
    [false, true, wren],
    [false, false, wren],
    [true, true, wren],
    [true, true, other],
    [false, false, wren],
    [false, false, 'agent-gone'],
  ])
  // Both failures are still queued, which proves that neither parked bot called its platform
  // during the start.
  expect(played.slice(0, 2).map(bot => bot.takeTrouble('getMe'))).toEqual([502, 502])
  expect(await listed('telegram', foreign)).toMatchObject({ elsewhere: true, connectionLabel: 'Ruror Oviva' })
  expect(await listed('telegram', split)).toMatchObject({ conflict: true, enabled: false })
})

test('a bot isn’t held for a twin that the gateway has lost, also while the other channel can’t be read', async () => {
  const { setUp, listed, restart, refuse, telegram, channels } = await channelsFixture()
  const { records } = channels.bots
  const { accountId } = await setUp('telegram', telegram.newBot().token)
  // A copy of the record under another id has the same token fingerprint and is wanted too, which
  // makes it a twin for `wantedTwinsOf`. The gateway doesn't know this id.
  records.set('lost', { ...records.get(accountId)! })
  // One list request is refused, so the start has to manage with an incomplete picture of the
  // channels.
  refuse('channel_accounts_list', 1)
  await restart()
  const isRunning = async () => (await listed('telegram', accountId))?.running
  await expect.poll(isRunning).toBe(true)
  // The bot must also still be wanted, or it would stay off at the next start.
  expect(records.get(accountId)?.wanted).toBe(true)
})

test('only its own companion changes a bot; a deleted companion’s goes off and can be removed', async () => {
  const { ask, setUp, listed, telegram, channels, live, wren, newCompanion } = await channelsFixture()
  const other = await newCompanion('Other')
  const bot = telegram.newBot()
  const { accountId } = await setUp('telegram', bot.token, 'open', other)
  // The action's own words end the sentence of `assertBotOwnedBy`, hence "be removed" in the
  // message.
  await expect(ask.removeChannelAccount('telegram', accountId, wren)).rejects.toThrow(
    "so it can't be removed from here",
  )
  await expect(ask.claimChannelBot('telegram', accountId, wren)).rejects.toThrow('Reassign it instead')
  // While the companion exists, its bot isn't free to be removed as an unassigned one. The same
  // call succeeds after the deletion.
  await expect(ask.removeUnassignedChannelBot('telegram', accountId)).rejects.toThrow('belongs to a companion')
  // The answer names bots of other companions too, since it tells whom each bot belongs and leads
  // to.
  expect(await channels.audienceChannelBindings(wren)).toEqual([
    { ownerAgentId: other, boundAgentId: other, here: true },
  ])

  await (await live.connection.ensureClient()).agents.delete(other)
  expect(await channels.stopBotsForAgent(other)).toEqual({ stopped: [accountId], failed: [] })
  expect(await listed('telegram', accountId)).toMatchObject({ running: false, enabled: false })
  // The record outlives the companion and still holds the token, so the bot must be removed before
  // it can be set up again.
  await expect(setUp('telegram', bot.token)).rejects.toThrow('whose companion was deleted. Remove it first')
  await ask.removeUnassignedChannelBot('telegram', accountId)
  expect(await setUp('telegram', bot.token)).toMatchObject({ running: true })
})

test('a bot without an owner is adopted by the companion it answers for, or claimed', async () => {
  const { ask, setUp, listed, telegram, channels, settings, recovery, wren, newCompanion } = await channelsFixture()
  const other = await newCompanion('Other')
  const { accountId } = await setUp('telegram', telegram.newBot().token)
  // Lets the work that the setup set off come to an end before the record is dropped.
  await channels.whenSettled()
  settings.forgetChannelBot(accountId)
  // The gateway still leads the bot to the first companion, so an owner other than that one would
  // leave binding and record apart.
  await expect(ask.claimChannelBot('telegram', accountId, other)).rejects.toThrow('split it in two')
  await expect(ask.removeUnassignedChannelBot('telegram', accountId)).rejects.toThrow('answers for another companion')
  // During a recovery operation the adoption is refused and the list is still shown, with the bot
  // claimable. The next listing adopts it.
  const duringRecovery = await recovery.recoveryOperation(() => listed('telegram', accountId))
  expect([duringRecovery, await listed('telegram', accountId)]).toMatchObject([{ claimable: true }, { mine: true }])

  settings.forgetChannelBot(accountId)
  const route = { channel_id: 'telegram', account_id: accountId, chat_id: '7', runtime: { agent_id: other } }
  // One chat that goes to another companion is enough to keep `adoptBoundBot` from adopting, so
  // the bot stays unclaimed.
  await channels.gatewayRequest('channel_route_update', route)
  expect(await listed('telegram', accountId)).toMatchObject({ unclaimed: true })
  await expect(ask.claimChannelBot('telegram', accountId, wren)).rejects.toThrow(
    'has a chat going to another companion',
  )
  await expect(ask.removeChannelRoute('telegram', accountId, '7', wren)).rejects.toThrow("isn't assigned")
  // The companion that the chat goes to may remove it, although the bot has no owner.
  await ask.removeChannelRoute('telegram', accountId, '7', other)
  // With the stray chat gone the claim succeeds, and it leaves the bot switched off until someone
  // starts it.
  expect(await ask.claimChannelBot('telegram', accountId, wren)).toMatchObject({
    mine: true,
    running: false,
    enabled: false,
  })
})

test('a move takes the chats along; one that is cut off is held until it is finished or undone', async () => {
  const { ask, setUp, listed, refuse, telegram, channels, wren, newCompanion } = await channelsFixture()
  const other = await newCompanion('Other')
  const bot = telegram.newBot()
  const { accountId } = await setUp('telegram', bot.token)
  for (const person of [ana, bo]) bot.write(person, say('Hello'))
  await soon(() => bot.sent).toHaveLength(2)
  // Counts the chats of the first and of the second companion, so [0, 2] means that both have
  // moved.
  const chats = () => Promise.all([wren, other].map(async id => (await channels.inspectChannelRoutes(id)).length))
  const move = (fromAgentId: string, toAgentId: string) =>
    ask.reassignChannelBot({ channelId: 'telegram', accountId, fromAgentId, toAgentId, connection: 'local' })

  const preview = await ask.previewChannelBotReassign('telegram', accountId, other)
  expect(preview).toMatchObject({ fromAgentId: wren, movingRoutes: 2, resetChats: 0, running: true })
  // The sender's idea of the owner must still hold, so a move based on an outdated preview is
  // refused.
  await expect(move('agent-earlier', other)).rejects.toThrow('has changed since you were shown that')
  expect([await move(wren, other), await chats()]).toMatchObject([{ mine: true, running: true }, [0, 2]])

  // Undo comes first because it leaves the bot with the other companion, so the second round can
  // cut off the very same move and finish it.
  for (const [action, ends] of [
    ['undo', [0, 2]],
    ['finish', [2, 0]],
  ] as const) {
    // Refuses one route update out of two, so one chat moves and the other stays: [1, 1].
    refuse('channel_route_update', 1)
    await expect(move(other, wren)).rejects.toThrow('Refused.')
    const unfinishedMove = { fromAgentId: other, toAgentId: wren }
    expect([await listed('telegram', accountId), await chats()]).toMatchObject([
      { running: false, unfinishedMove },
      [1, 1],
    ])
    await expect(ask.setChannelAccountRunning('telegram', accountId, true, wren)).rejects.toThrow("move didn't finish")
    const settled = await ask.resumeChannelBotMove('telegram', accountId, action)
    // Settling the move doesn't start the bot; it is switched on by hand after the loop.
    expect([settled, await chats()]).toMatchObject([{ mine: true, running: false, unfinishedMove: null }, ends])
  }

  await ask.setChannelAccountRunning('telegram', accountId, true, wren)
  await ask.nameOwnChat('telegram', accountId, `${ana.id}`, wren)
  // Two topics of one group, each with its own message and answer; with the two earlier answers
  // that makes four.
  for (const topic of [1, 2]) bot.write(ana, `/hi${say('Hi')}`, { group: -5, topic })
  await soon(() => bot.sent).toHaveLength(4)
  await expect(move(wren, other)).rejects.toThrow('This bot is in a Telegram group that uses topics')
  await expect(ask.removeChannelRoute('telegram', accountId, '-5', wren)).rejects.toThrow('This group uses topics')
  // The refusal has to come before the bot is stopped for the move, so it is still running.
  expect(await listed('telegram', accountId)).toMatchObject({ running: true })
})
