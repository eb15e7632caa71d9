/*
 * Runs the store against temporary folders and checks both what it answers and which bytes and
 * files it leaves. A test makes an agent, fills a chat, often compacts it, and then reads back
 * through the same store or through a second one opened on the same folder, which shows what was
 * really written. Where cost or timing matters, spies on shared prototypes count calls or hold one
 * back, so these must be restored before other tests go on. The helpers at the end list record
 * ids, touch the reading methods in one sweep, and take a fingerprint of a folder to prove that
 * nothing was written.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { open } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MAY_STAY_QUIET } from '../../../ground/marks/schedule-message.ts'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { LocalChat } from './local-chat.ts'
import { estimateMessages } from './message-size.ts'
import { answered, MANAGED_PROMPT, openStore, said } from './store.fixture.ts'
import type { Chat, MessageRecord, Store, StoredMessage } from './store.ts'
import { Transcript } from './transcript.ts'

/**
 * A compaction needs these counts but doesn't check them against the messages. The first one comes
 * back in the transcript as tokensBefore: 900.
 */
const stats = { context_tokens_before: 900, context_tokens_after: 100 }

// The first store is closed before the second opens, so that waiting writes are done and what the
// second one tells can come from the disk alone.
test('agents, chats, messages, prompts and secrets outlive a restart', async () => {
  const home = temporaryFolder()
  const first = openStore(home)
  const agent = await first.createAgent({ name: 'Ana', tags: ['friend'] })
  const main = { agent_id: agent.id, conversation_id: 'default' }
  const chat = await first.createConversation(agent.id, { summary: 'Plans' })
  await first.appendMessages(main, [said('m1', 'Hello'), answered('m2', [{ type: 'text', text: 'Hi' }])])
  await first.saveSystemPrompt(main, { content: 'c', coreMemory: 'm', rawSystemHash: 'h', compiledAt: 'now' })
  await first.applySecrets(agent.id, { WEATHER_KEY: 'sunny-4711', OLD: 'x' }, [])
  // Taking away a name that was never set is no error, and it doesn't keep OLD, named in the same
  // call, from going.
  await first.applySecrets(agent.id, {}, ['OLD', 'NEVER_SET'])
  await first.close()

  const second = openStore(home)
  // The agent was returned before it had messages, so its message_ids were empty. They are read
  // from the main chat's context, which is why this one field differs now.
  expect(await second.retrieveAgent(agent.id)).toEqual({ ...agent, message_ids: ['m1', 'm2'] })
  expect(await second.listConversations(agent.id)).toEqual([chat])
  expect((await second.listMessages(main, { limit: 10, order: 'asc' })).messages).toMatchObject([
    { id: 'm1', message_type: 'user_message', content: 'Hello', otid: 'sent-m1' },
    { id: 'm2', message_type: 'assistant_message', content: 'Hi' },
  ])
  expect(await second.readSystemPrompt(main)).toMatchObject({ rawSystemHash: 'h' })
  expect(await second.secretNames(agent.id)).toEqual(['WEATHER_KEY'])
  expect(await second.secretValues(agent.id)).toEqual({ WEATHER_KEY: 'sunny-4711' })

  // Without their key they are set aside, and new ones can be kept.
  rmSync(join(home, 'sealed.key'))
  // The store had already given out the names two lines above, yet it gives none once the key is
  // gone. So the key's absence must be noticed in a running store, not just at a start.
  expect(await second.secretNames(agent.id)).toEqual([])
  await second.applySecrets(agent.id, { NEW_KEY: 'rainy' }, [])
  expect(await second.secretNames(agent.id)).toEqual(['NEW_KEY'])
  expect(readdirSync(home)).toContain('agent-secrets.damaged')
  // Reads as latin1, which turns each byte into one character, so that plain text is found in
  // binary files too. The set-aside file is among those searched: it keeps the old secrets, but
  // not readably.
  expect(allFiles(home).filter(path => readFileSync(path, 'latin1').includes('sunny-4711'))).toEqual([])
})

test('an agent says what is stored, and an update leaves its neighbours alone', async () => {
  const store = openStore(temporaryFolder())
  const settings = { reasoning: { reasoning_effort: 'low' }, temperature: 1 }
  const { id } = await store.createAgent({ name: 'Ana', model_settings: settings, context_window_limit: 8000 })
  // The agent's file does hold a prompt and a model, as the next test shows, but an agent for whom
  // neither was chosen is described with null for both.
  expect(await store.retrieveAgent(id)).toMatchObject({ model: null, system: null, model_settings: settings })

  // Settings are merged key by key: a new reasoning replaces the old one while temperature stays
  // 1. An empty system text is a choice of its own and comes back as '', unlike null.
  await store.updateAgent(id, { system: '', model_settings: { reasoning: { reasoning_effort: 'high' } } })
  expect(await store.retrieveAgent(id)).toMatchObject({
    name: 'Ana',
    system: '',
    context_window_limit: 8000,
    model_settings: { reasoning: { reasoning_effort: 'high' }, temperature: 1 },
  })
  // Null takes a choice back, whereas a field that is left out of an update keeps its value.
  const cleared = await store.updateAgent(id, { system: null, context_window_limit: null, model: 'a/b' })
  expect(cleared).toMatchObject({ system: null, context_window_limit: null, model: 'a/b' })
  // A name of blanks counts as no name, and the update is refused as a whole.
  await expect(store.updateAgent(id, { name: ' ' })).rejects.toThrow('An agent needs a name.')
  await expect(store.retrieveAgent('agent-local-gone')).rejects.toThrow('not found')
})

