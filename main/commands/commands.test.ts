/*
 * Runs slash commands through Commands against a runtime with the fixture's mods, and in one test
 * against a cloud service that can be told how to answer. Most tests start a command without
 * awaiting it, wait until its run is registered in live.commandRuns, and then disturb it by a
 * second command, a lost connection, a stop or an approval. They check what the command resolves
 * to and whether the chat takes another one afterwards. One test builds a CommandRun itself, to
 * lose the connection at an exact moment.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, test, vi } from 'vitest'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { eventually } from '../../platform/eventually.fixture.ts'
import { loadHistory } from '../chat/history/history.ts'
import { cloudRoad } from '../chat/road.fixture.ts'
import { stopTurn } from '../chat/turn/stop-turn.ts'
import { respondApproval } from '../chat/turn/turn-approvals.ts'
import { runtimeScope } from '../live/runtime-scope.ts'
import { CommandRun } from './command-run.ts'
import { commandsFixture, quickClock } from './commands.fixture.ts'
import { Commands } from './commands.ts'

// The log is silenced but stays a spy, since one test waits for a line in it. Vitest calls the
// returned function after the test, which puts the real log back.
beforeEach(() => {
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  return () => log.mockRestore()
})

/**
 * The two differ in startedTurn alone: here the command ended without a reply of the companion,
 * below it set one off and that reply ended too.
 */
const DONE = { success: true, startedTurn: false, turnFinished: true, uncertain: false }
const ANSWERED = { success: true, startedTurn: true, turnFinished: true, uncertain: false }

test('a chat has the commands of its mods, and one that fails says why', async () => {
  const { commands, newCompanion, live } = await commandsFixture()
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const list = { agentId, conversationId: chatId, error: null }
  expect(await commands.listChatCommands(chatId)).toEqual({
    ...list,
    commands: [
      { id: 'break', description: '', argument: null, source: 'mod' },
      { id: 'roll', description: 'Rolls dice', argument: '[sides]', source: 'mod' },
      { id: 'tell', description: '', argument: null, source: 'mod' },
      { id: 'wait', description: '', argument: null, source: 'mod' },
    ],
  })
  // The spaces around the 6 are trimmed before sending, so the mod's text ends in a plain 6.
  expect(await commands.runChatCommand(chatId, 'roll', ' 6 ')).toEqual({ ...DONE, output: 'Rolled a 6' })
  // A mod that throws has still ended, so this is a result with success false, not a rejection,
  // and the chat isn't held.
  expect(await commands.runChatCommand(chatId, 'break', '')).toEqual({ ...DONE, output: 'It broke.', success: false })
  // A command that the runtime doesn't list is refused before anything is sent, so the promise
  // rejects instead of giving a result.
  await expect(commands.runChatCommand(chatId, 'fly', '')).rejects.toThrow("doesn't have a /fly command")
  // The count of running commands has to come back down after a rejection as well, or the chat
  // would read as running for good.
  expect(live.commandsRunning.size).toBe(0)
})

test('one that takes too long holds its chat alone, until its end comes after all', async () => {
  // At 200 times the speed, the limit of 60,000 ms for a mod's command is over in 300 ms.
  const { commands, newCompanion, newChat, folder, live } = await commandsFixture(quickClock(200))
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const file = join(folder, 'now')
  const waiting = commands.runChatCommand(chatId, 'wait', file)
  // The run is registered after the slot has been taken, so from here on a second command is sure
  // to find the chat busy.
  await eventually(() => expect(live.commandRuns.has(chatId)).toBe(true))
  expect(await loadHistory(live, chatId, 10)).toMatchObject({ running: true })
  await expect(commands.runChatCommand(chatId, 'roll', '')).rejects.toThrow(
    'A command is already running in this chat.',
  )
  expect(await waiting).toEqual({
    output: "/wait didn't finish in time. It may still be running in the runtime.",
    success: false,
    startedTurn: false,
    turnFinished: false,
    uncertain: true,
  })
  // The slot is no longer in flight but held, which is why the message differs from the one above.
  await expect(commands.runChatCommand(chatId, 'roll', '')).rejects.toThrow('A command in this chat stopped answering')
  // The conversation is part of the slot's key, so another chat of the same companion isn't held
  // along with this one.
  const other = await newChat(agentId)
  expect(await commands.runChatCommand(other, 'roll', '20')).toMatchObject({ output: 'Rolled a 20' })

  // The file ends the mod's loop. The log line is written after the hold has been lifted, so once
  // it is there the next command can be run without trying repeatedly.
  writeFileSync(file, '')
  await eventually(() => expect(console.log).toHaveBeenCalledWith(expect.stringContaining('/wait finished after')))
  expect(await commands.runChatCommand(chatId, 'roll', '2')).toMatchObject({ output: 'Rolled a 2' })
})

