/*
 * Types slash commands into a store whose main process answers as each test scripts it. The tests
 * then check four places: the calls made to the bridge, the state of the chat, the messages sent
 * and the text left in the composer. Where timing matters, `runCommand` returns a promise that the
 * test holds, so the chat can be examined mid-command before `done.resolve` and `settled` let the
 * rest follow.
 */
import { expect, test } from 'vitest'
import type { CommandResult } from '../../../bridge/requests/commands.ts'
import { samplePage, sampleSettings } from '../fixture/bridge.ts'
import { chatting, ready } from '../fixture/chatting.ts'
import { settled } from '../fixture/store.ts'

/**
 * Stands for a command that worked, ended and had nothing to say. `change` is spread last, so a
 * test names only the fields in which its outcome differs.
 */
const result = (change: Partial<CommandResult> = {}): CommandResult => ({
  output: '',
  success: true,
  startedTurn: false,
  turnFinished: true,
  uncertain: false,
  ...change,
})

test('a command works in the open chat, and what was queued goes after it', async () => {
  const { get, write, calls, chat, sent, replies } = await chatting()
  const done = Promise.withResolvers<CommandResult>()
  // Stays open until `done.resolve` below, so everything up to there meets a chat that is still
  // running.
  replies.runCommand = () => done.promise
  // A page that says otherwise is out of date.
  replies.loadHistory = () => samplePage()
  await write('/Compact now')
  // The name arrives in lower case and the rest of the line as its argument: `/Compact now` gives
  // `compact` and `now`.
  expect(calls('runCommand')).toEqual([['c1', 'compact', 'now']])
  expect(chat()).toMatchObject({ running: true, activity: 'Running /compact' })
  await write('one', 'two')
  await get().compactConversation('c1')
  expect(get().notice).toBe("The agent is still working. Try the command when it's done.")
  // Counted just before the command ends, so `pages + 1` proves one reading of the history after
  // it, whatever was read earlier.
  const pages = calls('loadHistory').length
  done.resolve(result({ output: 'Summarised.' }))
  await settled()
  expect(calls('loadHistory')).toHaveLength(pages + 1)
  expect(get().notice).toEqual({ done: 'Summarised.' })
  // Only `one` goes: sending it sets the chat running again, and `two` waits behind it.
  expect(sent()).toEqual(['c1: one'])
})

test.each([
  ['may still run', result({ uncertain: true }), false, 'error'],
  ['was stopped', result({ success: false, output: '/doctor was stopped.' }), true, 'stopped'],
])('a command that %s leaves the queue to the person', async (_, outcome, stops, queuePauseReason) => {
  const { get, write, chat, sent, replies } = await chatting()
  const done = Promise.withResolvers<CommandResult>()
  replies.runCommand = () => done.promise
  await write('/doctor', 'one')
  // Stop has to come before the reply, because `run` looks at `stopRequested` once the result is
  // there.
  if (stops) await get().stop()
  done.resolve(outcome)
  await settled()
  expect(chat()).toMatchObject({ running: false, stopRequested: false, queuePauseReason })
  if (stops) expect(get().notice).toBeNull()
  expect(sent()).toEqual([])
})

// Changing the companion fails the `current` check but not `sameOne`: the notice is skipped, while
// the chat is still reset and its queue flushed.
test('a command that ends after the companion was changed is silent, and its queue goes on', async () => {
  const { get, write, chat, calls, sent, replies } = await chatting()
  const done = Promise.withResolvers<CommandResult>()
  replies.runCommand = () => done.promise
  await write('/dream', 'one')
  await get().selectAgent('bert')
  done.resolve(result({ output: 'Dreamt.' }))
  await settled()
  expect(get().notice).toBeNull()
  // This is the activity of the queued message, which has taken the place of `Running /dream`.
  expect(chat().activity).toBe('Starting')
  expect(sent()).toEqual(['c1: one'])
  expect(calls('sendMessage')[0]?.[0].agentId).toBe('anna')
})

test('a refused command is back in its composer, unless something new stands there', async () => {
  const { get, write, replies, chat, connection } = await chatting()
  replies.runCommand = () => Promise.reject(new Error('Busy.'))
  await write('/init')
  expect(get()).toMatchObject({ notice: 'Busy.', drafts: { c1: '/init' } })
  expect(chat().running).toBe(false)
  // The draft is written while the command is underway, so the composer is no longer empty when
  // the refusal arrives, and `/init` is dropped instead of replacing it.
  replies.runCommand = () => {
    get().setDraft('new words')
    return Promise.reject(new Error('Busy.'))
  }
  await write('/init')
  expect(get().drafts).toEqual({ c1: 'new words' })

  // With no chat open, the command goes to the main chat, so its text returns to the composer of
  // `main:anna` and not to `new:anna`, where it was typed.
  get().openChat(null)
  replies.runCommand = async () => {
    await connection('lost')
    throw new Error('Gone.')
  }
  await write('/doctor sleeps badly')
  expect(get().activeId).toBe('main:anna')
  expect(get().drafts['main:anna']).toBe('/doctor sleeps badly')
})

