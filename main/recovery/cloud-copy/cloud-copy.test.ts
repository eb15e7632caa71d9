// A recovery copy on Ruror Oviva, against the service and its git.
import { readdirSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRestClient } from '#letta-client'
import { startCloud } from '../../../platform/cloud/index.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { canonical } from '../../backup/digests.ts'
import { backupsFixture } from '../../backup/fixture/backups.ts'
import { sha256 } from '../../system/sha256.ts'
import { assertRecoveryReadback } from '../readback.ts'
import { readAgentData } from './agent-data.ts'
import { canonicalDigest } from './canonical-digest.ts'
import { createCloudRestoreDestination } from './cloud-destination.ts'
import { readCloudRecoveryCopy } from './cloud-readback.ts'
import { CloudService } from './cloud-service.ts'

// Five minutes for each test, as they run a whole service with git.
vi.setConfig({ testTimeout: 300_000 })

/**
 * The provenance ids are mere placeholders, except the source, which decides whether an answered
 * id counts as new.
 */
const copyOf = (sourceAgentId = 'agent-source') => ({
  name: 'Wren (recovery copy)',
  provenance: { storeId: 's', sourceAgentId, snapshotId: 'n', snapshotIdentity: 'i' },
})
const notes = { originalId: 'old', name: 'Notes', permissions: 'read' as const, files: [] }

/**
 * Starts a service for one test and closes it at the end. The destinations made here share one
 * `fenced` list, so a test can check which copies were reported over several attempts.
 */
async function onCloud() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const connection = { baseUrl: cloud.apiUrl, token: cloud.createApiKey(), connectionIdentity: 'c'.repeat(64) }
  // The test's own client, for looking at the service past the destination. It does not repeat a
  // failed request.
  const rest = createRestClient({ apiKey: connection.token, baseUrl: cloud.apiUrl, maxRetries: 0 })
  const fenced: string[] = []
  // Each call gives a fresh destination, which matters because one destination makes one attempt.
  const destination = (assertConnection = () => {}) =>
    createCloudRestoreDestination({ ...connection, assertConnection, onAllocated: id => fenced.push(id) })
  const memoryOf = async (agentId: string) =>
    (await rest.repositories.listOfAgent(agentId)).find(one => one.isPrimary)!.id
  // Makes a companion with a long chat, backs it up and hands out its agent file, from which a
  // copy can be imported.
  async function backedUp() {
    const fixture = await backupsFixture({
      backend: 'cloud',
      apiBaseUrl: cloud.apiUrl,
      apiKey: `raw:${connection.token}`,
    })
    const agentId = await fixture.newCompanion()
    // One message of 60 records, which begins in the first page and ends in the second.
    const calls = (count: number) => Array(count).fill('!call X {} => ok').join('\n')
    // 30 and 59 calls make the 89 that the first test counts when it reads the source back.
    await fixture.say(agentId, `${calls(30)}\n!think Hm.\n${calls(59)}\n!say Done.`)
    const snapshot = await fixture.backUp(agentId)
    return { ...fixture, agentId, snapshot, agentFile: await snapshot.read('agent-files/main.af') }
  }
  return { cloud, connection, rest, fenced, destination, memoryOf, backedUp }
}