// Other programs read these files, so their names, keys and nesting are a contract. An added key
// or a stray file breaks it as much as a missing one, hence the exact comparisons of key lists and
// folder contents.
test('the files hold exactly what others expect of them, and reading or idling writes nothing', async () => {
  const home = temporaryFolder()
  const store = openStore(home)
  const agent = await store.createAgent({ name: 'Ana', description: 'Kind', context_window_limit: 9000 })
  const main = { agent_id: agent.id, conversation_id: 'default' }
  // Carries two things that must not reach the file: the field streamed and a conversation_id in
  // the metadata. The comparison with two.message below expects the first gone and the metadata
  // emptied, not removed.
  const extra = { ...said('m2'), streamed: true, metadata: { conversation_id: 'other' } }
  await store.appendMessages(main, [said('m1'), extra])
  await store.compact(main, { summary: 'Greetings', firstKeptId: 'm2', stats })

  const root = join(home, 'lc-local-backend')
  // A chat's folder is named by its key in base64url. The main chat of an agent is always called
  // default, so the agent's id has to be part of the key to tell two main chats apart.
  const folder = join(root, 'conversations', Buffer.from(`default:${agent.id}`).toString('base64url'))
  const agentFile = join(root, 'agents', `${Buffer.from(agent.id).toString('base64url')}.json`)
  // The memfs folder is there because making an agent also makes its memory. Notes about
  // unfinished agents lie in this same folder, so the list also proves that the note was taken
  // away.
  expect(readdirSync(root).sort()).toEqual(['agents', 'conversations', 'memfs'])
  expect(readdirSync(folder).sort()).toEqual(['conversation.json', 'manifest.json', 'messages.jsonl'])
  expect(json(agentFile)).toEqual({
    id: agent.id,
    name: 'Ana',
    description: 'Kind',
    system: MANAGED_PROMPT,
    tags: [],
    model: expect.stringMatching(/./),
    model_settings: { context_window_limit: 9000 },
    hidden: false,
  })
  const record = json(join(folder, 'conversation.json'))
  // Compares the keys alone, since the times vary. Summary, archived and hidden are absent because
  // nobody set them.
  expect(Object.keys(record).sort()).toEqual(
    ['id', 'agent_id', 'created_at', 'updated_at', 'last_message_at', 'in_context_message_ids'].sort(),
  )
  // One JSON text per line: a header, then the entries in the order in which they were written.
  // Two messages and one compaction make four lines.
  const lines = readFileSync(join(folder, 'messages.jsonl'), 'utf8').trimEnd().split('\n')
  const [header, one, two, compaction] = lines.map(line => JSON.parse(line))
  expect(header).toEqual({
    type: 'session',
    version: 3,
    id: 'default',
    cwd: expect.any(String),
    timestamp: expect.any(String),
  })
  expect(Object.keys(one).sort()).toEqual(['id', 'message', 'parentId', 'timestamp', 'type'])
  expect(two.message).toEqual({ ...said('m2'), metadata: {} })
  // The entries form a chain through parentId, beginning with null. The compaction is a link of it
  // like any message, so what comes later must point to it.
  expect([one.parentId, two.parentId, compaction.parentId]).toEqual([null, one.id, two.id])
  expect(compaction).toMatchObject({ type: 'compaction', firstKeptEntryId: two.id, tokensBefore: 900 })
  expect(compaction.message.metadata.compaction.summary).toBe(compaction.summary)
  // The context is kept in the order of the transcript: m2 was there before the summary was
  // written. Only m1, which lies before firstKeptId, has left it.
  expect(record.in_context_message_ids).toEqual(['m2', compaction.message.id])

  // Taken while the store is still open, so that work it might do when idle or on closing would
  // show as well. The second reading goes through a newly opened store, since opening must not
  // touch files either.
  const before = fingerprint(root)
  await readEverything(store, agent.id)
  await store.close()
  await readEverything(openStore(home), agent.id)
  expect(fingerprint(root)).toEqual(before)
})

