/*
 * Runs whole history imports, from preview to attached repository, against a cloud started for
 * each test. `onCloud` wires the application's settings, sign-in and import code to it, with a
 * clock that records the pauses and a spy that records the requests. `cloud.fail` arranges in
 * advance how a matching call goes wrong, so it has to come before the import that should meet the
 * failure. The tests then compare what was sent, waited, reported and stored. `writes` and
 * `waited` empty their records, so calling one also marks where the next check begins.
 */
import { existsSync, readdirSync } from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createAgentClient, createRestClient } from '#letta-client'
import { HurriedClock } from '../../../../bridge/hurried-clock.fixture.ts'
import { startCloud } from '../../../../platform/cloud/index.ts'
import { settingsFixture } from '../../../settings/fixture/settings.ts'
import { LettaSignIn } from '../../../settings/sign-in/letta-sign-in.ts'
import { chatGptConversation as talk } from '../fixture/exports.ts'
import { importsFixture } from '../fixture/imports.ts'
import { historyCloudAccess } from './cloud-access.ts'
import { MANIFEST_PATH, repositoryName } from './manifest.ts'

const [ANTS, BEES, CATS] = ['Ants', 'Bees', 'Cats'].map(title => talk(title, title, [`About ${title}`, 'Yes.']))
/**
 * Title and id are both part of the path, so a conversation with a new title moves to a new file.
 */
const fileOf = (name: string) => `chatgpt-2024-05/03-${name}-${name}.md`
/**
 * The `*` covers the repository's id, which exists only once the first import has created it.
 */
const calls = (method: string, path: string) => `${method} /v1/repositories/*/files/${path}`
/**
 * A 403 counts as "other", which neither a read nor an upload tries again, so a single refusal
 * ends the work.
 */
const REFUSED = { status: 403, detail: 'Not allowed.' }

vi.setConfig({ testTimeout: 60_000 })

