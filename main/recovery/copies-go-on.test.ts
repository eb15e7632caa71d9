// What a person does with a copy afterwards: chats that were restored or converted are chats like any other.
import { randomUUID } from 'node:crypto'
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startCloud } from '../../platform/cloud/index.ts'
import { receivedFolder } from '../../platform/letta-runtime/received-folder.ts'
import { startModelServer } from '../../platform/model-server.fixture.ts'
import { loadHistory } from '../chat/history/history.ts'
import { searchMessages } from '../chat/history/message-search.ts'
import { sendReminderNote } from '../chat/reminder-notes.ts'
import { assertWritableConversation, HISTORY_READ_ONLY } from '../chat/writable.ts'
import { validateConversation } from '../intentions/audience/conversation-check.ts'
import { recoveryFixture } from './fixture/recovery.ts'

// Makes companions with the recovery fixture, backs them up, restores them, and then uses the
// copies as a person would. The large test runs once for each source on a copy that copyFrom has
// prepared and opened by hand; the other tests build their own. A test sends a copy messages only
// after openByHand. Where source and copy have different fixtures, the copy's side reads the
// backup through a spy on openStore, which has to stay in place until the restore is done.
vi.setConfig({ testTimeout: 240_000 })

type Fixture = Awaited<ReturnType<typeof recoveryFixture>>

/**
 * Summarises the main chat only, so the named chat that copyFrom makes keeps its messages as they
 * are.
 */
const compact = ({ live }: Fixture, agent_id: string) =>
  live.control.request(
    'execute_command',
    { command_id: 'compact', runtime: { agent_id, conversation_id: 'default' } },
    60_000,
  )