// The four messages give six records, oldest first: a, b, b:1, b:2, c, d. A message with several
// parts gives one record for each, the first with the plain id and the others with the part's
// number. The message d has no parts and still gives one record.
test('pages hold so many records, begin after their cursor and say whether more remain', async () => {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Ana' })
  const chat = { conversation_id: (await store.createConversation(agent.id)).id }
  await store.appendMessages(chat, [
    said('a'),
    answered('b', [
      { type: 'thinking', thinking: 'Hm' },
      { type: 'text', text: 'Let me look' },
      { type: 'toolCall', id: 'call', name: 'Read', arguments: { path: 'x' } },
    ]),
    {
      id: 'c',
      role: 'toolResult',
      toolCallId: 'call',
      toolName: 'Read',
      isError: true,
      content: [{ type: 'text', text: 'no' }],
      timestamp: 3,
    },
    answered('d', []),
  ])
  // Puts a page into one comparable row: its ids, whether more remain, and the cursor for the
  // older ones. The query is spread last, so it could override limit and order.
  const page = async (query: object, order: 'asc' | 'desc' = 'desc', limit = 3) => {
    const { messages, has_more, next_before } = await store.listMessages(chat, { limit, order, ...query })
    return [messages.map(message => message.id).join(' '), has_more, next_before]
  }
  // With three of six records read from the newest end, the page ends inside message b. The cursor
  // b:2 therefore names a record, not a message, and the next call goes on with b:1.
  expect(await page({})).toEqual(['d c b:2', true, 'b:2'])
  expect(await page({ before: 'b:2' })).toEqual(['b:1 b a', false, null])
  expect(await page({ before: 'a' })).toEqual(['', false, null])
  // Going back from an unknown cursor gives an empty page, while going forward from one begins
  // anew, as the call with after gone shows. A reader that goes forward thus repeats records
  // rather than missing some.
  expect(await page({ before: 'gone' })).toEqual(['', false, null])
  // Also in ascending order next_before names the oldest record of the page, here a, and not the
  // one from which to go on.
  expect(await page({}, 'asc')).toEqual(['a b b:1', true, 'a'])
  expect(await page({ after: 'b:1' }, 'asc')).toEqual(['b:2 c d', false, null])
  expect(await page({ after: 'gone' }, 'asc', 9)).toEqual(['a b b:1 b:2 c d', false, null])
  // The cursor says which records count and the order only how they are told: newer than b are
  // b:1, b:2, c and d, given here newest first.
  expect(await page({ after: 'b' }, 'desc', 9)).toEqual(['d c b:2 b:1', false, null])

  // The same for cursors far from the end, which are found another way.
  const many = Array.from({ length: 1100 }, (_, number) => said(`n${number}`))
  // Now 1106 records are active, and the cursors from above lie more than a thousand from the end.
  // The same questions must get the same answers, except that ascending pages have more behind
  // them now.
  await store.appendMessages(chat, many)
  expect(await page({ before: 'b:2' })).toEqual(['b:1 b a', false, null])
  expect(await page({ after: 'b:1' }, 'asc')).toEqual(['b:2 c d', true, 'b:2'])
  expect(await page({ after: 'n1097' }, 'asc')).toEqual(['n1098 n1099', false, null])

  const { messages } = await store.listMessages(chat, { limit: 9, order: 'asc' })
  // A call's arguments are stored as an object but told as JSON text.
  expect(messages[3]).toMatchObject({ tool_call: { name: 'Read', tool_call_id: 'call', arguments: '{"path":"x"}' } })
  expect(messages[4]).toMatchObject({ tool_call_id: 'call', status: 'error', tool_return: 'no' })
  // Records made from a stored message one by one must equal those of a page, ids included.
  // Otherwise something shown as it arrives would appear a second time when the chat is read.
  const active = await store.activeMessages(chat)
  expect(active.flatMap(message => store.messageRecords(message)).slice(0, 9)).toEqual(messages)
})

// The limit of 1000 records never comes into play with nine messages; it is their size that ends a
// page. Four photos of 3 MiB, together 12 MiB, make a full page, so nine of them come as 4, 4 and
// 1.
test('photos end a page early, and from page to page the whole chat is read, either way', async () => {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Wren' })
  const chat = { conversation_id: (await store.createConversation(agent.id)).id }
  const photo = 'A'.repeat(3 * 1024 * 1024)
  const ids = Array.from({ length: 9 }, (_, number) => `m${number}`)
  await store.appendMessages(
    chat,
    ids.map(id => said(id, photo)),
  )
  for (const order of ['asc', 'desc'] as const) {
    const pages: string[][] = []
    // Goes on as a client would: the last id of one page is the cursor of the next, and has_more
    // alone decides whether to ask again. The first round has no last id and sends no cursor.
    for (let more = true; more; ) {
      const last = pages.at(-1)?.at(-1)
      const cursor = last === undefined ? {} : { [order === 'asc' ? 'after' : 'before']: last }
      const page = await store.listMessages(chat, { limit: 1000, order, ...cursor })
      pages.push(page.messages.map(({ id }) => id))
      more = page.has_more
    }
    expect(pages.map(page => page.length)).toEqual([4, 4, 1])
    // The concatenated pages must equal the full list in its order, which rules out both gaps and
    // repeats where two pages meet.
    expect(pages.flat()).toEqual(order === 'asc' ? ids : ids.toReversed())
  }
})

// The first part has a signature but no text to show, so it gives no record. The numbering still
// counts it: the text is b:1 and the call b:2, and the plain id b is given to nothing.
test('sealed reasoning has no record, and a page beside it neither repeats nor loses one', async () => {
  const store = openStore(temporaryFolder())
  const chat = { conversation_id: (await store.createConversation((await store.createAgent({ name: 'Ana' })).id)).id }
  const answer = answered('b', [
    { type: 'thinking', thinking: '', thinkingSignature: 'sealed' },
    { type: 'text', text: 'Well' },
    { type: 'toolCall', id: 'call', name: 'Read', arguments: {} },
  ])
  // The 1100 messages behind the answer put the cursor far from the end, where a place is found in
  // another way than near it. There the count of records has to leave out the silent part too.
  await store.appendMessages(chat, [said('a'), answer, ...Array.from({ length: 1100 }, (_, n) => said(`n${n}`))])
  // Going back from b:1 gives a at once. Were the hidden part counted as a record, the page would
  // repeat b:1 or name a record b that doesn't exist.
  expect(await ids(store, chat, { before: 'b:1', order: 'desc' })).toEqual(['a'])
  expect(await ids(store, chat, { after: 'b:1', limit: 2 })).toEqual(['b:2', 'n0'])
})

