/*
 * Checks what happens to a written message between the composer and the main process, through a
 * whole store with a fake bridge. Tests replace single replies, often with a promise they hold
 * open, so that the person can move, write or lose the connection before the answer comes. They
 * then compare the requests made with the drafts, queues and rows that are left. A text has to end
 * up in just the right one of these.
 */
import { expect, test } from 'vitest'
import type { Attachment, ConversationSummary } from '../../../bridge/records/chat.ts'
import { sampleChat, samplePage } from '../fixture/bridge.ts'
import { chatting, refusal } from '../fixture/chatting.ts'
import { settled } from '../fixture/store.ts'
import type { ShownUserRow } from '../rows/rows.ts'

const file = (name: string, text = 'x'): Attachment => ({ kind: 'text', name, text })
const image = (name: string): Attachment => ({ kind: 'image', name, mediaType: 'image/png', data: 'AAAA' })
/**
 * Picking 'm1-high' has to come out as two fields of the request: the handle 'lab/one' and the
 * effort 'high'.
 */
const models = [
  {
    id: 'm1',
    handle: 'lab/one',
    label: 'One',
    contextWindow: null,
    reasoning: [{ id: 'm1-high', effort: 'high' }],
    source: null,
  },
]

test('a message carries what its composer shows, and empties it', async () => {
  const listed = sampleChat('c1', { model: 'lab/old', effort: 'high', cwd: '/work' })
  const { get, store, calls, chat, write, execution, finish } = await chatting({
    listModels: () => models as never,
    listConversations: () => [listed],
    sendMessage: () => listed,
  })
  await write('  plain  ')
  const plain = { agentId: 'anna', conversationId: 'c1', text: 'plain', cwd: '/work' }
  // The chat's own model and effort are left out, since nothing was picked and no queued message
  // brings a model. The folder does go along.
  expect(calls('sendMessage')).toEqual([[{ ...plain, otid: expect.any(String) }]])

  // The turn has to end first, or the next message would wait in the queue and no second call
  // would be seen.
  await finish()
  get().setModel('m1-high')
  get().setCwd('/elsewhere')
  store.setState({ attachments: { c1: [image('a.png'), file('b.md', '# B')] } })
  await write('look')
  expect(calls('sendMessage')[1]).toEqual([
    {
      agentId: 'anna',
      conversationId: 'c1',
      text: 'look',
      otid: expect.any(String),
      cwd: '/elsewhere',
      model: 'lab/one',
      reasoningEffort: 'high',
      attachments: [image('a.png'), file('b.md', '# B')],
    },
  ])
  // The row names both attachments in its text. The file's content stands there too, while the
  // image's data is kept apart.
  expect(chat().rows.at(-1)).toMatchObject({
    text: 'look\n\n<attached-image name="a.png" />\n\n<attached-file name="b.md">\n# B\n</attached-file>',
    images: [{ name: 'a.png', mediaType: 'image/png', data: 'AAAA' }],
  })
  // Picks count for one message only: the folder and model go from the composer along with the
  // text.
  const { drafts, attachments, cwdOverrides, modelOverrides } = get()
  expect([drafts, attachments, cwdOverrides, modelOverrides]).toEqual([{}, {}, {}, {}])
  expect(get().conversations[0]?.model).toBe('lab/one')

  // Wherever the owner runs the chat, its folder and model are the owner's.
  await finish()
  // Once the chat follows its owner, the model picked here is missing from the request and the
  // folder is an empty string.
  await execution({ followsOwner: true })
  get().setModel('m1')
  await write('there')
  expect(calls('sendMessage')[2]).toEqual([{ ...plain, text: 'there', cwd: '', otid: expect.any(String) }])
})

