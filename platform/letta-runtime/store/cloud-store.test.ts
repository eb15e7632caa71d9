/*
 * Checks the account-backed store against a service that is started anew for each test. Several
 * runtimes, each with a home folder and connection id of its own, play several computers that
 * share one account: what one writes, another must find. `cloud.fail` stages outages and lost
 * replies, so that the tests can follow unsent work until it arrives. The hooks share `cloud`,
 * `token`, `store` and `agent` with the tests, so helpers that read these may run only once
 * `beforeEach` has filled them.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { type Cloud, startCloud } from '../../cloud/index.ts'
import { openCloudStore } from './cloud-store.ts'
import { type Agent, NotFound, type Store, type StoredMessage } from './store.ts'

let folder: string
let cloud: Cloud
let token: string
let warnings: string[]
let agent: Agent
/**
 * Each store that a test opens is put here, so that `afterEach` can close it even when the test
 * fails midway.
 */
const stores: Store[] = []

/** A runtime of its own, as on another computer. */
function open(name: string): Store & Required<Pick<Store, 'reportActivity'>> {
  // Opening the same name twice gives a runtime that has started anew over the same home folder;
  // another name stands for another computer. With a freshness of 0, fetched memory doesn't count
  // as fresh, so tests needn't wait to see what another runtime sent.
  const store = openCloudStore({
    baseUrl: cloud.apiUrl,
    // Read at each request rather than once, so that a test can change `token` under a store that
    // is already open.
    token: () => token,
    home: join(folder, name),
    connection: { id: `app-server-${name}`, deviceId: name, name },
    memoryFreshForMs: 0,
    warn: message => warnings.push(message),
  })
  stores.push(store)
  return store as ReturnType<typeof open>
}