test('what cannot be done as typed stays in the composer', async () => {
  const { get, write, calls, sent, change, emit, replies, execution } = await chatting()
  // The draft must equal the whole line afterwards: a refusal in `enterCommand` comes before
  // anything clears the composer.
  const tryLine = async (line: string) => {
    await write(line)
    expect(get().drafts).toEqual({ c1: line })
    return get().notice
  }
  expect(await tryLine('/remember')).toBe('Type what to remember after /remember.')
  expect(await tryLine('/nope')).toContain('Check the spelling, or look in Settings → Mods')
  replies.listChatCommands = () => Promise.reject(new Error('No status.'))
  // The failed listing is stored with its error instead of being thrown, which changes what the
  // next unknown name is told.
  await get().loadChatCommands('c1')
  expect(await tryLine('/nope')).toContain("Tallowmere couldn't ask the runtime what's loaded just now.")

  const held = 'Commands cannot run while delivery is held. Your draft is kept here.'
  await execution({ requiresDestination: true })
  expect(await tryLine('/recompile')).toBe(held)
  emit({ type: 'settings.updated', settings: { ...sampleSettings(), theme: 'dark' } })
  change({ stopRequested: true })
  // Even `/new`, which asks nothing of the bridge, is refused, since the hold is tested before the
  // command is looked up.
  expect(await tryLine('/new')).toBe(held)
  expect(calls('runCommand')).toEqual([])
  expect(sent()).toEqual([])
})

test('on Ruror Oviva the prompt is refreshed even where a destination is missing or the owner’s', async () => {
  const cloud = sampleSettings({ backend: 'cloud' })
  const { write, calls, execution } = await chatting({
    getSettings: () => cloud,
    updateSettings: () => cloud,
    getConnection: () => ({ ...ready, backend: 'cloud' }),
    runCommand: () => result(),
  })
  // `/recompile` has to pass two checks here, the missing destination in `enterCommand` and the
  // owner's place in `run`. `/compact` fails at the first.
  await execution({ requiresDestination: true, followsOwner: true })
  await write('/recompile')
  await write('/compact')
  expect(calls('runCommand')).toEqual([['c1', 'recompile', '']])
  // Now only the owner's place stands in the way, and that alone keeps `/compact` from the bridge:
  // the count stays at 1.
  await execution({ revision: 10, followsOwner: true })
  await write('/compact')
  expect(calls('runCommand')).toHaveLength(1)
})

test('commands that are messages, and messages that look like commands', async () => {
  const { get, write, finish, store, sent } = await chatting()
  await write('/remember the milk')
  await finish()
  // An attachment makes the same text an ordinary message, so `/compact` is sent and not run.
  store.setState({ attachments: { c1: [{ kind: 'text', name: 'a.md', text: 'a' }] } })
  await write('/compact')
  expect(sent()).toEqual(['c1: Please remember this and save it to your memory: the milk', 'c1: /compact'])
  await finish()
  await write('/new and more')
  expect(get().activeId).toBeNull()
  // The words behind `/new` are left as a draft of the new chat and are not sent.
  expect(get().drafts).toEqual({ 'new:anna': 'and more' })
})

test('a command without a chat works in the main chat, and that opens', async () => {
  const { get, write, calls, store, replies } = await chatting()
  const done = Promise.withResolvers<CommandResult>()
  replies.runCommand = () => done.promise
  get().openChat(null)
  store.setState({ chats: {} })
  await write('/reload')
  expect(get()).toMatchObject({ activeId: 'main:anna', chats: { 'main:anna': { running: true, loaded: true } } })
  // Taken before the reply, so that the one listing more is what `/reload` causes when it ends.
  const lists = calls('listChatCommands').length
  done.resolve(result())
  await settled()
  expect(calls('runCommand')).toEqual([['main:anna', 'reload', '']])
  expect(calls('listChatCommands')).toHaveLength(lists + 1)
})

test('a mod’s command runs as its chat offers it', async () => {
  const { get, write, calls } = await chatting({
    listChatCommands: conversationId => ({
      agentId: 'anna',
      conversationId,
      commands: [{ id: 'review', description: '', argument: null, source: 'mod' }],
      error: null,
    }),
    runChatCommand: () => result({ startedTurn: true }),
  })
  await write('/review all of it')
  expect(calls('runChatCommand')).toEqual([['c1', 'review', 'all of it']])
  expect(get().notice).toEqual({ done: '/review asked your companion, and the reply has finished.' })
})