// The cast is needed because these messages break the types on purpose. Nothing may be dropped:
// each part keeps its position, and what has no fitting form becomes text.
test('a part that a transcript has no room for is stored in a form that it has, in its place', async () => {
  const store = openStore(temporaryFolder())
  const chat = { conversation_id: (await store.createConversation((await store.createAgent({ name: 'Ana' })).id)).id }
  // Reasoning without text stays as it is, because its signature is content that has to survive.
  const signed = { type: 'thinking', thinking: '', thinkingSignature: 'sealed' }
  // The long data is replaced by its length, 2000 characters, while the short transcript beside it
  // is kept word for word.
  const sound = { type: 'audio', data: 'A'.repeat(2000), transcript: 'Hello' }
  const result = { id: 'b', role: 'toolResult', toolCallId: 'call', toolName: '', timestamp: 3 }
  await store.appendMessages(chat, [
    { ...answered('a', []), model: '', content: [signed, { type: 'toolCall', id: 'call', name: '', arguments: [1] }] },
    { ...result, content: [{ type: 'image', data: '', mimeType: 'image/png' }, sound, 'Plain'] },
  ] as StoredMessage[])
  const texts = [
    '[An empty picture]',
    '{"type":"audio","data":"[2000 characters left out]","transcript":"Hello"}',
    'Plain',
  ]
  // Empty names become unnamed, the bare list [1] is wrapped as { input: [1] } because arguments
  // must be an object, and the missing isError becomes false.
  expect(await store.activeMessages(chat)).toMatchObject([
    { model: 'unnamed', content: [signed, { id: 'call', name: 'unnamed', arguments: { input: [1] } }] },
    { toolName: 'unnamed', isError: false, content: texts.map(text => ({ type: 'text', text })) },
  ])
})

// Guards the cost of a page, not its content. The three calls have separate tasks: the first bears
// what a chat's first reading costs, the second gives access to the object with the places, and
// the third is measured.
test('a page of a long chat doesn’t look at every active message', async () => {
  const store = openStore(temporaryFolder())
  const chat = { conversation_id: (await store.createConversation((await store.createAgent({ name: 'Ana' })).id)).id }
  await store.appendMessages(
    chat,
    Array.from({ length: 3000 }, (_, number) => said(`n${number}`)),
  )
  const page = (after: string) => store.listMessages(chat, { limit: 10, order: 'asc', after })
  await page('n0')
  const places = vi.spyOn(Transcript.prototype, 'places')
  await page('n10')
  // Watches the look-ups on the very object that the second page was given. The third page has to
  // be served from that same object for its look-ups to be counted here.
  const lookUps = vi.spyOn(await places.mock.results[0]!.value, 'get')
  places.mockRestore()
  // An array can be matched by index and length in this way, which checks the first id and the
  // size of the page without naming all ten.
  expect(await page('n20')).toMatchObject({ messages: { 0: { id: 'n21' }, length: 10 }, has_more: true })
  // Looking at each active message would take about 3000 look-ups. The bound leaves a page of ten
  // some room without allowing anything that grows with the chat.
  expect(lookUps.mock.calls.length).toBeLessThan(50)
})

// The texts add up to 7,430,002 characters. Read in pieces of 64 KiB that would take more than 110
// reads, so fewer than 20 is possible only with pieces that grow or are fitted to the message.
test('a huge message is read in large pieces, and its neighbours with it', async () => {
  const store = openStore(temporaryFolder())
  const chat = { conversation_id: (await store.createConversation((await store.createAgent({ name: 'Ana' })).id)).id }
  const sizes = [1, 300_000, 7_000_000, 130_000, 1]
  await store.appendMessages(
    chat,
    sizes.map((size, number) => said(`n${number}`, 'x'.repeat(size))),
  )
  // Node doesn't export the class of its file handles, so one is opened just to reach the
  // prototype that all of them share. This test's own file serves because it surely exists.
  const file = await open(import.meta.filename)
  const reads = vi.spyOn(Object.getPrototypeOf(file), 'read')
  await file.close()
  const { messages } = await store.listMessages(chat, { limit: 9, order: 'desc' })
  // The small messages on both sides must come out whole as well, since large pieces begin and end
  // in the middle of neighbours.
  expect(messages.map(({ content }) => (content as string).length)).toEqual(sizes.toReversed())
  expect(reads.mock.calls.length).toBeLessThan(20)
  reads.mockRestore()
})