test('a copy gets the main chat, memory with its past, and repositories of its own, and reads back alike until it changes', async () => {
  const { connection, rest, fenced, destination, memoryOf, backedUp } = await onCloud()
  const { agentId, agentFile, snapshot, say, backUp } = await backedUp()
  const [primary] = (await snapshot.json('repositories.json')).repositories
  const gitBundle = await snapshot.read(primary.bundlePath)
  const temporary = temporaryFolder()
  // Temporary folders now land in a folder of the test's own, where leftovers can be counted at
  // the end.
  vi.stubEnv('TMPDIR', temporary)
  onTestFinished(() => void vi.unstubAllEnvs())

  const target = destination()
  const { id, mappings } = await target.createInactiveAgent({ ...copyOf(agentId), agentFile })
  // The id is fenced on the import's answer and again after the allocation, yet reported once.
  expect([fenced, mappings![0]]).toEqual([[id], { kind: 'agent', originalId: agentId, destinationId: id }])
  // 255 is not valid UTF-8, so a detour through text would change these bytes.
  const bytes = Buffer.from([0, 255, 10])
  await target.writeMemoryFile(id, 'ä/a.bin', bytes)
  // The reserved folder in other letters, a git folder in other letters, and a path that climbs
  // out.
  for (const path of ['Recovery-Archives/x', 'a/.GIT/config', '../x']) {
    await expect(target.writeMemoryFile(id, path, bytes)).rejects.toThrow('Unsafe Cloud recovery path')
  }
  // Differs from the staged file by case alone, which counts as the same path.
  await expect(target.writeMemoryFile(id, 'ä/A.bin', bytes)).rejects.toThrow('Duplicate Cloud recovery path')
  // The archive folder is reserved in the copy's memory, but a shared repository may have one of
  // its own.
  const files = [{ path: 'recovery-archives/a.md', bytes }]
  const mapping = await target.restoreSharedRepository(id, { ...notes, files, gitBundle })
  // Refused although the first attempt succeeded: what counts is the pair of copy and original
  // repository.
  await expect(target.restoreSharedRepository(id, notes)).rejects.toThrow('cannot be retried automatically')
  // Has to come before finalizing, which drops the staged memory that takes the history.
  await target.importGitHistory(id, gitBundle)
  await target.finalizeRecovery(id)
  await expect(target.finalizeRecovery(id)).rejects.toThrow('Unknown or completed Cloud recovery destination')

  const readback = await target.readbackRecovery(id)
  assertRecoveryReadback(readback)
  // The separate reader below knows no destination, so it has to be told which shared repositories
  // to expect.
  const shared = [{ id: mapping.destinationId, name: mapping.destinationName }]
  const file = { hash: sha256(bytes), size: 3 }
  expect(readback.artifacts).toContainEqual({ path: 'repositories/primary/files/ä/a.bin', ...file })
  expect(readback.artifacts).toContainEqual({
    path: `repositories/shared-${sha256(mapping.destinationId)}/files/recovery-archives/a.md`,
    ...file,
  })
  expect(await rest.repositories.listOfAgent(id)).toMatchObject([
    { isPrimary: true },
    { ...shared[0], permissions: 'read' },
  ])
  const provenance = await rest.repositories.readFile(await memoryOf(id), 'recovery-archives/provenance.json')
  expect(JSON.parse(provenance)).toMatchObject({ sourceAgentId: agentId, contextCoverage: 'cloud-main-only', mappings })
  // Looks at the published memory with git itself, independent of the readback.
  const remote = new CloudService(connection).repository(id, null, temporaryFolder())
  await remote.createBare()
  await remote.fetch('refs/heads/main', 'refs/heads/copy')
  // The second parent of the published commit is the backed-up revision, so the old history hangs
  // on the new one.
  expect(await remote.resolve('copy^2')).toBe(primary.revision)
  expect(await remote.listing()).toContain(`${primary.revision}\trefs/recovery/original/HEAD`)
  const { messages } = await readAgentData(rest, agentId)
  // Fewer calls would mean a message cut at the end of a page, more would mean records taken
  // twice.
  expect(JSON.stringify(messages).match(/"tool_call_message"/g)).toHaveLength(89)

  const read = (change = {}) => readCloudRecoveryCopy({ ...connection, agentId: id, shared, ...change })
  // A reader with nothing but the connection and the ids comes to the same result as the
  // destination that made the copy.
  expect(await read()).toEqual(readback)
  // The connection's identity goes into the fingerprint but not into the mark of the data.
  const elsewhere = await read({ connectionIdentity: 'd'.repeat(64) })
  expect([elsewhere.dataMark, elsewhere.fingerprint === readback.fingerprint]).toEqual([readback.dataMark, false])
  // Neither staging nor reading leaves a folder behind.
  expect(readdirSync(temporary).filter(name => name.startsWith('tallowmere-'))).toEqual([])
  await expect(read({ agentId: 'agent-local-1' })).rejects.toThrow('Invalid Cloud recovery agent ID')
  await expect(read({ shared: [...shared, ...shared] })).rejects.toThrow('Invalid Cloud recovery repository')

  expect((await say(id, '!say Here again.')).end.error).toBeUndefined()
  // One more exchange in the copy is enough to change the mark.
  expect((await read()).dataMark).not.toBe(readback.dataMark)
  // The copy can itself be backed up, and that backup passes its check.
  expect((await (await backUp(id)).check()).ok).toBe(true)
})