test('what the main process would refuse never leaves the composer', async () => {
  const { get, store, write, sent } = await chatting()
  // One character over the limit, but only 100,001 bytes, so the notice still offers to attach it
  // as a file.
  const long = 'x'.repeat(100_001)
  await write(long)
  expect(get().drafts).toEqual({ c1: long })
  expect(get().notice).toBe(
    'A message can have 100,000 characters, and this one has 100,001. Attach the text as a file.',
  )
  // Both are too big for an attachment as well: the first has 200,001 bytes, and the second
  // 200,002, as its letter takes two bytes in UTF-8.
  for (const text of ['x'.repeat(200_001), 'я'.repeat(100_001)]) {
    await write(text)
    expect(get().notice).toContain('Save it as a file and choose its folder below.')
  }

  const eight = Array.from({ length: 8 }, (_, index) => image(`${index}.png`))
  store.setState({ attachments: { c1: eight } })
  // Eight in the composer and one passed along make nine; the limit counts both together.
  await get().send('GIF', [image('frames')])
  expect(get().notice).toBe(
    'Up to 8 attachments per message, including GIF frames. Remove an attachment and try again.',
  )
  store.setState({ attachmentReads: 1 })
  await get().send('now')
  expect(get().notice).toBe('Attachments are still being prepared. Wait before sending.')
  store.setState({ attachmentReads: 0 })

  // The snapshot is taken before the draft changes, so it no longer matches when send compares
  // them.
  const snapshot = get().captureComposer()
  get().setDraft('changed meanwhile')
  await get().send('GIF', [], snapshot)
  expect(get().notice).toMatch(/^The chat or draft changed while the GIF loaded\./)
  expect(sent()).toEqual([])
  expect(get()).toMatchObject({ drafts: { c1: 'changed meanwhile' }, attachments: { c1: eight } })
})

test('a first message makes a chat, which opens with what was written meanwhile', async () => {
  const { get, write, emit, chat, calls, replies, sent } = await chatting()
  get().openChat(null)
  // Held open, so that all that follows happens while the chat is still being made.
  const reply = Promise.withResolvers<ConversationSummary>()
  replies.sendMessage = () => reply.promise
  await write('first')
  const shown = get().pendingFirstMessage
  expect(shown).toMatchObject({ text: 'first', optimistic: true })
  // While the first message is pending, send returns before it clears the composer, so 'second'
  // stays as a draft.
  await write('second')
  get().setCwd('/boats')
  expect(sent()).toEqual(['null: first'])

  // The turn starts before the request is answered, so events arrive for a chat that the list
  // doesn't have yet.
  emit({ type: 'turn.started', conversationId: 'c2' })
  const streamed = [
    { kind: 'user' as const, key: 'u', text: 'first', otid: shown!.otid! },
    { kind: 'assistant' as const, key: 'a', text: 'Hello' },
  ]
  // Only the reply is streamed here; the user's row has to come from the pending first message.
  emit({ type: 'turn.rows', conversationId: 'c2', rows: streamed.slice(1) })
  reply.resolve(sampleChat('c2', { title: 'first', updatedAt: 5 }))
  await settled()
  // What was written for the new chat moves to the key of the made one, both draft and folder.
  expect(get()).toMatchObject({ activeId: 'c2', pendingFirstMessage: null, drafts: { c2: 'second' } })
  expect(get().cwdOverrides).toEqual({ c2: '/boats' })
  expect(get().conversations.map(({ id }) => id)).toEqual(['main:anna', 'c2', 'c1'])
  expect(chat('c2')).toMatchObject({ loaded: true, running: true, rows: [shown, { text: 'Hello' }] })
  expect(calls('listChatCommands').at(-1)).toEqual(['c2'])
  // The streamed row has the otid of the optimistic one and takes its place, so 'first' is not
  // shown twice.
  emit({ type: 'turn.rows', conversationId: 'c2', rows: streamed })
  expect(chat('c2').rows.map(({ key }) => key)).toEqual(['u', 'a'])
})