// The room is an estimated size, filled from the newest message backwards. The summary is given in
// addition, however small the room, because without it the model would know nothing of what was
// left out.
test('of a long context the newest part is read, calls with their results, and the summary however old', async () => {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Ana' })
  const main = { agent_id: agent.id, conversation_id: 'default' }
  // Gives the ids in the order in which a model would read them. That order has the summary first,
  // although it was written after m2.
  const read = async (room: number) => (await store.activeMessages(main, room)).map(message => message.id).join(' ')
  await store.appendMessages(main, [said('m1'), said('m2')])
  const summary = await store.compact(main, { summary: 'Before', firstKeptId: 'm2', stats })
  const call = answered('call', [{ type: 'toolCall', id: 'c', name: 'Read', arguments: {} }])
  const result = { role: 'toolResult', toolCallId: 'c', toolName: 'Read', isError: false, timestamp: 3 } as const
  await store.appendMessages(main, [
    said('m3'),
    call,
    { ...result, id: 'result', content: [{ type: 'text', text: 'x'.repeat(400) }] },
    said('m4'),
  ])
  // A room of 1 is used up by m4, which is still read: at least the newest message is given.
  expect(await read(1)).toBe(`${summary.id} m4`)
  // The result with its 400 characters goes past the room of 50. Its call is taken along all the
  // same, since a result without its call can't be sent to a model, and the reading stops before
  // m3.
  expect(await read(50)).toBe(`${summary.id} call result m4`)
  // Here everything active fits. The message m1 is absent not for lack of room but because the
  // compaction took it out of the context.
  expect(await read(1_000)).toBe(`${summary.id} m2 m3 call result m4`)
})

// A caller learns that older messages were left out by estimating what it got: if that reaches the
// room it asked for, there may be more. This holds only while the reading measures as
// estimateMessages does.
test('what was read of a long chat fills the room that it had, which tells that there is more', async () => {
  const store = openStore(temporaryFolder())
  const main = { agent_id: (await store.createAgent({ name: 'Ana' })).id, conversation_id: 'default' }
  await store.appendMessages(
    main,
    Array.from({ length: 90 }, (_, number) => said(`m${number}`, 'x')),
  )
  // Each message has a single character of text, so to reach 2,000 with at most 90 of them the
  // estimate must count at least 22 for each one. Counting text alone would end the reading too
  // early or never fill the room.
  expect(estimateMessages(await store.activeMessages(main, 2_000))).toBeGreaterThanOrEqual(2_000)

  // What an answer was thought over with is mostly not read again, and hides nothing before it.
  const thought = { type: 'thinking', thinking: 'x'.repeat(8_000) } as const
  await store.appendMessages(main, [said('last'), answered('answer', [thought, { type: 'text', text: 'Yes.' }])])
  // The 8,000 characters of thinking would fill a room of 10 many times over. They don't count
  // here, so the question before the answer is still read.
  expect((await store.activeMessages(main, 10)).map(({ id }) => id)).toEqual(['last', 'answer'])
})

test('after a compaction what was kept, the summary and what followed are active; the search finds the rest', async () => {
  const home = temporaryFolder()
  const store = openStore(home)
  const agent = await store.createAgent({ name: 'Ana' })
  const main = { agent_id: agent.id, conversation_id: 'default' }
  await store.appendMessages(main, [said('m1', 'The Otter sleeps'), said('m2'), said('m3')])
  const summary = await store.compact(main, { summary: 'About an otter', firstKeptId: 'm3', stats })
  await store.appendMessages(main, [said('m4')])

  // A list of messages follows the transcript, so the summary stands where it was written, after
  // m3. The context for a model puts it first, as the next check shows.
  expect(await ids(store, main)).toEqual(['m3', summary.id, 'm4'])
  expect((await store.activeMessages(main)).map(message => message.id)).toEqual([summary.id, 'm3', 'm4'])
  // Reading back from m4 gives the summary and then m3, so the first record is the summary with a
  // type of its own.
  const { messages } = await store.listMessages(main, { limit: 2, order: 'desc', before: 'm4' })
  expect(messages[0]).toMatchObject({ message_type: 'summary_message', summary: 'About an otter' })
  // The message m2 has left the context, so it is unknown as a cursor here and the list begins
  // anew. That happens to be just what follows m2.
  expect(await ids(store, main, { after: 'm2' })).toEqual(['m3', summary.id, 'm4'])
  // Walks through the whole transcript, also through what was summarised, and leaves the summary
  // itself out. An unknown id begins at the very first message.
  const from = async (id: string) => (await Array.fromAsync(store.messagesFrom(main, id))).map(message => message.id)
  expect([await from('m2'), await from('gone')]).toEqual([
    ['m2', 'm3', 'm4'],
    ['m1', 'm2', 'm3', 'm4'],
  ])

  // A second compaction drops the first summary too: its message lies before m4. One summary at
  // most is thus active after each of these compactions.
  const again = await store.compact(main, { summary: 'All of it', firstKeptId: 'm4', stats })
  // Read through a store that doesn't own the folder while the first is still open, as a separate
  // process that searches would do.
  expect(await ids(openStore(home, { owner: false }), main)).toEqual(['m4', again.id])
  const hidden = await store.createConversation(agent.id, { hidden: true })
  await store.appendMessages({ conversation_id: hidden.id }, [said('h1', 'Label this: the otter sleeps')])
  // Case and word order don't matter. The hit lies outside the context, and the hidden chat with
  // the same words is passed over.
  expect(await store.searchMessages(agent.id, 'sleeps otter', 5)).toMatchObject([
    { id: 'm1', conversation_id: 'default', content: 'The Otter sleeps' },
  ])
  // The question shares few words with m1, yet it is found. The summaries about otters are not
  // among the hits, only what was said.
  const asked = await store.searchMessages(agent.id, 'Where does the otter live?', 5)
  expect(asked.map(({ id }) => id)).toEqual(['m1'])
  // The first message to keep has to be in the context; m1 was summarised long ago and can't be
  // brought back this way.
  await expect(store.compact(main, { summary: '', firstKeptId: 'm1', stats })).rejects.toThrow('not active')
})