test('what is hashed piece by piece is the canonical JSON of the whole', async () => {
  // This part is given as finished bytes in the digest but as a value in the whole, and both must
  // give one hash.
  const context = { z: ['ä', {}], a: null }
  // Covers what canonical JSON decides: undefined keys vanish, keys are sorted, and `ä` and the
  // emoji take two and four bytes, so the size differs from the string's length.
  const rest = {
    messages: [{ id: 'b', gone: undefined, calls: [[], { y: 1, x: '😀' }] }, { id: 'a' }],
    gone: undefined,
  }
  const whole = canonical({ ...rest, context })
  const digest = await canonicalDigest({ ...rest, context: Buffer.from(canonical(context)) })
  expect(digest).toEqual({ hash: sha256(whole), size: Buffer.byteLength(whole) })
})

test('a failed creation says what exists, and is never tried again', async () => {
  const { cloud, rest, fenced, destination, backedUp } = await onCloud()
  const { agentId, agentFile } = await backedUp()
  // Turns the rejection into a value, so its marks can be compared like any object.
  const failure = (input: object, target = destination()) =>
    target.createInactiveAgent({ ...copyOf(agentId), ...input }).catch(error => error)
  const agents = async () => (await rest.request<unknown[]>('GET', '/v1/agents')).length

  // The connection check fails before anything is asked of the service, hence `none`.
  const changed = destination(() => {
    throw new Error('The account changed.')
  })
  expect(await failure({}, changed)).toMatchObject({ message: 'The account changed.', allocation: 'none' })
  // No companion can be read from this file, so the import is not begun.
  expect(await failure({ agentFile: Buffer.from('{}') })).toMatchObject({ allocation: 'none' })
  cloud.fail('POST /v1/agents', { status: 400, detail: 'unknown model: a/b' })
  expect(await failure({ model: 'a/b' })).toMatchObject({ message: 'unknown model: a/b', allocation: 'none' })
  // One fault refuses the request and the other loses the answer. The destination cannot tell them
  // apart and reports both as unknown.
  for (const fault of [{ status: 429 }, 'drop reply'] as const) {
    const target = destination()
    cloud.fail('POST /v1/agents', fault)
    const { message, allocation } = await failure({}, target)
    expect([message, allocation]).toEqual([
      expect.stringMatching(/outcome unknown.*tag: recovery-operation:/),
      undefined,
    ])
    // Also after an unknown outcome the same destination refuses a second attempt.
    expect((await failure({}, target)).message).toBe('Cloud recovery allocation cannot be retried')
  }
  // The source and the one copy whose reply was dropped. The other failures made nothing.
  expect(await agents()).toBe(2)

  // The answer names the source itself. It must be neither fenced nor named as the copy.
  cloud.fail('POST /v1/agents', { text: JSON.stringify({ id: agentId }) })
  expect(await failure({})).toMatchObject({ message: expect.stringContaining('fresh'), destinationAgentId: undefined })
  // Of the two ids just the new one is fenced, and the failure names it.
  cloud.fail('POST /v1/agents/import', { text: JSON.stringify({ agent_ids: [agentId, 'agent-new'] }) })
  expect(await failure({ agentFile })).toMatchObject({ allocation: 'allocated', destinationAgentId: 'agent-new' })
  expect(fenced).toEqual(['agent-new'])
  // The import has answered by then, so the failure can name a real copy that is already fenced.
  cloud.fail('GET /v1/agents/*/export', { status: 500 })
  expect((await failure({ agentFile })).destinationAgentId).toBe(fenced[1])
  // The companion is made, but its memory cannot be fetched for staging. It stays on the service,
  // fenced.
  cloud.fail('GET /v1/git/*', { status: 500 }, 5)
  const { message, destinationAgentId } = await failure({})
  expect([message, destinationAgentId]).toEqual([expect.stringContaining('Git operation failed'), fenced[2]])
  expect(fenced).toHaveLength(3)
})