test('a lost connection leaves it open how a command ended, which is then heard on the next one', async () => {
  const { commands, newCompanion, send, live, folder } = await commandsFixture()
  const chatId = mainChatId(await newCompanion())
  const file = join(folder, 'now')
  const waiting = commands.runChatCommand(chatId, 'wait', file)
  await eventually(() => expect(live.commandRuns.has(chatId)).toBe(true))
  // The observer is set up as soon as the command has resolved, and the file is written only after
  // a sync_response was seen. Otherwise the command could end before the new connection hears of
  // this chat.
  const isFollowedAgain = waiting.then(
    () =>
      new Promise(resolve =>
        live.control.observeControlFrames(({ type }) => type === 'sync_response' && resolve(type)),
      ),
  )
  // The connection is lost through another companion's chat, yet it cuts off the command here,
  // because both chats share it.
  await send(await newCompanion('Robin'), '!drop')
  expect(await waiting).toMatchObject({ uncertain: true, output: expect.stringContaining('went away while /wait') })
  await expect(commands.runChatCommand(chatId, 'roll', '')).rejects.toThrow('stopped answering')
  await isFollowedAgain
  writeFileSync(file, '')
  // Attempts are rejected while the chat is still held, so this tries until the late end has been
  // heard.
  await eventually(async () => expect(await commands.runChatCommand(chatId, 'roll', '4')).toMatchObject(DONE))
})

test.each(['reconnects', 'crashes'])(
  'when the runtime %s, what waits ends, and the next one frees the chat',
  async how => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const { commands, newCompanion, live, runtimes } = await commandsFixture()
    const chatId = mainChatId(await newCompanion())
    // No file of this name is expected, so the command doesn't end by itself and what ends the
    // waiting is the lost runtime.
    const waiting = commands.runChatCommand(chatId, 'wait', '/never')
    await eventually(() => expect(live.commandRuns.has(chatId)).toBe(true))
    if (how === 'reconnects') void live.connection.reconnect()
    else process.kill((await runtimes())[0]!.pid, 'SIGKILL')
    expect(await waiting).toMatchObject({ uncertain: true, output: expect.stringContaining('It may still have run.') })
    await expect(commands.runChatCommand(chatId, 'roll', '')).rejects.toThrow()
    // Neither the new connection nor the end of the hold comes at a known moment, so a rejected
    // attempt is made again.
    const next = await eventually(() => commands.runChatCommand(chatId, 'roll', '4'))
    expect(next).toEqual({ ...DONE, output: 'Rolled a 4' })
  },
)

test('Stop ends the reply that a command has set off', async () => {
  const { commands, newCompanion, live, road, eventsOf } = await commandsFixture()
  const chatId = mainChatId(await newCompanion())
  // The mod turns '; ' into a line break, so the prompt has two lines: '!say Well.' and '!silent'.
  const telling = commands.runChatCommand(chatId, 'tell', '!say Well.; !silent')
  await eventually(() => expect(live.commandRuns.has(chatId)).toBe(true))
  await eventually(() => expect(eventsOf('turn.activity').at(-1)?.activity).toBe('Working on /tell'))
  expect(eventsOf('conversation.execution').at(-1)?.state.controls).toEqual({ stop: 'available' })
  await stopTurn(road, chatId)
  // Stop cuts off the reply, not the command that set it off, so the result is still a success
  // with a finished turn.
  expect(await telling).toEqual({ ...ANSWERED, output: 'Running /tell...' })
  expect(await live.running.isAtWork()).toBe(false)
})