// Three of the question's four words are in each of the 30 later messages, while the oldest one
// has only Katze. It must come first nonetheless, so a rare word has to weigh more than several
// common ones, without a list of stop words for each language.
test('what answers a question is found behind many messages that have its common words, in any language', async () => {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Ana' })
  const talk = Array.from({ length: 30 }, (_, index) =>
    said(`m${index}`, 'Wie war die Reise? Heisst das, die Züge fahren?'),
  )
  await store.appendMessages({ agent_id: agent.id, conversation_id: 'default' }, [
    said('cat', 'Unsere Katze: Mimi'),
    ...talk,
  ])
  const [found] = await store.searchMessages(agent.id, 'Wie heisst die Katze?', 5)
  expect(found!.id).toBe('cat')
})

// In both rows the searched word is in 30 messages that no person wrote: in a scheduled prompt
// that carries the mark for staying quiet, or in the attribute name of a notification's tag.
test.each([
  ['heartbeats', 'telegram', `Reach out on Telegram. ${MAY_STAY_QUIET}`],
  ['messages from a bot', 'account', '<channel-notification account_id="b">\nGood morning\n</channel-notification>'],
])('what was said is found behind many %s, which have its words too', async (_, query, text) => {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Ana' })
  const others = Array.from({ length: 30 }, (_, index) => said(`m${index}`, text))
  const asked = said('asked', 'Is my Telegram account on?')
  await store.appendMessages({ agent_id: agent.id, conversation_id: 'default' }, [asked, ...others])
  // A match with an array also compares its length, so the 30 others must be absent, not merely
  // ranked lower.
  expect(await store.searchMessages(agent.id, query, 5)).toMatchObject([{ id: 'asked' }])
})

// The limit is 20,000 bytes. The texts come to 9,006 + 2 + 7,000 + 3,000 + 12,000 = 31,008
// characters by m5, so m1 and m2, which are summarised, have to move out. The 22,000 that are
// still active stay, though they are more than the limit.
test('a transcript that would become too large moves its summarised part to an archived chat', async () => {
  const home = temporaryFolder()
  const store = openStore(home, { largestTranscript: 20_000 })
  const agent = await store.createAgent({ name: 'Ana' })
  const main = { agent_id: agent.id, conversation_id: 'default' }
  await store.appendMessages(main, [said('m1', `otter ${'x'.repeat(9000)}`), said('m2'), said('m3', 'y'.repeat(7000))])
  const summary = await store.compact(main, { summary: 'Otters', firstKeptId: 'm3', stats })
  await store.appendMessages(main, [said('m4', 'z'.repeat(3000))])
  await store.appendMessages(main, [said('m5', 'z'.repeat(12_000))])

  // Everything below is asked of a new store, so it shows that the move is complete on the disk
  // and not just in memory.
  const reopened = openStore(home)
  expect(await ids(reopened, main)).toEqual(['m3', summary.id, 'm4', 'm5'])
  const [older, ...others] = await reopened.listConversations(agent.id, { archive_status: 'archived' })
  expect(others).toEqual([])
  // The archived chat has an empty context, as no model goes on with it. The list of its messages
  // then covers the whole transcript, as the next check shows.
  expect(older).toMatchObject({ summary: 'Main chat (earlier messages)', in_context_message_ids: [] })
  expect(await ids(reopened, { conversation_id: older!.id })).toEqual(['m1', 'm2'])
  expect(await reopened.searchMessages(agent.id, 'otter', 9)).toMatchObject([{ id: 'm1', conversation_id: older!.id }])
  // Each file is a transcript of its own: its header names its chat, and each entry follows the one before it.
  const chats = join(home, 'lc-local-backend', 'conversations')
  for (const name of readdirSync(chats)) {
    const text = readFileSync(join(chats, name, 'messages.jsonl'), 'utf8')
    const [header, ...entries] = text
      .trimEnd()
      .split('\n')
      .map(line => JSON.parse(line))
    expect(header.id).toBe(JSON.parse(readFileSync(join(chats, name, 'conversation.json'), 'utf8')).id)
    // Moving entries cuts the chain in two, so the first entry left in the main chat must have its
    // parentId set to null again. The same rule is checked for both files.
    expect(entries.map(entry => entry.parentId)).toEqual([null, ...entries.slice(0, -1).map(entry => entry.id)])
  }
})

