/*
 * Takes restores from end to end, and then their parts one by one. The first two tests archive a
 * companion with two chats and finalize plans made from it: one with the fixture's own
 * verification, the other with played verifiers, so that a failure falls at a chosen step. The
 * rest give the exchange of files, the throw-away runtime, the comparison and the paging small
 * inputs made by hand. Diagnostics, the environment and the passing work are shared beyond a
 * single test, so whoever changes them puts them back.
 */
import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { openAppServerClient } from '#letta-client'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { writeFile } from '../../backup/fixture/store.ts'
import { readOwned } from '../../backup/native/capture-native-state.ts'
import { inspect } from '../../backup/native/inspect-archive.ts'
import { agentPath, fingerprint, type NativeArchive } from '../../backup/native/native-archive.ts'
import { TemporaryFolders, temporaryFolders } from '../../system/temporary-folders.ts'
import { passingWork } from '../passing-work.ts'
import { compareObservation, type ObservedConversation, type VerificationInput } from './compare-observation.ts'
import { configureNativeDiagnostics } from './diagnostics.ts'
import { nativeRestoreFixture } from './fixture/native-restore.ts'
import { observeStore } from './observe-store.ts'
import { startPrivateRuntime } from './private-runtime.ts'
import { Publication } from './publication.ts'
import { verifyNativeStateWithRuntime } from './verify-with-runtime.ts'

vi.setConfig({ testTimeout: 120_000 })

/**
 * Echoes what is expected, so the comparison passes without a runtime being started.
 */
const agreeing = async ({ agentId, expectedConversations: conversations }: VerificationInput) => ({
  runtimeVersion: '0.34.36',
  agentId,
  conversations,
})

async function withSource() {
  const fixture = await nativeRestoreFixture()
  const { say, live } = fixture
  const agentId = await fixture.newCompanion()
  await say(agentId, '!think Hm.\n!call X {} => ok\n!say First.')
  await say(agentId, '!say Second.')
  const runtime = { agent_id: agentId, conversation_id: 'default' }
  // Compacts the main chat after two turns, so that the archive holds a summary as well as a
  // thought, a tool call and plain replies.
  await live.control.request('execute_command', { command_id: 'compact', runtime })
  // Without a conversation id the words open a second chat, whose new id the restore has to give
  // back through `conversationIds`.
  const { chat } = await say(agentId, '!say Named.', { conversationId: null })
  const rollbacks = () => readdirSync(fixture.nativeStore).filter(name => name.startsWith('.native-rollback-'))
  return { ...fixture, agentId, chat, rollbacks, archive: await fixture.archiveOf(agentId) }
}