test('a reply that a command sets off is followed to its end, and the person is asked meanwhile', async () => {
  const { commands, newCompanion, live, road, event, eventsOf, events } = await commandsFixture(quickClock(100))
  const chatId = mainChatId(await newCompanion())
  const telling = commands.runChatCommand(chatId, 'tell', '!ask Write {"path":"a"} => Done; !say Saved.')
  await event(({ type }) => type === 'approval.requested')
  const { request } = eventsOf('approval.requested')[0]!
  expect(request).toMatchObject({ toolName: 'Write', input: { path: 'a' } })
  // History gives the open request too, so a chat that is loaded in the meantime can show it.
  expect(await loadHistory(live, chatId, 10)).toMatchObject({ running: true, approvals: [request] })
  await event(event => event.type === 'turn.activity' && event.activity === 'Waiting for your approval')
  respondApproval(road, chatId, request.requestId, { behavior: 'allow' })
  expect(await telling).toEqual({ ...ANSWERED, output: 'Running /tell...' })
  expect(eventsOf('approval.resolved')).toEqual([
    { type: 'approval.resolved', conversationId: chatId, requestId: request.requestId },
  ])
  // The reply belongs to the command, so it isn't announced as a turn of its own.
  expect(events.filter(({ type }) => type === 'turn.started')).toEqual([])
  const { rows, running } = await loadHistory(live, chatId, 10)
  expect([running, rows.at(-1)]).toMatchObject([false, { kind: 'assistant', text: 'Saved.' }])

  // These two are built in and expected to start a reply, unlike the mod's command above. Their
  // limit of 15 minutes is 9 seconds on this clock.
  for (const command of ['doctor', 'init'] as const) {
    expect(await commands.runCommand(chatId, command, '!pause 300\n!say Fine.')).toMatchObject(ANSWERED)
    expect((await loadHistory(live, chatId, 10)).rows.at(-1)).toMatchObject({ text: 'Fine.' })
  }
})

test('a connection lost after the end of a command leaves open only what became of its reply', async () => {
  const { newCompanion, live } = await commandsFixture()
  const agentId = await newCompanion()
  // Goes round Commands, so there is no slot, no admission and no uncertain field in the result.
  // The client is declared further down, which works because end is first called after it has been
  // set.
  const end = (id: string, args = '') => {
    const connection = new AbortController()
    const run = new CommandRun({
      client,
      scope: runtimeScope(mainChatId(agentId), agentId),
      command: { id, args, isMod: id === 'roll' },
      startsReply: id === 'doctor',
      timeoutMs: 5000,
      signal: connection.signal,
      clock: live.clock,
      async isIdle() {
        // The connection is lost just when the run asks whether the chat is idle, and the answer
        // is still yes.
        connection.abort()
        return true
      },
      sending() {},
      approvalRequested() {},
      approvalResolved() {},
      activity() {},
    })
    return run.run()
  }
  const client = await live.connection.ensureClient().then(() => live.control.connect())
  // No reply was started, so there is nothing left to follow and the lost connection changes
  // nothing.
  expect(await end('roll', '6')).toEqual({
    output: 'Rolled a 6',
    success: true,
    startedTurn: false,
    turnFinished: true,
  })
  // The command itself succeeded, but nobody heard the end of its reply, so only turnFinished is
  // false.
  expect(await end('doctor', '!say Fine.')).toMatchObject({ success: true, startedTurn: true, turnFinished: false })
})

