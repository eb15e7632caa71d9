/*
 * Tests the local recovery copy from creation to readback, on real folders and with real Git. Most
 * cases use `played`, whose runtime merely writes a starter file and returns a fixed ID; the last
 * one runs a native fixture through staging, publication and fingerprinting. The order of steps
 * inside a test matters, because later refusals rely on files, links or failures that earlier
 * steps left.
 */
import { execFileSync } from 'node:child_process'
import { appendFileSync, linkSync, mkdirSync, readdirSync, readFileSync, renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { writeFile } from '../../backup/fixture/store.ts'
import { sha256 } from '../../system/sha256.ts'
import { gitIn } from '../fixture/recovery.ts'
import { nativeRestoreFixture } from '../native/fixture/native-restore.ts'
import { gitEvidence } from './git-evidence.ts'
import { createLocalRestoreDestination, type LocalDestinationOptions } from './local-destination.ts'
import { readLocalRecoveryCopy } from './local-readback.ts'
import { LocalTarget } from './local-target.ts'

vi.setConfig({ testTimeout: 120_000 })

const ID = 'agent-local-copy'
const NEW = {
  name: 'Copy',
  provenance: { storeId: 's', sourceAgentId: 'agent-1', snapshotId: 'n', snapshotIdentity: 'i' },
}
const bytes = Buffer.from('Tea')

/** On a played runtime, which leaves `starter` in the new memory. */
function played(starter = '# Memory\n', change: Partial<LocalDestinationOptions> = {}) {
  const runtimeHome = temporaryFolder()
  const store = join(runtimeHome, '.letta/lc-local-backend')
  const memory = join(store, 'memfs', ID, 'memory')
  const onAllocated = vi.fn()
  // The ID is the same at each call, so a second creation on one destination finds the folder of
  // the first.
  async function createAgent() {
    writeFile(join(memory, 'MEMORY.md'), starter)
    return ID
  }
  const getLocalClient = async () => ({ createAgent })
  const destination = createLocalRestoreDestination({ runtimeHome, getLocalClient, onAllocated, ...change })
  return { destination, memory, onAllocated }
}

test('a failed creation says what it leaves, and only a new companion is fenced', async () => {
  const odd = played('# Somebody lives here\n')
  // The companion exists by the time its starter is refused, so the failure has to carry its ID.
  await expect(odd.destination.createInactiveAgent(NEW)).rejects.toMatchObject({
    message: 'Unexpected new memory scaffold; refusing recovery',
    destinationAgentId: ID,
  })
  // The folder from the first attempt is now listed before creation, so the same ID counts as
  // somebody's own.
  await expect(odd.destination.createInactiveAgent(NEW)).rejects.toThrow('did not allocate a fresh')
  // One call for two attempts: the second was refused before the callback.
  expect(odd.onAllocated.mock.calls).toEqual([[ID]])

  // The same rejection is used at two points. While getting the client, it proves that nothing was
  // made; from the creation call itself, it leaves the outcome unknown.
  const fails = () => Promise.reject(new Error('Gone.'))
  await expect(played('', { getLocalClient: fails }).destination.createInactiveAgent(NEW)).rejects.toMatchObject({
    message: 'Gone.',
    allocation: 'none',
  })
  const lost = played('', { getLocalClient: async () => ({ createAgent: fails }) })
  await expect(lost.destination.createInactiveAgent(NEW)).rejects.toThrow(/^Creation outcome unknown.* Gone\.$/)
})

test('a backup decides neither where a file goes nor what it replaces', async () => {
  const { destination, memory } = played()
  await destination.createInactiveAgent(NEW)
  const write = (path: string) => destination.writeMemoryFile(ID, path, bytes)
  const outside = temporaryFolder()
  symlinkSync(outside, join(memory, 'linked'))
  // The first path replaces the starter. The second makes the folder `Notes`, which the case
  // collision below needs.
  for (const path of ['MEMORY.md', 'Notes/a.md']) await write(path)
  expect(readFileSync(join(memory, 'MEMORY.md'), 'utf8')).toBe('Tea')

  // These climb out of the memory, reach Git's own folder under another case, or use a reserved
  // name, whether at the top or deeper down.
  for (const path of ['../a.md', '.GIT/config', 'a/scripts/b', 'recovery-archives/a', 'recovery-capsule/a']) {
    await expect(write(path)).rejects.toThrow(`Unsafe recovery path: ${path}`)
  }
  // Differs from the existing `MEMORY.md` only by case, as `notes` does from `Notes` in the next
  // check.
  await expect(write('memory.md')).rejects.toThrow('Recovery collision: memory.md')
  await expect(write('notes/b.md')).rejects.toThrow('Recovery case collision: notes/b.md')
  // `linked` is a real entry in the memory but points outside it. The last check of this test
  // confirms that nothing arrived there.
  await expect(write('linked/a.md')).rejects.toThrow('Unsafe recovery directory')
  // Nothing has called `finalizeRecovery`, so the copy isn't complete.
  await expect(destination.readbackRecovery(ID)).rejects.toThrow('Recovery publication is not complete')
  await expect(destination.writeMemoryFile('agent-local-other', 'a.md', bytes)).rejects.toThrow('was not created by')

  const archive = { originalId: 'c', metadata: {}, provenance: {}, messages: [{ id: 'm' }] }
  const attach = (hash: string) =>
    destination.importConversationArchive(ID, { ...archive, attachments: [{ hash, bytes }] })
  // The hash would become a file name, so one shaped like a path must fail before anything is
  // written under it.
  await expect(attach('../../a')).rejects.toThrow('Archive attachment integrity failure')
  const { id } = await attach(sha256(bytes))
  expect(readdirSync(join(memory, 'recovery-archives', id))).toEqual(['attachments', 'index.json', 'messages.jsonl'])

  // The path stays the same but another folder now stands there, so a check by path alone would
  // pass.
  renameSync(memory, `${memory}-moved`)
  mkdirSync(memory)
  await expect(write('b.md')).rejects.toThrow('Recovery destination was replaced')
  expect(readdirSync(outside)).toEqual([])
})

test('a starter that somebody has written in is not written over', async () => {
  const { destination, memory } = played()
  await destination.createInactiveAgent(NEW)
  // Nine bytes, just like the starter `# Memory` with its line break, so a comparison of sizes
  // would not notice the change.
  writeFile(join(memory, 'MEMORY.md'), '# Mine!!\n')
  await expect(destination.writeMemoryFile(ID, 'MEMORY.md', bytes)).rejects.toThrow('New memory scaffold changed')
})

test('a history of SHA-256 commits is read back, and a named pipe is refused instead of listened to', async () => {
  const source = temporaryFolder()
  // An object format other than Git's usual SHA-1, so the readback has to find out the format
  // before it can read the objects.
  gitIn(source, 'init', '--quiet', '--object-format=sha256')
  gitIn(source, '-c', 'user.name=A', '-c', 'user.email=a@localhost', 'commit', '--allow-empty', '-m', 'First')
  gitIn(source, 'bundle', 'create', 'all.bundle', '--all')
  const runtimeHome = temporaryFolder()
  const memory = join(runtimeHome, '.letta/lc-local-backend/memfs', ID, 'memory')
  mkdirSync(memory, { recursive: true })
  const target = new LocalTarget(memory)
  await target.git.importBundle(readFileSync(join(source, 'all.bundle')))
  await target.git.finalize()
  // A SHA-256 commit name has 64 hex digits, where SHA-1 has 40.
  expect(JSON.parse(`${await gitEvidence(join(memory, '.git'))}`).head).toMatch(/^[0-9a-f]{64}$/)

  // Opening a pipe for reading normally waits for a writer, so a readback that simply opened it
  // would hang.
  execFileSync('mkfifo', [join(memory, 'pipe')])
  await expect(readLocalRecoveryCopy({ agentId: ID, runtimeHome })).rejects.toThrow('Unsafe recovery readback file')
})

test('a large archive goes over the disk, and the readback notices every change of the copy', async () => {
  const fixture = await nativeRestoreFixture()
  const { program, localRecovery, nativeStore } = fixture
  const source = await fixture.newCompanion()
  await fixture.say(source, '!say Hello.')
  const runtimeHome = program.effectiveRuntimeHome()
  // The limit of ten bytes sends the small archive of this test down the path for large ones.
  const destination = createLocalRestoreDestination({
    runtimeHome,
    getLocalClient: () => localRecovery.getLocalRecoveryClient(),
    largeArchiveBytes: 10,
    nativeRuntime: {
      cliPath: program.resolveLettaCli(),
      withStoppedRuntime: publish => localRecovery.withLocalRecoveryRuntimeStopped(publish),
      assertQuiescent: async () => {},
    },
  })
  const { id: agentId } = await destination.createInactiveAgent(NEW)
  const archive = await fixture.archiveOf(source)
  // Only the conversation is returned; the pairs of its messages went into a file.
  expect((await destination.importNativeState(agentId, archive)).mappings).toMatchObject([{ kind: 'conversation' }])
  await expect(destination.importNativeState(agentId, archive)).rejects.toThrow('Native state already staged')
  await destination.finalizeRecovery(agentId)
  const records = await destination.recoveryDataDirectory(agentId)
  const pairs = join(records, 'message-mappings.jsonl')
  // One entry is left because the staging folder, which stood here too, went at finalization. The
  // file holds two message pairs.
  expect([readdirSync(records).length, readFileSync(pairs, 'utf8').match(/"ui-msg-[\w-]+"}\n/g)!.length]).toEqual([
    1, 2,
  ])

  const read = async () => (await readLocalRecoveryCopy({ agentId, runtimeHome })).fingerprint
  const memory = join(nativeStore, 'memfs', agentId, 'memory')
  // Reading through the destination and reading on its own must agree, so the set holds one
  // fingerprint.
  const seen = new Set([(await destination.readbackRecovery(agentId)).fingerprint, await read()])
  expect(seen.size).toBe(1)
  for (const change of [
    () => appendFileSync(pairs, '\n'),
    () => appendFileSync(join(memory, 'MEMORY.md'), '.'),
    () => gitIn(memory, 'tag', 'new'),
    () => fixture.say(agentId, '!say More.'),
  ]) {
    // The changes touch the message pairs, a memory file, a Git tag and the chat itself.
    await change()
    seen.add(await read())
  }
  // The first fingerprint and one more for each of the four changes. Fewer would mean that a
  // change went unnoticed.
  expect(seen.size).toBe(5)

  // Each is met before the one that was made before it.
  for (const [spoil, refusal] of [
    [() => symlinkSync('/etc/passwd', join(memory, 'z.md')), 'Unsafe recovery readback path'],
    [() => linkSync(join(memory, 'MEMORY.md'), join(memory, 'y.md')), 'Unsafe recovery readback file'],
    [() => writeFile(join(memory, '.git/objects/info/alternates'), ''), 'Recovery Git history is not self-contained'],
    [() => symlinkSync('/', join(memory, '.git/link')), 'Unsafe recovery Git path'],
  ] as const) {
    spoil()
    await expect(read()).rejects.toThrow(refusal)
  }
  // The template string keeps the `..` in the path; `join` would have resolved it away.
  await expect(readLocalRecoveryCopy({ agentId, runtimeHome: `${runtimeHome}/..` })).rejects.toThrow('Invalid local')
})