let store: ReturnType<typeof open>
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'cloud-store-'))
  warnings = []
  cloud = await startCloud()
  token = cloud.createApiKey()
  store = open('desk')
  agent = await store.createAgent({ name: 'Fern', memory: [{ label: 'human', value: 'Likes tea.' }] })
})
afterEach(async () => {
  // Stores close while the service still answers and their folders still exist, since closing
  // waits for reports and memory work. `splice(0)` also empties the list, so the next test doesn't
  // close these stores again.
  await Promise.all(stores.splice(0).map(opened => opened.close()))
  await cloud.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * A function, because `agent` is only set in `beforeEach`. The id `default` is the same for every
 * agent's main chat; `agent_id` tells them apart.
 */
const chat = () => ({ agent_id: agent.id, conversation_id: 'default' })
const said = (text: string): StoredMessage => ({
  id: store.newMessageId(),
  role: 'user',
  content: text,
  timestamp: Date.now(),
  otid: `otid of ${text}`,
})

test('agents and chats live in the account, where another runtime finds them', async () => {
  // Everything is changed through one runtime and then read through another that has an empty
  // home, so what it finds can only come from the account.
  await store.updateAgent(agent.id, { model: 'p/m', system: '' })
  const trip = await store.createConversation(agent.id, { summary: 'Trip' })
  await store.updateConversation({ conversation_id: trip.id }, { archived: true })
  const other = open('laptop')
  expect(await other.retrieveAgent(agent.id)).toMatchObject({ name: 'Fern', model: 'p/m', system: '' })
  // An archived chat is left out of a plain listing and appears only when archived ones are asked
  // for.
  expect(await other.listConversations(agent.id)).toEqual([])
  expect(await other.listConversations(agent.id, { archive_status: 'archived' })).toMatchObject([{ summary: 'Trip' }])
  const memory = other.memory(agent.id)
  // Listing makes the clone. Without it there would be no folder, and the check after the deletion
  // would pass without proving anything.
  await memory.list()
  await other.deleteAgent(agent.id)
  expect(existsSync(memory.folder)).toBe(false)
  // The first runtime wasn't told of the deletion; it learns of it because it asks the service
  // each time.
  await expect(store.retrieveAgent(agent.id)).rejects.toThrow(NotFound)
  await expect(store.retrieveConversation({ conversation_id: trip.id })).rejects.toThrow('not found')
})

test('a message is listed as it was streamed, in whole pages, and stored once when an answer is lost', async () => {
  const reply: StoredMessage = {
    id: store.newMessageId(),
    role: 'assistant',
    content: [
      { type: 'thinking', thinking: 'Hm.' },
      { type: 'text', text: 'Tea?' },
    ],
    timestamp: Date.now(),
    api: 'a',
    provider: 'p',
    model: 'm',
    usage: {},
    stopReason: 'end_turn',
  }
  const messages = [said('Hello'), reply, said('Yes')]
  // One attempt loses its reply and another gets a 503, so the append has to be repeated. The
  // messages carry ids made here, and the exact comparison below shows that no repetition stored
  // them twice.
  cloud.fail('POST /v1/conversations/*', 'drop reply')
  cloud.fail('POST /v1/conversations/*', { status: 503 })
  await store.appendMessages(chat(), messages)
  expect(await store.activeMessages(chat())).toEqual(messages)
  const records = messages.flatMap(message => store.messageRecords(message))
  expect(await store.listMessages(chat(), { limit: 10, order: 'asc' })).toEqual({
    messages: records,
    has_more: false,
    next_before: null,
  })
  // `records` runs from oldest to newest, so without its first one, and reversed, it is the newest
  // page. The page ends at `reply.id` and the older one holds only "Hello": the border falls
  // between messages and doesn't cut through the reply, even though the limit is 2.
  const page = await store.listMessages(chat(), { limit: 2, order: 'desc' })
  expect(page).toEqual({ messages: records.slice(1).reverse(), has_more: true, next_before: reply.id })
  const older = await store.listMessages(chat(), { limit: 2, order: 'desc', before: reply.id })
  expect(older).toMatchObject({ messages: [{ content: 'Hello', otid: 'otid of Hello' }], has_more: false })
})

test('a summary comes first for the model, and what it stands for is still found', async () => {
  const [old, recent, later] = [said('Old words'), said('Recent words'), said('Later')]
  await store.appendMessages(chat(), [old, recent])
  const prompt = { content: 'Be kind.', coreMemory: '', rawSystemHash: 'x', compiledAt: new Date().toISOString() }
  // Null stands for a chat without a saved prompt. After saving, `content` and the other fields
  // must come back as the one object they were, although they are sent apart.
  expect(await store.readSystemPrompt(chat())).toBeNull()
  await store.saveSystemPrompt(chat(), prompt)
  expect(await store.readSystemPrompt(chat())).toEqual(prompt)
  // Compacting from `recent` takes `old` out of what the model gets and puts the summary in its
  // place; messages appended later follow as usual.
  const summary = await store.compact(chat(), { summary: 'We talked.', firstKeptId: recent.id, stats: {} })
  await store.appendMessages(chat(), [later])
  expect(await store.activeMessages(chat())).toEqual([summary, recent, later])
  // Holds both of the words searched for below. The search must leave it out because its chat is
  // hidden.
  const hidden = await store.createConversation(agent.id, { hidden: true })
  await store.appendMessages({ agent_id: agent.id, conversation_id: hidden.id }, [said('Label this: old words')])
  // Case and word order don't matter: "WORDS old" finds "Old words" first, as it has both words,
  // then "Recent words", which has one. An array pattern must match in length too, so a hit from
  // the hidden chat would fail the test.
  expect(await store.searchMessages(agent.id, 'WORDS old', 5)).toMatchObject([
    { id: old.id, conversation_id: 'default' },
    { content: 'Recent words' },
  ])
  const from = (id: string) => Array.fromAsync(store.messagesFrom(chat(), id))
  // Reading starts with the named message itself, reaches back past the compaction and leaves the
  // summary out.
  expect([await from(old.id), await from(recent.id)]).toEqual([
    [old, recent, later],
    [recent, later],
  ])
  // A second compaction from the same message replaces the first summary instead of adding to it.
  const again = await store.compact(chat(), { summary: 'Much later.', firstKeptId: recent.id, stats: {} })
  expect(await store.activeMessages(chat())).toEqual([again, recent, later])
})

test('what was said in an account is also found by when it was said', async () => {
  // Without an offset the time is read as local time; noon keeps it well away from either end of
  // the day.
  const rain = { ...said('Rain.'), timestamp: Date.parse('2026-04-12T12:00') }
  // The second message has "2026" in its words, so a search by words alone would prefer it. With
  // days included, the message said on that day has to come first.
  await store.appendMessages(chat(), [rain, said('2026 is a good year.')])
  const [first] = await store.searchMessages(agent.id, '2026-04-12', 5, undefined, true)
  expect(first).toMatchObject({ content: 'Rain.' })
})

test('memory is one and the same on every computer', async () => {
  const other = open('laptop')
  const path = 'tea.md'
  const text = (words: string) => `---\nname: Tea\ndescription: About tea\n---\n${words}\n`
  // `human.md` comes from the memory block that `beforeEach` gave when it created the agent.
  expect(await store.memory(agent.id).read('human.md')).toContain('Likes tea.')
  await store.memory(agent.id).write(path, text('Green'), 'Note the tea')
  expect(await other.memory(agent.id).read(path)).toBe(text('Green'))
  expect((await other.memory(agent.id).history({ limit: 1 }))[0]).toMatchObject({ message: 'Note the tea' })

  // Both change something while the service is away.
  const end = cloud.fail('* /v1/git/*', { status: 503 }, 100)
  // During the outage each runtime still writes to its own clone. The write succeeds, and that it
  // wasn't sent is told only through `warn`.
  await store.memory(agent.id).write(path, text('Black'), 'Another tea')
  await other.memory(agent.id).write('cup.md', text('Blue'), 'A cup')
  expect(warnings.join()).toContain("couldn't be sent")
  end()
  expect(await store.memory(agent.id).read(path)).toBe(text('Black'))
  await store.memory(agent.id).write('pot.md', text('Big'), 'A pot')
  await other.memory(agent.id).write('spoon.md', text('Small'), 'A spoon')
  // The list holds what both wrote during and after the outage, so the two histories were joined
  // and neither replaced the other.
  const names = (await store.memory(agent.id).list()).entries.map(entry => entry.relative_path)
  expect(names).toEqual(['MEMORY.md', 'cup.md', 'human.md', 'pot.md', 'spoon.md', 'tea.md'])
})

test('what an outage kept on this computer is sent by the next contact, and called waiting until then', async () => {
  const memory = store.memory(agent.id)
  const pending = async () => (await memory.list()).sync_pending
  const told: string[][] = []
  // No clone exists yet. The folder comes under watch when the first `pending()` below lists the
  // memory and thereby clones it.
  store.watchMemory((_, paths) => told.push(paths))
  expect(await pending()).toBe(false)
  let end = cloud.fail('* /v1/git/*', { status: 503 }, 100)
  await memory.write('a.txt', 'a', 'a')
  expect(await pending()).toBe(true)
  // The watch reports with a delay, hence the waiting. Its report also sets off another exchange,
  // which fails as well, so the write must still count as pending afterwards.
  await vi.waitFor(() => expect(told.flat()).toContain('a.txt'))
  expect(await pending()).toBe(true)
  // Emptied in place, because the listener keeps pushing to this same array.
  told.length = 0
  end()
  // A mere read.
  await memory.notes()
  expect(await open('laptop').memory(agent.id).read('a.txt')).toBe('a')
  // An empty list of paths tells that the exchange has caught up, without naming a changed file.
  await vi.waitFor(() => expect(told).toContainEqual([]))
  expect(await pending()).toBe(false)

  // A runtime that has started anew knows of nothing but the folder.
  end = cloud.fail('* /v1/git/*', { status: 503 }, 100)
  await memory.write('b.txt', 'b', 'b')
  // Closed before the outage ends, so this runtime can't send `b.txt` any more. `afterEach` closes
  // it once more, which `close` has to bear.
  await store.close()
  end()
  // The same home folder with a new store: the unsent commit is found in the clone, and the first
  // listing sends it.
  expect((await open('desk').memory(agent.id).list()).sync_pending).toBe(false)
  expect(await open('phone').memory(agent.id).read('b.txt')).toBe('b')
})

test('a note is no younger where it is fetched than where it was written', async () => {
  // The first call for a name clones and the next one fetches into that clone, so both ways by
  // which a file arrives are covered.
  const ageOn = async (name: string, path: string) => {
    const memory = open(name).memory(agent.id)
    await memory.read(path)
    return statSync(join(memory.folder, path)).mtimeMs
  }
  const write = async (path: string) => {
    await store.memory(agent.id).write(path, 'a', 'a')
    // Taken after the write has ended, so it is the latest time the note can bear. A plain
    // checkout would stamp the file with the later time of its arrival.
    return Date.now()
  }
  const first = await write('a.txt')
  expect(await ageOn('laptop', 'a.txt')).toBeLessThanOrEqual(first)
  const second = await write('b.txt')
  expect(await ageOn('laptop', 'b.txt')).toBeLessThanOrEqual(second)
})

test('a note that was changed here and not committed, and elsewhere too, is named as what holds the exchange', async () => {
  const memory = store.memory(agent.id)
  await memory.write('a.txt', 'a', 'a')
  const other = open('laptop').memory(agent.id)
  await other.write('a.txt', 'theirs', 'a')
  // Written past the store, as an editor would do it: the file differs from the last commit, and
  // the laptop's version is already in the account.
  writeFileSync(join(memory.folder, 'a.txt'), 'mine')
  // As some people have it for all their repositories.
  execFileSync('git', ['config', 'merge.autoStash', 'true'], { cwd: memory.folder })
  // Git's own stashing mustn't hide the clash; the listing has to say that the exchange is held.
  expect((await memory.list()).sync_held).toBe(true)
  // Saving through the store commits the change, which lets the exchange go on.
  await memory.write('a.txt', 'mine', 'Save it')
  expect((await memory.list()).sync_held).toBe(false)
  // The version saved here wins over "theirs". The final newline was in neither write.
  expect(await other.read('a.txt')).toBe('mine\n')
})

test('two computers that change the same lines lose neither side, and nobody has to settle it', async () => {
  const other = open('laptop')
  const write = (from: Store, ...lines: string[]) =>
    from.memory(agent.id).write('MEMORY.md', `${['# Memory', ...lines].join('\n')}\n`, lines.at(-1))
  // Each listing also checks that nothing is left paused or unsent, so a clash that waited for a
  // person would fail here.
  const list = async (from: Store) => {
    const { entries, sync_paused, sync_pending } = await from.memory(agent.id).list()
    expect([sync_paused, sync_pending]).toEqual([false, false])
    return Object.fromEntries(entries.map(entry => [entry.relative_path, entry.content]))
  }
  async function atOnce(mine: string[], theirs: string[]) {
    // Brings the laptop up to date first, so that both sides change the same starting version. The
    // desk then commits during the outage and the laptop sends first, which leaves the joining to
    // the desk's next listing.
    await list(other)
    const end = cloud.fail('* /v1/git/*', { status: 503 }, 100)
    await write(store, ...mine)
    end()
    await write(other, ...theirs)
    const files = await list(store)
    expect(await list(other)).toEqual(files)
    return files
  }
  await write(store, '- Tea')
  // Both add a line after "- Tea": both lines are kept, the desk's before the laptop's.
  const both = await atOnce(['- Tea', '- Mine'], ['- Tea', '- Theirs'])
  expect(both['MEMORY.md']).toBe('# Memory\n- Tea\n- Mine\n- Theirs\n')
  // Both replace the same lines, so one file can't hold both. The desk's text stays in
  // `MEMORY.md`, and the laptop's goes to a file beside it.
  const files = await atOnce(['- Green tea'], ['- Black tea'])
  expect(files['MEMORY.md']).toBe('# Memory\n- Green tea\n')
  expect(files['MEMORY-other-version.md']).toBe('# Memory\n- Black tea\n')
})

test('the local overview neither clones nor fetches', async () => {
  const memory = open('laptop').memory(agent.id)
  await expect(memory.listLocal()).rejects.toThrow('There is no copy')
  const before = await memory.list()
  await store.memory(agent.id).write('x.txt', 'x', 'x')
  // `x.txt` is in the account by now, yet the local listing must still agree with the one taken
  // before it was written.
  expect(before).toMatchObject(await memory.listLocal())
})

test('the service knows who runs a chat, and keeps a second runtime out of it', async () => {
  const working = { status: 'SENDING_API_REQUEST', active_run_ids: ['run-1'] }
  const idle = { status: 'WAITING_ON_INPUT', active_run_ids: [] }
  const other = open('laptop')
  // Not awaited on purpose: the append that follows has to wait for this report by itself.
  void store.reportActivity(chat(), working)
  await store.appendMessages(chat(), [said('Mine')])
  await other.reportActivity(chat(), working)
  // The laptop's report resolves although the desk runs the chat; the refusal comes out when it
  // tries to write.
  await expect(other.appendMessages(chat(), [said('Theirs')])).rejects.toThrow('conflicting listener')
  // The answers stand in the order desk, laptop. A runtime isn't busy "elsewhere" on account of
  // its own run.
  const isBusy = () => Promise.all([store, other].map(one => one.isBusyElsewhere!(chat())))
  expect(await isBusy()).toEqual([false, true])
  await store.reportActivity(chat(), idle)
  expect(await isBusy()).toEqual([false, false])
  await other.reportActivity(chat(), working)
  await other.appendMessages(chat(), [said('Now theirs')])
  expect(await store.activeMessages(chat())).toMatchObject([{ content: 'Mine' }, { content: 'Now theirs' }])

  // Theirs slept in the midst of its answer.
  cloud.setRuntimeStatus(agent.id, 'default', null)
  await store.reportActivity(chat(), working)
  await other.reportActivity(chat(), working)
  // Left waiting while the desk runs the chat. It has to go through once the desk is idle, and
  // behind what the desk wrote meanwhile.
  const late = other.appendMessages(chat(), [said('Late')])
  await store.appendMessages(chat(), [said('Meanwhile')])
  await store.reportActivity(chat(), idle)
  // It sleeps once more before it has heard of the end.
  vi.setSystemTime(Date.now() + 3_600_000)
  // Without fake timers, `setSystemTime` moves only the date while real timers run on. The date
  // has to be put right even if the test fails.
  onTestFinished(() => void vi.useRealTimers())
  await late
  expect((await store.activeMessages(chat())).slice(2)).toMatchObject([{ content: 'Meanwhile' }, { content: 'Late' }])
})

test('a renewed token is used at once, and a refusal is told in the service’s own words', async () => {
  const good = token
  let asked = 0
  const renewing = openCloudStore({
    baseUrl: cloud.apiUrl,
    // The first request gets an outdated token and the next question the good one, so the call
    // succeeds only if the store asks again after the refusal.
    token: () => (asked++ === 0 ? 'old' : good),
    home: folder,
    connection: { id: 'x', deviceId: 'x', name: 'x' },
  })
  stores.push(renewing)
  expect(await renewing.retrieveAgent(agent.id)).toMatchObject({ id: agent.id })
  // This time asking again yields the same bad token, so the refusal must reach the caller.
  token = 'wrong'
  await expect(store.retrieveAgent(agent.id)).rejects.toThrow('no longer valid')
})