/** Everything but the identities. */
async function wordsOf(archive: NativeArchive) {
  const chats = (await inspect(archive)).conversations.map(({ lines }) => JSON.stringify(lines))
  // Leaves the key and drops the value: `{"id":"x","role":"user"}` becomes `{id,"role":"user"}`. A
  // `parentId` of null has no quotes and stays, so a first entry must still be first. Sorting
  // makes the order of the chats irrelevant.
  return chats
    .map(text => text.replace(/"(id|parentId|firstKeptEntryId|agent_id|conversation_id)":"[^"]+"/g, '$1'))
    .sort()
}

test.each([false, true])('a companion comes back word for word under new identities (staged: %s)', async isStaged => {
  const { agentId, archive, archiveOf, chat, plan, finalize, nativeStore, rollbacks, say } = await withSource()
  const made = await plan(archive, isStaged ? { stagingDir: join(temporaryFolder(), 'plan') } : {})
  const copy = made.destinationAgentId
  // `in` binds tighter than `===`, so this asks of each file whether having `read` agrees with
  // `isStaged`. Only a staged plan leaves its bytes on disk.
  expect(made.archive.files.every(file => 'read' in file === isStaged)).toBe(true)
  await finalize(made)
  await expect(finalize(made)).rejects.toThrow('Native recovery: unknown or consumed restore plan')

  const again = await archiveOf(copy)
  expect(await wordsOf(again)).toEqual(await wordsOf(archive))
  expect((await inspect(again)).agent).toMatchObject({ name: 'Copy', model: 'built-in/companion', hidden: false })
  expect(made.expectedConversations.flatMap(({ compactions }) => compactions)).toHaveLength(1)
  // The source companion lives in the same store, and must come out of the restore byte for byte
  // as it was archived.
  expect(await fingerprint(await readOwned(nativeStore, agentId))).toBe(await fingerprint(archive.files))
  expect(rollbacks()).toEqual([])
  // Being readable isn't enough: the copy must also take another turn in the second chat, under
  // that chat's new id.
  const { end } = await say(copy, '!say On.', { conversationId: made.conversationIds.get(chat.id)! })
  expect(end).not.toHaveProperty('error')

  await expect(plan(archive, { destinationAgentId: agentId })).rejects.toThrow('destination must be fresh')
  await expect(plan(archive, { destinationAgentId: copy })).rejects.toThrow('destination is not an empty fresh agent')
})

test('a failure before the publication leaves the store as it was; one after it keeps the former files', async () => {
  const { archive, plan, finalize, nativeStore, rollbacks } = await withSource()
  const played = { verifyNative: agreeing, reloadAndVerify: agreeing }
  // Names the right companion but lists no chats, which makes the comparison fail.
  const blind = async (input: VerificationInput) => ({ ...(await agreeing(input)), conversations: [] })
  // Each attempt needs its own plan, since finalizing consumes one even when it fails. `before` is
  // taken ahead of the attempt, and `state` reads the store anew at each call.
  const fresh = async () => {
    const made = await plan(archive)
    const state = async () => fingerprint(await readOwned(nativeStore, made.destinationAgentId))
    return { made, state, before: await state(), record: join(nativeStore, agentPath(made.destinationAgentId)) }
  }

  const unread = await fresh()
  configureNativeDiagnostics({ retainFailedStaging: true })
  const { message } = await finalize(unread.made, { verifyNative: blind }).catch(error => error)
  configureNativeDiagnostics({})
  // Catches the path of the staged copy. Once kept, that folder is no longer removed by the
  // restore, so the test does it.
  const kept = /2 conversations written, 0 listed; not listed: default, local-conv-\S+ \[staged copy kept at (.+)\]$/
  rmSync(kept.exec(message)![1]!, { recursive: true })
  expect(await unread.state()).toBe(unread.before)

  const idle = { ...played, withStoppedRuntime: async () => {} }
  await expect(finalize((await fresh()).made, idle)).rejects.toThrow('runtime owner did not publish restore')

  const replaced = await fresh()
  // Puts a copy with the same bytes in place of the record. The fingerprint stays equal, so only
  // the check of the file's identity can refuse this.
  cpSync(replaced.record, `${replaced.record}.twin`)
  renameSync(`${replaced.record}.twin`, replaced.record)
  await expect(finalize(replaced.made, played)).rejects.toThrow('destination changed before publication')

  const colliding = await fresh()
  // Somebody else's record takes the folder of a chat that is about to arrive. The target exists
  // and isn't among the former files, so `install` refuses before it moves anything.
  const taken = join(nativeStore, dirname(colliding.made.archive.files.find(file => /\/Y29u/.test(file.path))!.path))
  writeFile(join(taken, 'conversation.json'), '{"agent_id":"another"}')
  await expect(finalize(colliding.made, played)).rejects.toThrow(
    'publication failed; destination must remain inactive. Native recovery: destination path collision',
  )
  rmSync(taken, { recursive: true })
  expect([await colliding.state(), rollbacks()]).toEqual([colliding.before, []])

  const late = await fresh()
  const former = readFileSync(late.record, 'utf8')
  await expect(finalize(late.made, { ...played, reloadAndVerify: blind })).rejects.toThrow(
    `must remain inactive; original records retained at ${join(nativeStore, '.native-rollback-')}`,
  )
  // The list of rollback folders was empty a few lines above, so the first one belongs to this
  // attempt. It holds the former record while the store has the new files.
  expect(readFileSync(join(nativeStore, rollbacks()[0]!, agentPath(late.made.destinationAgentId)), 'utf8')).toBe(former)
  expect(await late.state()).toBe(await fingerprint(late.made.archive.files))
})

test('an exchange that fails half-way is undone, folder by folder', async () => {
  const old = { 'agents/a.json': 'old', 'conversations/main/conversation.json': 'old' }
  const store = temporaryFolder(old)
  const filesAt = (paths: string[]) => paths.map(path => ({ path, bytes: Buffer.from('new') }))
  // Runs while `install` is still writing the incoming files, so after its first look at the
  // targets. The collision is then met only at the last move.
  const intruding = async () => {
    writeFile(join(store, 'conversations/late/conversation.json'), 'theirs')
    return Buffer.from('new')
  }
  const late = { path: 'conversations/late/conversation.json', size: 3, sha256: '', read: intruding }
  const files = [...filesAt([...Object.keys(old), 'conversations/named/conversation.json']), late]
  const publication = new Publication(store, filesAt(Object.keys(old)), files)
  await expect(publication.install()).rejects.toThrow('destination path collision')
  // By now two units have moved out and three were due in. The fifth failed, so the new chat
  // already stands in the store and `undo` has four moves to take back.
  expect(existsSync(join(store, 'conversations/named'))).toBe(true)
  await publication.undo()
  // The intruder's folder was never moved by the publication, so `undo` leaves it. The rollback
  // folder is gone, along with the new files.
  expect([readdirSync(store), readdirSync(join(store, 'conversations'))]).toEqual([
    ['agents', 'conversations'],
    ['late', 'main'],
  ])
  for (const path of Object.keys(old)) expect(readFileSync(join(store, path), 'utf8')).toBe('old')
})

test('the next start removes what a kill left of an exchange', async () => {
  const notes = temporaryFolder()
  await temporaryFolders.removeLeftovers(notes)
  const store = temporaryFolder()
  // Neither undone nor tidied up, as after a kill: the rollback folder is still in the store. The
  // next line takes a new instance, which is handed just the folder of notes.
  await new Publication(store, [], [{ path: 'agents/a.json', bytes: Buffer.from('new') }]).install()
  await new TemporaryFolders().removeLeftovers(notes)
  expect(readdirSync(store)).toEqual(['agents'])
})

test('a throw-away runtime lets no stranger in, and goes with its home when it fails or the application quits', async () => {
  const { program } = await nativeRestoreFixture()
  const home = temporaryFolder()
  const texts = { tooSlow: () => 'slow', endedEarly: () => 'ended' }
  const launch = { home, cwd: home, env: { HOME: home }, startMs: 60_000, politeMs: 2000, ...texts }
  const runtime = await startPrivateRuntime({ ...launch, cliPath: program.resolveLettaCli() })
  // Connects without the token. The runtime is stopped whether or not the connection is refused.
  await expect(openAppServerClient({ url: runtime.url }).finally(runtime.stop)).rejects.toThrow('401')

  const input = { storageDir: home, agentId: 'agent-local-1', expectedConversations: [] }
  await expect(verifyNativeStateWithRuntime(input, { cliPath: program.resolveLettaCli() })).rejects.toThrow(
    /^Native recovery: native agent_retrieve failed: .*not found/,
  )

  const temporary = temporaryFolder()
  const verify = (script: string, timeoutMs = 60_000, version = '0.34.36') => {
    const manifest = JSON.stringify({ name: '@letta-ai/letta-code', version })
    writeFile(join(home, 'package.json'), manifest)
    writeFile(join(home, 'letta.js'), script)
    return verifyNativeStateWithRuntime(input, { cliPath: join(home, 'letta.js'), timeoutMs })
  }
  // A private runtime gets the path of its token file as an argument, so the temporary folder
  // shows in its command line.
  const running = async () => (await listProcesses()).filter(({ command }) => command.includes(temporary))
  vi.stubEnv('TMPDIR', temporary)
  onTestFinished(() => void vi.unstubAllEnvs())
  const silent = 'setInterval(() => {}, 1000)'
  await expect(verify('', 100, '0.35.0')).rejects.toThrow('unsupported runtime 0.35.0')
  await expect(verify('')).rejects.toThrow('Native runtime exited before readiness')
  await expect(verify(silent, 100)).rejects.toThrow('Native runtime startup timeout')

  // The handler is attached at once, because the rejection comes while the test is waiting for
  // something else.
  const stopped = verify(silent).catch(error => error.message)
  await eventually(async () => expect(await running()).toHaveLength(1))
  const { cancel, close, reopen } = passingWork.atQuit
  cancel[0]!()
  await close[0]!()
  reopen[0]!()
  // Looked at once, without waiting: when `close` completes, the process and its home must already
  // be gone.
  expect([await running(), readdirSync(temporary)]).toEqual([[], []])
  expect(await stopped).toBe('Native runtime exited before readiness')
})

/**
 * The summary `s` has no row, so a report of missing rows has to cope with both kinds of message.
 */
const written = {
  id: 'chat',
  inContextMessageIds: ['a', 's'],
  messageIds: ['a', 's'],
  rows: new Map([['a', { role: 'user', bytes: 9, index: 1, parentOk: true, contentKind: 'text' }]]),
  compactions: [{ messageId: 's', summary: 'Sum' }],
}

// Each case changes one field of a chat that otherwise agrees, so the difference named can only
// come from that field. In the last one the summary comes twice: no id is on one side only, hence
// the wording about order.
test.each<[Partial<ObservedConversation>, string]>([
  [{ id: 'other' }, 'conversation order: archive chat, runtime other'],
  [
    { messageIds: ['x'] },
    'messages: archive 2, runtime 1; only in archive: a, s; only in runtime: x | missing rows: a (user, text, 9 B, row 1); s (no row written)',
  ],
  [{ inContextMessageIds: ['s', 'a'] }, 'active context: archive 2 [a, s], runtime 2 [s, a]'],
  [{ compactions: [] }, 'compaction summaries (by message): archive 1, runtime 0; only in archive: s'],
  [
    { compactions: [{ messageId: 's', summary: '' }] },
    'compaction summary text differs for s (archive 3 chars, runtime 0)',
  ],
  [{ compactions: [...written.compactions, ...written.compactions] }, 'same IDs, different order'],
])('a chat read back with %j is told apart', async (change, difference) => {
  const actual = { runtimeVersion: '0.34.36', agentId: 'a', conversations: [{ ...written, ...change }] }
  await expect(compareObservation({ agentId: 'a', expectedConversations: [written] }, actual)).rejects.toMatchObject({
    message: `Native recovery: native runtime read-back differs from archive in conversation chat: ${difference}`,
  })
})

test('a runtime is followed through its pages of messages, but not in a circle', async () => {
  const input = { storageDir: '', agentId: 'a', expectedConversations: [written] }
  const chat = { id: 'chat', agent_id: 'a', in_context_message_ids: ['a', 's'] }
  // Newest first, as the query asks. `a:text:1` and `a:call` are parts of one message and must
  // fold into `a`, or the comparison would report ids that the archive lacks.
  const pages = [
    { messages: [{ id: 's', message_type: 'summary_message', summary: 'Sum' }], has_more: true, next_before: 's' },
    { messages: [{ id: 'a:text:1' }, { id: 'a:call' }] },
  ]
  const runtime = (conversations: object[]) => async (type: string) =>
    type === 'conversation_messages_list' ? pages.shift()! : { agent: { id: 'a' }, conversations }
  await compareObservation(input, await observeStore(runtime([chat]), input))
  // A full page calls for another, and this reply is the same each time. The second page ends with
  // an id from the first, which is refused before any messages are asked for.
  await expect(observeStore(runtime(Array(100).fill(chat)), input)).rejects.toThrow('pagination stalled')
})