// The fork copies the whole transcript, not just the context. The context shows One and m2 in both
// chats, and m1, which is summarised, is found by the search once in each.
test('a fork has the same history under new ids and goes its own way', async () => {
  const store = openStore(temporaryFolder())
  const agent = await store.createAgent({ name: 'Ana' })
  const main = { agent_id: agent.id, conversation_id: 'default' }
  await store.appendMessages(main, [said('m1'), said('m2')])
  await store.compact(main, { summary: 'One', firstKeptId: 'm2', stats })
  const fork = { conversation_id: (await store.forkConversation(main)).id }
  await store.appendMessages(fork, [said('only here')])

  const texts = (messages: StoredMessage[]) => messages.map(message => message.content)
  expect(texts(await store.activeMessages(fork))).toEqual(['One', 'm2', 'only here'])
  expect(texts(await store.activeMessages(main))).toEqual(['One', 'm2'])
  expect(await store.searchMessages(agent.id, 'm1', 9)).toHaveLength(2)
  const shared = new Set(await ids(store, main))
  // Ids have to be new because they also serve as cursors and as search results; an id found in
  // two chats wouldn't say which one is meant.
  expect((await ids(store, fork)).filter(id => shared.has(id))).toEqual([])
})

test('conversations are listed by age and state, never the main chat or another agent’s', async () => {
  const home = temporaryFolder()
  const store = openStore(home)
  const ana = await store.createAgent({ name: 'Ana' })
  const bo = await store.createAgent({ name: 'Bo' })
  expect((await store.listAgents({ limit: 1 })).map(agent => agent.name)).toEqual(['Bo'])
  // The cursor is the last agent already seen, and the list runs from newest to oldest, so after
  // Bo comes Ana.
  expect((await store.listAgents({ after: bo.id })).map(agent => agent.name)).toEqual(['Ana'])

  const titles = ['one', 'two', 'old', 'secret']
  const made = new Map<string, string>()
  for (const summary of titles) {
    made.set(summary, (await store.createConversation(ana.id, { summary, hidden: summary === 'secret' })).id)
  }
  await store.updateConversation({ conversation_id: made.get('old')! }, { archived: true })
  const listed = async (query: object, agentId = ana.id) =>
    (await store.listConversations(agentId, query)).map(chat => chat.summary)
  // Without a query the archived and the hidden one are left out, and the newest comes first. The
  // main chat is in none of these lists.
  expect(await listed({})).toEqual(['two', 'one'])
  expect(await listed({ archive_status: 'archived' })).toEqual(['old'])
  expect(await listed({ archive_status: 'all', order: 'asc', include_hidden: true })).toEqual(titles)
  expect(await listed({ limit: 1, after: made.get('two') })).toEqual(['one'])
  expect(await listed({ archive_status: 'all' }, bo.id)).toEqual([])

  await store.appendMessages({ conversation_id: made.get('one')! }, [said('m')])
  // The three calls start in the same turn: a message, the deletion, another message. The messages
  // may succeed or be refused depending on who comes first, so their outcome is ignored and only
  // what remains on the disk counts.
  const late = [0, 1, 2].map(async number => {
    if (number === 1) await store.deleteAgent(ana.id)
    else await store.appendMessages({ agent_id: ana.id, conversation_id: 'default' }, [said(`late-${number}`)])
  })
  await Promise.allSettled(late)
  // A late message must not bring the main chat back after the deletion. The id is searched for in
  // the contents of the files, since their names hold it only in encoded form.
  expect(allFiles(home).filter(path => readFileSync(path, 'latin1').includes(ana.id))).toEqual([])
  await expect(store.retrieveConversation({ conversation_id: made.get('one')! })).rejects.toThrow('not found')
  expect((await store.listAgents()).map(agent => agent.name)).toEqual(['Bo'])
})

test('after a start an agent and its main chat are there before every other chat was put right', async () => {
  const home = temporaryFolder()
  const first = openStore(home)
  const agent = await first.createAgent({ name: 'Ana' })
  const plans = await first.createConversation(agent.id, { summary: 'Plans' })
  await first.close()

  const { promise: turn, resolve } = Promise.withResolvers<void>()
  // Kept before the spy takes its place, so that the replacement can still do the real work after
  // waiting.
  const mend = LocalChat.prototype.mend
  // A plain function rather than an arrow, because it needs the chat as its this: to see the id,
  // and to pass it on to the real method.
  const mended = vi.spyOn(LocalChat.prototype, 'mend').mockImplementation(async function (this: LocalChat) {
    if (this.id !== 'default') await turn
    return mend.call(this)
  })
  // Registered here rather than called at the end, so the prototype is restored also when a check
  // fails.
  onTestFinished(() => mended.mockRestore())
  const second = openStore(home)
  const main = { agent_id: agent.id, conversation_id: 'default' }
  // These two calls would hang if they waited for every chat, since the one called Plans can't be
  // put right until resolve is called.
  expect(await second.listAgents()).toEqual([agent])
  await second.appendMessages(main, [said('m1')])

  // Both are asked while that chat is still held back and awaited after it is released. They have
  // to wait for it and then answer with its record, not fail or leave it out.
  const [listed, found] = [
    second.listConversations(agent.id),
    second.retrieveConversation({ conversation_id: plans.id }),
  ]
  resolve()
  expect([await listed, await found]).toEqual([[plans], plans])
  expect((await second.retrieveAgent(agent.id)).message_ids).toEqual(['m1'])
  // One call for each of the two chats: the reading, listing and writing above must not put a chat
  // right a second time.
  expect(mended).toHaveBeenCalledTimes(2)
})