/** A companion with a summarised main chat and a named one, made where it is said, and its copy on this computer. */
async function copyFrom(source: 'local' | 'cloud') {
  // For a local source both names mean the same fixture, and `there !== here` tells the cases
  // apart later on.
  const here = await recoveryFixture()
  let there = here
  if (source === 'cloud') {
    const cloud = await startCloud()
    onTestFinished(cloud.close)
    there = await recoveryFixture({ backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` })
  }
  const agentId = await there.newCompanion()
  // The order of these turns matters: the heron comes before the summary and the otter after it,
  // so the tests can look for a message on either side. The call of X leaves a tool call in both
  // stretches.
  await there.say(agentId, '!think Hm.\n!call X {} => ok\n!say The heron came.')
  for (const words of ['It stayed.', 'It left.']) await there.say(agentId, `!say ${words}`)
  await compact(there, agentId)
  await there.say(agentId, '!call X {} => ok\n!say The otter came.')
  // Null starts a new chat beside the main one. The large test expects to find exactly one such
  // chat in the copy.
  await there.say(agentId, '!say A named chat.', { conversationId: null })
  const snapshot = await there.backUp(agentId)
  // The snapshot lies in the store of the other fixture, so this one has to open that store to
  // restore it.
  if (there !== here) vi.spyOn(here.backupFolder, 'openStore').mockImplementation(() => there.backupFolder.openStore())
  const restored = await here.restore(snapshot)
  // Looking writes nothing into it, or it couldn't be opened any more.
  await loadHistory(here.live, `main:${restored.copy}`, 100)
  await here.live.control.requestChunks('list_memory', { agent_id: restored.copy, include_references: true })
  await expect(sendReminderNote(here.road, restored.copy, 'Tea')).rejects.toThrow('Automatic turns are disabled')
  await here.openByHand(restored.receipt.id)
  // Ends the loan of the other store: from here on, `here` backs up into its own, as the large
  // test does with the copy.
  vi.restoreAllMocks()
  return { here, ...restored }
}

test.each([
  ['local', 'native-all-conversations'],
  ['cloud', 'translated-native'],
] as const)(
  'chats from %s are listed, searched, continued, compacted and backed up again',
  async (source, coverage) => {
    const { here, copy, result } = await copyFrom(source)
    const { live, conversations, say, road, fences } = here
    const main = `main:${copy}`
    // Loads the history anew on each call, so that every check sees what the turns before it have
    // added.
    const rowsOf = async (chatId: string) => (await loadHistory(live, chatId, 100)).rows
    const kinds = async () => (await rowsOf(main)).map(({ kind }) => kind)
    expect(result.contextCoverage).toBe(coverage)
    // Both go by the standard prompt.
    expect((await (await live.connection.ensureClient()).agents.retrieve(copy)).system).toBeNull()
    // Asks only that each kind is there, in whatever order and number.
    expect(await kinds()).toEqual(expect.arrayContaining(['compaction', 'user', 'tool_call', 'assistant']))
    for (const word of ['heron', 'otter']) expect(await searchMessages(here, copy, word)).not.toEqual([])
    const named = (await conversations.listConversations(copy)).filter(chat => !chat.main)
    expect(named).toHaveLength(1)
    expect((await say(copy, '!say On.', { conversationId: named[0]!.id })).end.error).toBeUndefined()

    const volumes = await conversations.listHistory(copy)
    // Only the conversion from the cloud makes history volumes, here one for the summarised main
    // chat. The named chat was never summarised and has none. For a local source the list is empty
    // and the loop below doesn't run.
    expect(volumes.map(({ history }) => history!.of)).toEqual(source === 'cloud' ? ['main'] : [])
    for (const volume of volumes) {
      expect(JSON.stringify(await rowsOf(volume.id))).toContain('The heron came.')
      // The record alone keeps it read-only, also when the chat's own marks are lost.
      const { history: _, ...unmarked } = volume
      live.conversations.set(volume.id, unmarked)
      await expect(assertWritableConversation(live, volume.id)).rejects.toThrow(HISTORY_READ_ONLY)
      // Sending reports the refusal in its result, where the check above throws it.
      expect(await here.send(copy, 'Hi', { conversationId: volume.id })).toMatchObject({ error: HISTORY_READ_ONLY })
      const client = await live.connection.ensureClient()
      // For one call the runtime answers with a bare conversation, without tags or an archived
      // mark, so the refusal can't rest on that answer.
      vi.spyOn(client.conversations, 'retrieve').mockResolvedValueOnce({ id: volume.id, agent_id: copy })
      await expect(validateConversation(live, {} as never, () => '', copy, volume.id)).rejects.toThrow(
        HISTORY_READ_ONLY,
      )
    }

    // Opened by hand, it is lent nothing, has none of the runtime's own tools, and is never woken.
    const lend = vi.fn()
    // Both ways of lending tools lead to the same spy, so a single check below covers them.
    Object.assign(road, { toolLenders: [{ toolsFor: lend }], connectorToolsFor: lend })
    const secret = randomUUID()
    await say(copy, `!call Bash {"command":"echo ${secret} | rev"}\n!call MessageChannel {}\n!say $results`)
    // The chat already has the calls of X from before the backup, so only the last two belong to
    // this turn.
    const calls = (await rowsOf(main)).filter(row => row.kind === 'tool_call').slice(-2)
    expect(calls.map(call => [call.toolName, call.result?.isError])).toEqual([
      ['Bash', true],
      ['MessageChannel', true],
    ])
    expect(lend).not.toHaveBeenCalled()
    await expect(sendReminderNote(road, copy, 'Tea')).rejects.toThrow('Automatic turns are disabled')

    // From here on the copy is no longer held to manual use: lending works again, with nothing to
    // lend, and once the fence is gone Bash may run.
    Object.assign(road, { toolLenders: [], connectorToolsFor: async () => [] })
    fences.unfenceAgentForRecovery(copy)
    // With useConfigOnly git doesn't guess a name from the computer's user, so the commit succeeds
    // only if the copy's notes have an author configured. An empty commit is enough to show who
    // that is.
    const command = `cd '${here.memoryOf(copy)}' && git -c user.useConfigOnly=true commit -q --allow-empty -m Mine && git log -1 --format=by:%an`
    await say(copy, `!call Bash ${JSON.stringify({ command })}\n!say $result`)
    expect(JSON.stringify((await rowsOf(main)).at(-1))).toContain('by:Wren (recovery copy)')
    await compact(here, copy)
    expect(await kinds()).toContain('compaction')
    expect((await say(copy, '!say After.')).end.error).toBeUndefined()
    // The second backup starts from a native companion whatever the first source was, so a copy
    // converted from the cloud also counts as `native-all-conversations` now.
    const again = await here.backUp(copy)
    expect([(await again.check()).ok, (await here.preview(again)).contextCoverage]).toEqual([
      true,
      'native-all-conversations',
    ])
  },
)

test('a companion that moves to an account still goes by the standard prompt', async () => {
  const here = await recoveryFixture()
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const account = { backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${cloud.createApiKey()}` }
  const there = await recoveryFixture(account)
  const client = await there.live.connection.ensureClient()
  const snapshot = await here.backUp(await here.newCompanion())
  // Goes the other way than copyFrom: the account's side reads a backup from the local store.
  vi.spyOn(there.backupFolder, 'openStore').mockImplementation(() => here.backupFolder.openStore())
  const { copy } = await there.restore(snapshot)
  vi.restoreAllMocks()
  expect((await client.agents.retrieve(copy)).system).toBeNull()
})

test('a copy isn’t told that its notes were changed, until somebody does so', async () => {
  const here = await recoveryFixture()
  const agentId = await here.newCompanion()
  const note = { path: 'people/ana', text: 'Born on 3 March.', description: 'My sister' }
  await here.say(agentId, `!call memory_insert ${JSON.stringify(note)}\n!say Noted.`)
  // This server gives the same answer to everything and keeps the requests, which lets the test
  // read what the model was told. It is connected only after the note is written, because it
  // wouldn't follow a `!call` line.
  const { url, asked } = await startModelServer(() => 'Well.')
  const fields = { baseUrl: url }
  await here.live.control.request('connect_provider', { provider_id: 'openai-compatible', fields })
  const client = await here.live.connection.ensureClient()
  await client.agents.update(agentId, { model: 'openai-compatible/large' })

  const { copy, receipt } = await here.restore(await here.backUp(agentId))
  await here.openByHand(receipt.id)
  // Sends a message and looks at the first message of the latest request. Each call is a turn of
  // its own, so the unchanged case has to be checked before the file is edited.
  const isTold = async () => {
    await here.say(copy, 'Hello')
    return String(asked.at(-1)!.messages[0]!.content).includes('Changed in your memory')
  }
  expect(await isTold()).toBe(false)
  expect(asked.at(-1)!.messages[0]!.content).toContain('You can’t use tools in this chat')
  // Writes to the file directly, past the companion's own tools, as somebody else's change would.
  appendFileSync(join(here.memoryOf(copy), 'people/ana.md'), 'In Oslo.\n')
  expect(await isTold()).toBe(true)
})

test('photos and files that came through bots stay with the copy when the old companion is deleted', async () => {
  const here = await recoveryFixture()
  const agentId = await here.newCompanion()
  const folderOf = (id: string) => receivedFolder(join(here.nativeStore, '..'), id, 'default')
  // The file is there before the message that names its path, as with a real delivery.
  async function receive(name: string) {
    const path = join(folderOf(agentId), name)
    mkdirSync(folderOf(agentId), { recursive: true })
    writeFileSync(path, `This is ${name}.`)
    await here.say(agentId, `!say Kept.\n<attachment kind="file" name="${name}" local_path="${path}" />`)
  }
  await receive('lease.txt')
  // A backup may take minutes.
  vi.spyOn(here.surroundings, 'captureChannelInventory').mockImplementationOnce(async () => {
    // Arrives while backUp is already running, so the backup has to take in a file and a message
    // that weren't there when it began.
    await receive('late.txt')
    return { routes: [], bots: [] }
  })
  const { copy } = await here.restore(await here.backUp(agentId))
  const client = await here.live.connection.ensureClient()
  await client.agents.delete(agentId)
  // The originals are gone, so the reads at the end can only succeed from files of the copy's own.
  expect(existsSync(folderOf(agentId))).toBe(false)
  const paths = [...(await here.wordsIn(`main:${copy}`)).join().matchAll(/local_path="([^"]*)"/g)].map(
    ([, path]) => path!,
  )
  // The paths within the messages have to lead to the copy's folder, also for the file that came
  // late.
  expect(paths).toEqual(['lease.txt', 'late.txt'].map(name => join(folderOf(copy), name)))
  expect(paths.map(path => readFileSync(path, 'utf8'))).toEqual(['This is lease.txt.', 'This is late.txt.'])
})