test('a first message of a companion that was left makes its chat quietly, or waits for the person there', async () => {
  const { get, write, replies, waiting } = await chatting()
  // The answer is held back until the person has gone to Bert and begun a draft there, which must
  // stay untouched.
  const later = async (reply: typeof replies.sendMessage) => {
    const due = Promise.withResolvers<void>()
    replies.sendMessage = input => due.promise.then(() => reply!(input))
    await get().selectAgent('anna')
    get().openChat(null)
    await write('first')
    await get().selectAgent('bert')
    get().openChat(null)
    get().setDraft('for Bert')
    due.resolve()
    await settled()
    expect(get()).toMatchObject({ agentId: 'bert', activeId: null, drafts: { 'new:bert': 'for Bert' } })
    expect(get().conversations).toEqual([])
  }
  await later(() => sampleChat('c2'))
  expect(get().chats.c2?.rows).toMatchObject([{ text: 'first' }])
  // After a refusal the message waits under Anna's key for a new chat, not under that of the
  // companion who is open.
  await later(refusal())
  expect(waiting('new:anna')).toEqual(['first'])
  expect(waiting('new:bert')).toEqual([])
})

test('a chat that was made does not take the person away from where they are by then', async () => {
  const { get, write, connection, replies } = await chatting()
  // Gives the chat that is open once the answer has come, after whatever the person did meanwhile.
  const made = async (meanwhile: () => unknown) => {
    const reply = Promise.withResolvers<ConversationSummary>()
    replies.sendMessage = () => reply.promise
    get().openChat(null)
    await write('first')
    await meanwhile()
    reply.resolve(sampleChat('c2'))
    await settled()
    return get().activeId
  }
  expect(await made(() => get().openChat('c1'))).toBe('c1')
  // This ends in Anna's empty new chat again, where the message was written. Having left in
  // between is enough to keep c2 from opening.
  const other = async () => {
    await get().selectAgent('bert')
    await get().selectAgent('anna')
    get().openChat(null)
  }
  expect(await made(other)).toBeNull()
  const reconnect = async () => {
    await connection('lost')
    await connection('back')
  }
  expect(await made(reconnect)).toBeNull()
  // If it stayed set, send would refuse every further first message.
  expect(get().pendingFirstMessage).toBeNull()
})

test('without a connection a new chat keeps its draft, and a known one queues the message', async () => {
  const { get, write, connection, chat, sent } = await chatting()
  await connection('lost')
  // The open chat c1 is known, so its message leaves the composer and is queued as offline.
  await write('later')
  expect(chat()).toMatchObject({ queue: [{ text: 'later' }], queuePauseReason: 'offline' })
  get().openChat(null)
  // With no chat open there is no queue to use: send returns early, without a notice, and the
  // draft stays.
  await write('draft')
  expect(get()).toMatchObject({ drafts: { 'new:anna': 'draft' }, notice: null })
  await connection('back')
  expect(sent()).toEqual([])
})

test('a message that its chat never got is back in the composer, once that is known', async () => {
  const { write, finish, connection, chat, get, replies } = await chatting()
  const texts = () => chat().rows.map(row => row.kind === 'user' && row.text)
  const received = (...ids: (string | undefined)[]) => {
    const rows = ids.map(otid => ({ kind: 'user' as const, key: `user:${otid}`, text: 'got', otid }))
    replies.loadHistory = () => samplePage({ rows })
  }
  await write('one')
  const first = chat().rows.at(-1) as ShownUserRow
  // While the history can't be read, nobody knows whether 'one' arrived, so its row has to stay.
  replies.loadHistory = () => Promise.reject(new Error('The runtime is restarting.'))
  await connection('lost')
  await finish('The runtime restarted.')
  expect(texts()).toEqual(['one'])
  // Now the history holds the same otid: the message did arrive and must not return to the
  // composer.
  received(first.otid)
  await connection('back')
  expect([texts(), get().drafts]).toEqual([['got'], {}])

  // The history still has only the first otid, so 'two' never arrived and becomes the draft again.
  await write('two')
  await finish('The runtime restarted.')
  expect([texts(), get().drafts]).toEqual([['got'], { c1: 'two' }])

  await write('three')
  // A draft begun meanwhile is kept: the returned text goes before it, with an empty line between.
  get().setDraft('four')
  await finish('The runtime restarted.')
  expect([texts(), get().drafts]).toEqual([['got'], { c1: 'three\n\nfour' }])
})