test('nothing is sent while the chat works, or with arguments that would be misread', async () => {
  const { commands, newCompanion, send, finished, fences, say, live } = await commandsFixture()
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  // The pause keeps the companion at work while the command below is tried.
  await send(agentId, '!pause 400\n!say Hello.')
  await expect(commands.runCommand(chatId, 'compact', '')).rejects.toThrow('This chat is still working.')
  await finished(chatId)
  // Plain words are refused, and so is '-ityped', where the text is joined to the flag. With a
  // space between them, as in '-i tidy' below, it passes.
  for (const args of ['tidy the notes', '-ityped']) {
    await expect(commands.runCommand(chatId, 'dream', args)).rejects.toThrow('/dream takes no plain-text focus.')
  }
  for (const args of ['--instruction tidy', '--instructions=tidy', '-i tidy', '-- tidy']) {
    expect(await commands.runCommand(chatId, 'dream', args)).toMatchObject({ success: true })
  }
  await expect(commands.runCommand(chatId, 'recompile', 'now')).rejects.toThrow('/recompile takes no arguments.')
  await say(agentId, '!usage 5000 20\n!say Hello.')
  expect(live.usageByConversation.get(chatId)?.contextTokens).toBeGreaterThan(5000)
  // Blank arguments are trimmed to nothing before the check, so they pass where 'now' was refused.
  expect(await commands.runCommand(chatId, 'recompile', '  ')).toMatchObject({
    ...DONE,
    output: expect.stringContaining('evicts the prompt cache'),
  })
  // The count from before the recompile no longer describes the prompt, so it is cleared instead
  // of kept.
  expect(live.usageByConversation.get(chatId)?.contextTokens).toBeNull()
  fences.fenceAgentForRecovery(agentId)
  await expect(commands.runCommand(chatId, 'compact', '')).rejects.toThrow('fenced for recovery')

  // With a manual-only copy the person may chat, but no command hands it tools.
  fences.allowManualRecovery(agentId)
  for (const id of ['doctor', 'init', 'dream'] as const) {
    await expect(commands.runCommand(chatId, id, '')).rejects.toThrow('Tools are disabled')
  }
  await expect(commands.runChatCommand(chatId, 'tell', '!say Hi.')).rejects.toThrow('Tools are disabled')
  // Compacting needs no tools, so it passes where the commands above are refused.
  expect(await commands.runCommand(chatId, 'compact', '')).toMatchObject({ success: true })
})

test('on Ruror Oviva a prompt is built anew only when the service says that nobody works in the chat', async () => {
  const { cloud, newCompanion, say, road } = await cloudRoad()
  const commands = new Commands(road)
  const agentId = await newCompanion()
  const chatId = mainChatId(agentId)
  const recompile = () => commands.runCommand(chatId, 'recompile', '')
  // Recompiling comes first on purpose: at this point nothing has been said in the chat, and
  // compact is still refused.
  expect(await recompile()).toMatchObject(DONE)
  // The others run only where the chat is known to run.
  await expect(commands.runCommand(chatId, 'compact', '')).rejects.toThrow('not confirmed on this desktop')
  // The message makes the chat run here, after which compact is let through. That may take a
  // moment, hence the repeated tries.
  await say(agentId, '!say Hello.')
  await eventually(async () => expect(await commands.runCommand(chatId, 'compact', '')).toMatchObject(DONE))

  cloud.fail('GET /v1/agents/*/runtime-status', { status: 503, detail: 'Not now.' }, 1)
  // A failed status request refuses the command with the service's own message. Not knowing counts
  // as not idle.
  await expect(recompile()).rejects.toThrow('Not now.')
  // Each of these signs is set by itself, to show that one is enough to refuse.
  for (const evidence of [{ state: 'ACTIVE' }, { active_run_ids: ['run-1'] }, { has_conflicting_listeners: true }]) {
    cloud.setRuntimeStatus(agentId, 'default', evidence)
    await expect(recompile()).rejects.toThrow('Letta has not confirmed this exact Cloud conversation is idle.')
  }
})