test('a memory that somebody else wrote to is not overwritten, and a failed push leaves no right to write', async () => {
  const { cloud, rest, destination, memoryOf } = await onCloud()
  const target = destination()
  const { id } = await target.createInactiveAgent(copyOf())
  cloud.fail('POST /v1/git/*/git-receive-pack', { status: 500 })
  // The rejection carries the id of the new repository, which exists although its push failed.
  const { destinationRepositoryId } = await target.restoreSharedRepository(id, notes).catch(error => error)
  expect((await rest.repositories.listOfAgent(id))[1]).toMatchObject({
    id: destinationRepositoryId,
    permissions: 'read',
  })
  // Now taking the right to write away fails too, and the error says so.
  cloud.fail('DELETE /v1/agents/*', { status: 500 })
  await expect(target.restoreSharedRepository(id, { ...notes, originalId: 'other' })).rejects.toThrow(
    'Shared repository permission restoration failed',
  )
  // A commit that arrives after the memory was staged. Publishing has to notice it and leave it in
  // place.
  await rest.repositories.createFile(await memoryOf(id), 'theirs.md', 'Mine')
  await expect(target.finalizeRecovery(id)).rejects.toThrow('destination changed; refusing to overwrite it')
  expect(await rest.repositories.readFile(await memoryOf(id), 'theirs.md')).toBe('Mine')

  const second = destination()
  // The answer names an existing companion that is not the source, so creation accepts it. Its
  // memory already has a history, by which finalizing recognizes it.
  cloud.fail('POST /v1/agents', { text: JSON.stringify({ id }) })
  await second.createInactiveAgent(copyOf())
  await expect(second.finalizeRecovery(id)).rejects.toThrow('Cloud recovery destination is not a fresh root commit')
})

test('a service without exports can be restored onto; a copy that changes while it is read is no evidence', async () => {
  const { cloud, destination } = await onCloud()
  const target = destination()
  const { id } = await target.createInactiveAgent(copyOf())
  await target.finalizeRecovery(id)
  const exports = 'GET /v1/agents/*/export'
  const unsupported = { status: 404, detail: `Cannot GET /v1/agents/${id}/export` }
  // Two failures, one for each of the two readings that a readback compares. Both then lack the
  // export and agree.
  cloud.fail(exports, unsupported, 2)
  expect((await target.readbackRecovery(id)).artifacts.map(({ path }) => path)).toEqual([
    'agent/configuration-and-context.json',
    'repositories/primary/files/recovery-archives/provenance.json',
    'repositories/primary/refs.json',
  ])
  // With one failure the first reading has no export and the second has one, which looks like a
  // change.
  cloud.fail(exports, unsupported)
  await expect(target.readbackRecovery(id)).rejects.toThrow('Recovery agent changed during readback')
  // The same status with another message does not mean a missing feature, so it is passed on.
  cloud.fail(exports, { status: 404, detail: 'No such agent' })
  await expect(target.readbackRecovery(id)).rejects.toThrow('No such agent')
  await expect(target.readbackRecovery('agent-other')).rejects.toThrow('requires an owned destination')
})