// The files are written by hand and lack things that the store itself would write: there is no
// memory folder, a header has only its type, each parentId is null, and the records have no dates.
test('a restored store of agents and conversations alone is served as it is', async () => {
  const home = temporaryFolder()
  const root = join(home, 'lc-local-backend')
  const id = 'agent-local-restored'
  const write = (path: string, text: string) => {
    // The path ends in a file name, and joining it with .. gives the folder that holds it.
    mkdirSync(join(root, path, '..'), { recursive: true })
    writeFileSync(join(root, path), text)
  }
  const encode = (text: string) => Buffer.from(text).toString('base64url')
  const chatFiles = (key: string, record: object, transcript?: string) => {
    write(`conversations/${encode(key)}/conversation.json`, JSON.stringify({ agent_id: id, ...record }))
    write(`conversations/${encode(key)}/manifest.json`, '{"schema_version":2}')
    if (transcript !== undefined) write(`conversations/${encode(key)}/messages.jsonl`, transcript)
  }
  const entry = (number: number, message: object) =>
    JSON.stringify({ type: 'message', id: `entry-${number}`, parentId: null, timestamp: 't', message })
  write(
    `agents/${encode(id)}.json`,
    JSON.stringify({ id, name: 'R', system: '', tags: [], model: 'a/b', model_settings: {} }),
  )
  // A message stored twice counts with its latest text; no line break at the end.
  const transcript = [entry(1, said('m1', 'old')), entry(2, said('m2')), entry(3, said('m1', 'new'))].join('\n')
  const history = { id: 'history-1', in_context_message_ids: [], archived: true }
  // This transcript has no line break at its end. The message appended below must still begin on a
  // line of its own, or it would run into the last entry and spoil both.
  chatFiles('conversation:history-1', history, `{"type":"session"}\n${transcript}`)
  chatFiles('conversation:empty', { id: 'empty', in_context_message_ids: [] }, '')
  // The same transcript, but with a context of m2 alone: this chat lists one message, while the
  // archived one with an empty context lists them all.
  chatFiles(`default:${id}`, { id: 'default', in_context_message_ids: ['m2'] }, `{"type":"session"}\n${transcript}\n`)

  const before = fingerprint(root)
  const store = openStore(home)
  await readEverything(store, id)
  const chat = { conversation_id: 'history-1' }
  // The message m1 takes the place of its last entry, so it comes after m2, and the earlier entry
  // counts neither for the text nor for the order.
  expect(await ids(store, chat)).toEqual(['m2', 'm1'])
  expect((await store.listMessages(chat, { limit: 1, order: 'desc' })).messages[0]).toMatchObject({ content: 'new' })
  // With the first m1 out of the count nothing is older than m2, although a line with that id
  // stands before it in the file.
  expect((await store.listMessages(chat, { limit: 5, order: 'desc', before: 'm2' })).messages).toEqual([])
  expect(await ids(store, { agent_id: id, conversation_id: 'default' })).toEqual(['m2'])
  // Missing dates and folders are made up for while reading and not written back.
  expect(fingerprint(root)).toEqual(before)

  await store.appendMessages(chat, [said('m3')])
  expect(await ids(openStore(home, { owner: false }), chat)).toEqual(['m2', 'm1', 'm3'])
})

/**
 * Asks for up to 1000 records, oldest first, unless the query says otherwise. It gives the ids of
 * records, so a message with several parts can appear more than once.
 */
async function ids(store: Store, chat: Chat, query: object = {}): Promise<string[]> {
  const { messages } = await store.listMessages(chat, { limit: 1000, order: 'asc', ...query })
  return messages.map((message: MessageRecord) => message.id)
}

/**
 * Calls the reading methods for an agent and its chats, archived and hidden ones included, so that
 * one that writes would show in a fingerprint taken afterwards.
 */
async function readEverything(store: Store, agentId: string): Promise<void> {
  const main = { agent_id: agentId, conversation_id: 'default' }
  await store.listAgents()
  await store.retrieveConversation(main)
  for (const { id } of await store.listConversations(agentId, { archive_status: 'all', include_hidden: true })) {
    await store.activeMessages({ conversation_id: id })
  }
  await store.listMessages(main, { limit: 5, order: 'desc' })
  await store.readSystemPrompt(main)
  await store.searchMessages(agentId, 'm', 5)
  await store.secretNames(agentId)
  const memory = store.memory(agentId)
  await memory.list()
  // A restored agent may have no memory folder, and only an existing one can be asked for its
  // status and history.
  if (existsSync(memory.folder)) await Promise.all([memory.status(), memory.history({ limit: 5 })])
}

function allFiles(folder: string): string[] {
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(item => item.isFile())
    .map(item => join(item.parentPath, item.name))
}

/**
 * The inode and the time of change show a file that was replaced by one of the same size. Folders
 * are listed as well, and their times change when a name is added or removed, so a file that came
 * and went leaves a trace.
 */
function fingerprint(folder: string) {
  const paths = readdirSync(folder, { recursive: true }).map(path => join(folder, path.toString()))
  return paths.sort().map(path => {
    const { ino, mtimeMs, size } = statSync(path)
    return [path, ino, mtimeMs, size]
  })
}

function json(path: string) {
  return JSON.parse(readFileSync(path, 'utf8'))
}