async function onCloud() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const account = { apiKey: cloud.createApiKey(), baseUrl: cloud.apiUrl }
  const agentId = await createAgentClient({ backend: 'cloud', ...account }).createAgent({ name: 'Wren' })
  const { repositories } = createRestClient(account)
  // The application has a key of its own, apart from the one with which the test looks into the
  // cloud.
  const apiKey = cloud.createApiKey()
  const { settings } = settingsFixture({ backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${apiKey}` })
  const lettaSignIn = new LettaSignIn({ settings, browser: { open: async () => {}, receiveCallbacks: () => () => {} } })
  const clock = new HurriedClock()
  // Without a mock implementation the requests still go out; they are only recorded.
  const fetched = vi.spyOn(globalThis, 'fetch')
  const warned = vi.spyOn(console, 'warn').mockImplementation(() => {})
  onTestFinished(() => void vi.restoreAllMocks())
  // Looked up at each use, since there is no repository before the first import.
  const id = async () =>
    (await repositories.list()).repositories.find(({ name }) => name === repositoryName(agentId))!.id
  return {
    ...importsFixture(agentId, { cloudAccess: signal => historyCloudAccess({ settings, lettaSignIn, clock }, signal) }),
    ...{ cloud, agentId, apiKey, settings, lettaSignIn, repositories, id, fetched, warned },
    read: async (path: string) => repositories.readFile(await id(), path),
    /** The pauses and the writes of files since the last look. */
    waited: () => clock.waited.splice(0),
    // `splice(0)` drops the reads as well, so a later search in `fetched.mock.calls` sees only
    // newer requests.
    writes: () =>
      fetched.mock.calls
        .splice(0)
        .filter(([address, init]) => init?.method !== 'GET' && String(address).includes('/files/'))
        .map(([address, init]) => `${init!.method} ${String(address).split('/files/')[1]}`),
  }
}

test('a history gets a repository that the companion may read, and later only what has changed is sent', async () => {
  const { bring, preview, events, repositories, agentId, id, read, writes, waited, checkpointFolder } = await onCloud()
  // Five are two conversations, the record and two indexes. The manifest is sent too, but
  // `finishFor` doesn't count it.
  expect(await bring([ANTS, BEES])).toEqual({ written: 5, unchanged: 0, conversations: 2, files: 2 })
  expect(writes()).toEqual([
    ...[fileOf('ants'), fileOf('bees'), 'imports-chatgpt.md', 'chatgpt-2024-05/MEMORY.md'].map(path => `POST ${path}`),
    'PUT MEMORY.md',
    `POST ${MANIFEST_PATH}`,
  ])
  // Six writes have five gaps: the first upload waits for nothing, the next four and the manifest
  // wait 300 ms each.
  expect(waited()).toEqual([300, 300, 300, 300, 300])
  expect(events).toEqual([
    ...[0, 1, 2, 3, 4, 5].map(done => ({ type: 'history.progress', done, total: 5 })),
    { type: 'memory.updated', paths: ['history'] },
  ])
  expect(await repositories.listOfAgent(agentId)).toContainEqual(
    expect.objectContaining({ id: await id(), permissions: 'read' }),
  )
  expect(await read(MANIFEST_PATH)).toMatch(
    /^{\n "version": 1,\n "files": {\n {2}"chatgpt.*{\n {3}"sha": "\w{64}",\n {3}"title": "Ants",\n {3}"messages": 2\n[\s\S]*"records": \[\n {2}"chatgpt"\n \]\n}\n$/,
  )
  // The checkpoint goes once the manifest is written and the repository attached.
  expect(readdirSync(checkpointFolder)).toEqual([])
  expect(await preview([ANTS, BEES, CATS])).toMatchObject({ destination: 'cloud', alreadyImported: 2 })

  // Both conversations and both indexes match the manifest's digests. Only the record is new, as
  // it gains a heading with each import.
  expect(await bring([ANTS, BEES])).toMatchObject({ written: 1, unchanged: 4 })
  expect(writes()).toEqual(['PUT imports-chatgpt.md', `PUT ${MANIFEST_PATH}`])
  expect((await read('imports-chatgpt.md')).match(/^## /gm)).toHaveLength(2)

  // The four are the file under its new path, the deletion of the old one, the record and the
  // month's index. The top index stays the same.
  expect(await bring([{ ...BEES, title: 'Hive' }])).toMatchObject({ written: 4, unchanged: 1 })
  expect(writes()).toContain(`DELETE ${fileOf('bees')}`)
  expect(await read('chatgpt-2024-05/MEMORY.md')).toMatch(/\n\n- \[03 · Ants.*\n- \[03 · Hive.*\n$/)

  // A manifest that can't be parsed vouches for no file, so even text that already lies there is
  // sent again.
  await repositories.replaceFile(await id(), MANIFEST_PATH, 'no JSON')
  expect(await bring([ANTS])).toMatchObject({ unchanged: 0 })
})

test('the indexes name what lies there, also when another computer has brought or removed it', async () => {
  const { bring, repositories, id, read } = await onCloud()
  await bring([ANTS])
  const manifest = await read(MANIFEST_PATH)
  await bring([BEES])
  const index = await read('chatgpt-2024-05/MEMORY.md')
  // The computer that had begun before the bees came was the last to say what is there.
  await repositories.replaceFile(await id(), MANIFEST_PATH, manifest)
  // The old manifest doesn't know the bees, but the listing does: their title and message count
  // are read from the file itself.
  await bring([ANTS])
  expect(await read('chatgpt-2024-05/MEMORY.md')).toBe(index)
  await bring([CATS])
  expect((await read('chatgpt-2024-05/MEMORY.md')).match(/^- \[03 · .*$/gm)).toEqual(
    ['ants', 'bees', 'cats'].map(name => expect.stringMatching(`03-${name}-${name}\\.md\\): 2 messages`)),
  )
  // The manifest still names this file. The next import has to forget it because the listing no
  // longer does.
  await repositories.deleteFile(await id(), fileOf('bees'))
  await bring([CATS])
  expect(await read('chatgpt-2024-05/MEMORY.md')).not.toContain('bees')
})

test('an upload that is refused stops the import, which goes on from there', async () => {
  const { imports, preview, cloud, apiKey, writes, warned, events } = await onCloud()
  const { token } = await preview([ANTS, BEES, CATS])
  // The refusal quotes the key, which must reach neither the message nor the log.
  cloud.fail(calls('POST', fileOf('bees')), { status: 403, detail: `No, ${apiKey}`, headers: { 'x-request-id': 'r1' } })
  await expect(imports.runHistoryImport(token)).rejects.toThrow(
    `The import stopped part-way: Letta kept refusing ${fileOf('bees')}: 403 No, [redacted] (Letta request r1). Try again: what's already uploaded won't be sent twice.`,
  )
  expect(warned.mock.calls).toEqual([[`[history] create ${fileOf('bees')}: 403 (request r1): No, [redacted]`]])
  expect(events.at(-1)).toMatchObject({ type: 'history.progress', done: 1 })
  writes()
  // No manifest was written, so only the checkpoint knows that the ants are there. Bees, cats, the
  // record and two indexes make five.
  expect(await imports.runHistoryImport(token)).toMatchObject({ written: 5, unchanged: 1 })
  expect(writes()[0]).toBe(`POST ${fileOf('bees')}`)
})

test('a write that may have happened is read back, never repeated blindly', async () => {
  const { bring, cloud, writes, waited } = await onCloud()
  cloud.fail(calls('POST', fileOf('ants')), 'drop reply')
  cloud.fail(calls('POST', fileOf('bees')), { status: 429, headers: { 'retry-after': '5' } })
  cloud.fail(calls('GET', fileOf('bees')), { status: 503 })
  // The listing has missed the index that every new repository begins with.
  cloud.fail('GET /v1/repositories/*/files', { text: JSON.stringify([{ path: fileOf('cats'), type: 'file' }]) })
  expect(await bring([ANTS, BEES, CATS])).toMatchObject({ written: 5, unchanged: 1 })
  // The ants were stored although the reply was lost, so reading them back is enough. The cats'
  // PUT finds no file and becomes a POST; the top index goes the other way. The record, the
  // month's index and the manifest are filtered out.
  expect(writes().filter(write => !/imports-|-05\/MEMORY|\.json/.test(write))).toEqual([
    ...['ants', 'bees', 'bees'].map(name => `POST ${fileOf(name)}`),
    ...[`PUT ${fileOf('cats')}`, `POST ${fileOf('cats')}`, 'POST MEMORY.md', 'PUT MEMORY.md'],
  ])
  // In order: 2000 before the ants are read back, 5000 as the 429 asks, 1000 for the 503 on
  // reading the bees, then 2000 each for the cats and the top index.
  expect(waited().filter(ms => ms !== 300)).toEqual([2000, 5000, 1000, 2000, 2000])
})

test('an upload is given up after eight tries', async () => {
  const { bring, cloud, writes, waited } = await onCloud()
  cloud.fail(calls('POST', '*'), { status: 409, detail: 'The repository changed' }, 100)
  await expect(bring([ANTS])).rejects.toThrow(`Letta kept refusing ${fileOf('ants')}: 409 The repository changed`)
  expect(writes()).toHaveLength(8)
  // The wait doubles up to 30 seconds, so 32 becomes 30. The eighth failure throws without another
  // pause, which leaves seven.
  expect(waited()).toEqual([2, 4, 8, 16, 30, 30, 30].map(seconds => seconds * 1000))
})

test('a file that a stopped import has replaced never passes for the older one', async () => {
  const { bring, cloud, read } = await onCloud()
  await bring([ANTS, BEES, CATS])
  // One replaced and confirmed, one replaced without an answer.
  cloud.fail(calls('PUT', fileOf('bees')), 'drop reply')
  // Reading back is refused too, so the import ends without knowing which text the bees hold.
  cloud.fail(calls('GET', fileOf('bees')), REFUSED)
  const newer = ['Ants', 'Bees'].map(title => talk(title, title, ['Newer']))
  await expect(bring(newer)).rejects.toThrow('The import stopped part-way: Not allowed. Try again')
  expect(await read(fileOf('bees'))).toContain('Newer')
  // This import brings neither file, yet must carry the checkpoint's doubts into the manifest
  // before it removes the checkpoint. Otherwise the old digests would match below, and the newer
  // texts would stay.
  await bring([CATS])
  await bring([ANTS, BEES])
  expect([await read(fileOf('ants')), await read(fileOf('bees'))].join()).not.toContain('Newer')
})

test('each call has the token of that moment, and none that of another account', async () => {
  const { bring, cloud, lettaSignIn, settings, fetched, writes } = await onCloud()
  let spent = cloud.createApiKey()
  // Each request for a token revokes the one before, so a call that reused an earlier token would
  // be refused.
  const tokens = vi.spyOn(lettaSignIn, 'currentLettaAccessToken').mockImplementation(async () => {
    cloud.revoke(spent)
    spent = cloud.createApiKey()
    return spent
  })
  await bring([ANTS])
  writes()

  // The account changes while the cats' upload is fetching its token, after the first account
  // check. The second check has to catch it before anything is sent.
  tokens.mockImplementation(async () => {
    const isUploading = fetched.mock.calls.some(([address]) => String(address).includes(fileOf('bees')))
    if (isUploading) settings.updateSettings({ apiKey: cloud.createApiKey('somebody else') })
    return null
  })
  await expect(bring([BEES, CATS])).rejects.toThrow(
    'part-way: Tallowmere no longer uses the Letta account with which it began.',
  )
  expect(writes()).toEqual([`POST ${fileOf('bees')}`])
})

test('one upload runs at a time; the quit stops it, and its checkpoint stays', async () => {
  const { imports, preview, cloud, fetched, checkpointFolder } = await onCloud()
  const { token } = await preview([ANTS, BEES])
  cloud.fail(calls('POST', fileOf('bees')), 'silence')
  const running = imports.runHistoryImport(token)
  await expect(imports.runHistoryImport(token)).rejects.toThrow(
    'This history is already being imported. Wait for that to finish.',
  )
  // By now the ants are noted in the checkpoint, and the bees' request hangs without an answer.
  await vi.waitUntil(() => fetched.mock.calls.some(([address]) => String(address).endsWith(fileOf('bees'))), 30_000)
  imports.stop()
  await imports.whenSettled()
  await expect(running).rejects.toThrow('The import stopped part-way: Tallowmere is closing. Try again')
  expect(readdirSync(checkpointFolder)).toEqual([expect.stringMatching(/^[0-9a-f]{32}\.json$/)])
})

test('without access there is a preview, but no import', async () => {
  const { imports, preview, cloud, settings, lettaSignIn, checkpointFolder } = await onCloud()
  cloud.fail('GET /v1/repositories', REFUSED)
  expect(await preview([ANTS])).toMatchObject({ destination: 'cloud', alreadyImported: 0 })

  vi.spyOn(lettaSignIn, 'cloudToken').mockRejectedValue(new Error('Not renewed.'))
  // Failing access doesn't break the preview; the import then rejects with the cause itself,
  // without "part-way", as nothing had begun.
  const { token, ...shown } = await preview([ANTS])
  expect(shown).toMatchObject({ destination: null, supported: false })
  await expect(imports.runHistoryImport(token)).rejects.toThrow(new Error('Not renewed.'))
  settings.updateSettings({ backend: 'remote' })
  await expect(imports.runHistoryImport(token)).rejects.toThrow("Importing history into this agent isn't available")
  // The folder is only made when the first upload is noted.
  expect(existsSync(checkpointFolder)).toBe(false)
})
