// Backups of a companion on Ruror Oviva, against the service and its git.

import { execFile } from 'node:child_process'
import { readdirSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRestClient } from '#letta-client'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { startCloud } from '../../../platform/cloud/index.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { sha256 } from '../../system/sha256.ts'
import { backupsFixture } from '../fixture/backups.ts'
import { writeFile } from '../fixture/store.ts'
import { captureAgentFile } from './agent-file-export.ts'
import { importAgentFile } from './agent-file-import.ts'
import { attachedRepositoryFiles } from './attached-repositories.ts'
import { captureCloudGit } from './capture-cloud-git.ts'
import { cloudGitEnvironment, cloudGitUrl } from './cloud-git.ts'
import { cloudAgents } from './cloud-rest.ts'

// These tests start a service and real git processes, which take far longer than a unit test.
vi.setConfig({ testTimeout: 90_000 })

/**
 * Starts a service for one test, with a companion on it and an app signed in to it. The same token
 * serves the app, the REST client and git, so what a test plants or makes fail on the service is
 * seen by all three.
 */
async function onCloud() {
  const cloud = await startCloud()
  onTestFinished(cloud.close)
  const token = cloud.createApiKey()
  const fixture = await backupsFixture({ backend: 'cloud', apiBaseUrl: cloud.apiUrl, apiKey: `raw:${token}` })
  const agentId = await fixture.newCompanion()
  // Without retries, a failure that a test plants reaches the code under test at once.
  const rest = createRestClient({ apiKey: token, baseUrl: cloud.apiUrl, maxRetries: 0 })
  // The source of the companion's own memory repository. `attach` copies it and changes only what
  // differs for an attached one.
  const memory = { baseUrl: cloud.apiUrl, token, agentId, name: '', isPrimary: true }
  async function attach(name: string) {
    const { id } = await rest.repositories.create(name)
    await rest.repositories.attach(agentId, id, 'read_write')
    return { ...memory, id, name, isPrimary: false }
  }
  /** Temporary folders made from now on are this test's. */
  const temporary = temporaryFolder()
  // Called once a test has done its own preparation, so that the folders of clones and fixtures
  // aren't counted. The returned function lists what is there at that moment.
  const watchTemporary = () => {
    vi.stubEnv('TMPDIR', temporary)
    onTestFinished(() => void vi.unstubAllEnvs())
    return () => readdirSync(temporary)
  }
  return { ...fixture, cloud, token, agentId, rest, memory, attach, watchTemporary }
}

/**
 * Clones with the same address and environment as the capture, so pushing works against the same
 * service. The name and mail are given because git refuses to commit without them.
 */
async function cloneOf(source: Parameters<typeof captureCloudGit>[0]) {
  const [cwd, url] = [temporaryFolder(), cloudGitUrl(source)]
  const options = { cwd, env: cloudGitEnvironment(url, source.token) }
  const git = async (...args: string[]) =>
    (await promisify(execFile)('git', ['-c', 'user.name=T', '-c', 'user.email=t@t', ...args], options)).stdout.trim()
  await git('clone', url, '.')
  return { cwd, git }
}

test('chats, memory, passages and exports are backed up, and an export makes an equal companion', async () => {
  const { cloud, token, agentId, rest, say, backUp, attach, connectionCheck } = await onCloud()
  // One message of 60 records, which begins in the first page and ends in the second.
  const calls = (count: number) => Array(count).fill('!call X {} => ok').join('\n')
  // 30 and 59 calls make the 89 calls and 89 returns counted below. A record lost or read twice
  // where two pages meet would change one of the numbers.
  await say(agentId, `${calls(30)}\n!think Hm.\n${calls(59)}\n!say Done.`)
  const { chat } = await say(agentId, '!say Named.', { conversationId: null })
  // The slash in the name has to survive in the git address, and the letter in the file has to
  // come back as UTF-8.
  const history = await attach('past chats/2025')
  await rest.repositories.createFile(history.id, 'history/a.md', 'Ä')
  // 150 passages need a second page of 100. Their embedding is planted but not expected back, as
  // only the listed fields are stored.
  const passages = Array.from({ length: 150 }, (_, number) => ({ id: `p${number}`, text: `Note ${number}` }))
  cloud.plant({ passages: { [agentId]: passages.map(passage => ({ ...passage, embedding: [1] })) } })
  // Three failures in a row, which the reading of messages has to outlast for the backup to
  // succeed.
  cloud.fail('GET /v1/conversations/default/messages', { status: 503 }, 3)

  const snapshot = await backUp(agentId)
  // The beginnings are enough: these three notes come even when all is well, and a failed export,
  // passage or repository would add another.
  expect(snapshot.omissions.map(note => note.slice(0, 22))).toEqual([
    "Memory files aren't on",
    'Configuration coverage',
    'Capture is non-atomic:',
  ])
  const chunk = (await snapshot.read(`conversations/main:${agentId}/0001.jsonl`)).toString()
  expect([chunk.match(/"tool_call_message"/g)!.length, chunk.match(/"tool_return_message"/g)!.length]).toEqual([89, 89])
  expect(await snapshot.json('archival/passages.json')).toEqual({ version: 1, passages })
  expect((await snapshot.read(`repositories/${history.id}/history/a.md`)).toString()).toBe('Ä')
  expect((await snapshot.json('repositories.json')).repositories).toMatchObject([
    { isPrimary: true, refs: [{ name: 'refs/heads/main' }] },
    { name: history.name, permissions: 'read_write', bundlePath: `repository-history/${history.id}.git.bundle` },
  ])
  const named = `agent-files/${Buffer.from(chat.id).toString('base64url')}`
  // The provenance has to fit the file beside it, so its hash is taken from the bytes as stored in
  // the snapshot.
  expect(await snapshot.json(`${named}.provenance.json`)).toMatchObject({
    conversationId: chat.id,
    sha256: sha256(await snapshot.read(`${named}.af`)),
  })
  // The token was used for every request, yet no stored file may hold it.
  for (const path of snapshot.paths) expect((await snapshot.read(path)).includes(token)).toBe(false)

  const options = { sourceAgentId: agentId, operationId: 'op', name: 'Copy' }
  const stored = await snapshot.read('agent-files/main.af')
  const imported = await importAgentFile(cloudAgents(rest), stored, options)
  // Each stored message needs a counterpart in the copy, so the map is as long as the list.
  expect(Object.keys(imported.messageIdMap)).toHaveLength(JSON.parse(stored.toString()).agents[0].messages.length)
  expect(await rest.request('GET', `/v1/agents/${imported.agentId}`)).toMatchObject({
    name: 'Copy',
    tags: expect.arrayContaining(['tallowmere-restore:op', 'tallowmere-recovery-inactive']),
  })
  // The request may have been carried out although its reply was lost. The outcome is therefore
  // unknown, with no id to name, and a retry could make a second companion.
  cloud.fail('POST /v1/agents/import', 'drop reply')
  await expect(importAgentFile(cloudAgents(rest), stored, options)).rejects.toMatchObject({
    allocation: 'unknown',
    agentIds: [],
    retrySafe: false,
  })
  // The reply names the source itself as the new companion, which can't count as an allocation, so
  // the id is passed on but the outcome stays unknown.
  cloud.fail('POST /v1/agents/import', { text: JSON.stringify({ agent_ids: [agentId] }) })
  await expect(importAgentFile(cloudAgents(rest), stored, options)).rejects.toMatchObject({
    allocation: 'unknown',
    agentIds: [agentId],
  })
  // Here the import succeeds and reading the copy back fails, so a companion exists and the
  // failure has to name it.
  cloud.fail('GET /v1/agents/*/export', { status: 500 })
  await expect(importAgentFile(cloudAgents(rest), stored, options)).rejects.toMatchObject({
    allocation: 'allocated',
    agentIds: [expect.any(String)],
  })

  await say(agentId, '!think More.\n!say More.')
  const next = await backUp(agentId)
  // The two counts go by different units: this turn adds 3 to the total, while newMessages says 2.
  expect([next.counts.messages! - snapshot.counts.messages!, next.counts.newMessages]).toEqual([3, 2])
  expect(await connectionCheck.runCaptureDiagnostic(agentId)).toMatchObject({
    backend: 'cloud',
    chatsScanned: 2,
    chatsWithSourceWindow: 2,
  })
})

test('what the service can’t give is a note without its words, and a chat that it can’t is a failure', async () => {
  const { cloud, agentId, rest, backUp, live, settings } = await onCloud()
  const client = await live.connection.ensureClient()
  // With the main chat this makes six exports, which the numbers in the notes below depend on.
  for (let chat = 0; chat < 5; chat++) await client.conversations.create(agentId)
  // Sent along with the failures, so a note that quoted the service would show it. The exact texts
  // below leave no room for it.
  const detail = 'secret sk-1'
  const notes = async () =>
    (await backUp(agentId)).omissions.filter(note => /^(agent-files|archival|Attached|Part)/.test(note))
  const exports = 'GET /v1/agents/*/export'

  // A 404 that says the route itself is absent means unsupported, and ends the exports after one
  // note. A 404 with other words, further down, means not-found.
  cloud.fail(exports, { status: 404, detail: `Cannot GET /v1/agents/${agentId}/export` })
  cloud.fail('GET /v1/agents/*/passages', { status: 500, detail })
  cloud.fail('GET /v1/agents/*/repositories', { status: 403, detail })
  expect(await notes()).toEqual([
    "Attached history (repositories on Ruror Oviva) couldn't be read: Backup source operation failed [operation=repositories.list, code=request_failed, status=403]. Request details omitted.",
    'archival/passages.json: Backup source operation failed [operation=passages.list, page=1, count=0, limit=100, code=request_failed, status=500]. Request details omitted. No partial archive is claimed.',
    expect.stringMatching(/^agent-files\/main.af: Raw Cloud context export unavailable \[unsupported\]: Ruror/),
  ])
  // Three failures reach the stop before any export has succeeded: one is named, two are counted
  // and three are left unasked.
  cloud.fail(exports, { status: 404, detail }, 3)
  expect(await notes()).toEqual([
    expect.stringMatching(
      /^agent-files\/main.af: .*\[not-found\].* The same answer came for 2 chats more, so the remaining 3 chats weren't asked\./,
    ),
  ])
  // Only the main chat fails here. The other exports are still tried and succeed, so there is one
  // note.
  cloud.fail(exports, { status: 500, detail })
  expect(await notes()).toEqual([
    'agent-files/main.af: Raw Cloud context export unavailable [request-failed] (HTTP 500): Export request failed. No history was replayed.',
  ])

  // A real export, so that the last case is sound in every way but its owner: replacing the id
  // throughout gives a valid file of another companion.
  const own = JSON.stringify(await cloudAgents(rest).exportFile(agentId))
  const faults = [
    [{ status: 401 }, 'authentication'],
    [{ status: 504 }, 'timeout'],
    ['drop reply', 'transport'],
    [{ text: '<html>' }, 'malformed-response'],
    [{ text: '[]' }, 'malformed-response'],
    [{ text: '{"agents":[{},{}]}' }, 'schema-validation'],
    [{ text: own.replaceAll(agentId, 'agent-other') }, 'source-identity'],
  ] as const
  for (const [fault, category] of faults) {
    cloud.fail(exports, fault)
    await expect(captureAgentFile(cloudAgents(rest), agentId)).rejects.toMatchObject({ category })
  }

  // Exports and passages may be missing from a snapshot, but messages may not: this failure ends
  // the backup and is kept as the companion's last error.
  cloud.fail('GET /v1/conversations/default/messages', { status: 403, detail })
  await expect(backUp(agentId)).rejects.toThrow()
  expect(settings.backupSettings().lastError[agentId]!.message).toBe(
    'Backup capture: Backup source operation failed [operation=messages.list, chat=main, page=1, count=0, limit=100, code=request_failed, status=403]. Request details omitted.',
  )
})

test('a repository comes with its branches as they are, within limits, and leaves no folder', async () => {
  const fixture = await onCloud()
  const { agentId, attach, cloud } = fixture
  const [linked, large] = [await attach('linked'), await attach('large')]
  const withLink = await cloneOf(linked)
  // Git stores the link itself, as an entry that isn't a regular file, and so the whole repository
  // is refused.
  symlinkSync('/etc/passwd', join(withLink.cwd, 'link'))
  const clone = await cloneOf(large)
  // The branch and the tag are made before the commit below, so they stay on the first commit
  // while main moves on.
  await clone.git('branch', 'master')
  await clone.git('tag', 'v1')
  // Has a zero byte, line feeds and a byte that isn't UTF-8. Reading by lines or as text would
  // spoil it, while reading by size doesn't.
  const binary = Buffer.from([0, 10, 255, 10])
  // Both files have the same content and so the same object, which git is asked for twice and has
  // to give twice.
  for (const name of ['a b.bin', 'ü/same.bin']) writeFile(join(clone.cwd, name), binary)
  for (const { git } of [withLink, clone]) {
    await git('add', '.')
    await git('commit', '-m', 'More')
    await git('push', 'origin', 'refs/heads/*', 'refs/tags/*')
  }
  const [head, first] = [await clone.git('rev-parse', 'main'), await clone.git('rev-parse', 'master')]
  // Starts after the clones, so whatever is left at the end comes from a capture.
  const left = fixture.watchTemporary()

  const content = await captureCloudGit(large)
  expect(content.files.map(({ path }) => path)).toEqual(['MEMORY.md', 'a b.bin', 'ü/same.bin'])
  // The first file is checked as text and the last as bytes. The last also shows that the offsets
  // still fit after the file before it.
  expect([content.files[0]!.content, content.files[2]!.bytes, content.revision]).toEqual(['# large\n', binary, head])
  expect(content.refs.map(({ name, revision }) => `${name} ${revision}`)).toEqual([
    `refs/heads/main ${head}`,
    `refs/heads/master ${first}`,
    `refs/tags/v1 ${first}`,
  ])
  // Restoring from the bundle needs a HEAD, and it has to name the captured commit.
  expect(content.gitBundle.toString('latin1')).toContain(`${head} HEAD\n`)
  await expect(captureCloudGit(linked)).rejects.toThrow('Unsupported repository tree entry')
  await expect(captureCloudGit({ ...large, maxFiles: 2 })).rejects.toThrow('Repository file limit exceeded')
  // Whether the watch during a command or the measurement at the end notices first depends on
  // timing, and both messages have this word.
  await expect(captureCloudGit({ ...large, maxBytes: 500 })).rejects.toThrow(/limit/)
  // Matched from start to end, so nothing of the address, the token or git's words can follow.
  await expect(captureCloudGit({ ...large, token: 'wrong' })).rejects.toThrow(
    /^Cloud Git capture failed or exceeded limits$/,
  )
  // The service accepts the request and says nothing, so only the time limit can end it. The
  // returned function takes the fault away again.
  const answerAgain = cloud.fail('GET /v1/git/*', 'silence')
  await expect(captureCloudGit({ ...large, timeoutMs: 500 })).rejects.toThrow('exceeded limits')
  answerAgain()

  // Shows a capture as its number of files, or as the code of its error.
  const outcomes = async (files: number) =>
    (await attachedRepositoryFiles(fixture, agentId, undefined, { files, bytes: 1e8 })).map(capture =>
      'error' in capture ? /code=(\w+)/.exec(capture.error)![1] : capture.files.length,
    )
  // How many files the memory has is read here and not assumed, because the limits below are built
  // on it.
  const [own, ...others] = await outcomes(5000)
  expect(others).toEqual(['request_failed', 3])
  // Two files are left after the memory, but the third repository has three. It fails inside its
  // capture, hence not with capture_limit.
  expect(await outcomes((own as number) + 2)).toEqual([own, 'request_failed', 'request_failed'])
  // Nothing is left after the memory, so the last one is refused before git starts, with a code of
  // its own.
  expect((await outcomes(own as number)).at(-1)).toBe('capture_limit')
  expect(left()).toEqual([])
})

test('the quit ends a git that hangs, and its folder goes', async () => {
  const { cloud, agentId, backupRuns, quit, watchTemporary, store } = await onCloud()
  // Finds the fetch by the ref it writes to and its helper by name, and only those for this
  // companion's address, so other git processes on the computer don't disturb the test.
  const gits = async () =>
    (await listProcesses()).filter(
      ({ command }) => command.includes(`/v1/git/${agentId}`) && /captured-head|remote-http/.test(command),
    )
  const left = watchTemporary()
  // Many times over, so that a repeated request is met with silence as well.
  cloud.fail('GET /v1/git/*', 'silence', 100)
  // The failure is caught at once, since it comes during the quit, before anything awaits it.
  const outcome = backupRuns.backUpNow(agentId).catch((error: Error) => error.message)
  // The quit has to come while git is running. Without this wait it could come before git starts
  // and prove nothing.
  await eventually(async () => expect((await gits()).map(({ command }) => command).join()).toContain('captured-head'))
  expect(left()).toEqual([expect.stringMatching(/^tallowmere-cloud-git-/)])
  await quit()
  // After the quit there is no process, no folder and no half-made snapshot in the store.
  expect([await gits(), left(), await store.listCompanions()]).toEqual([[], [], []])
  expect(await outcome).toBe('Backup capture: Tallowmere was closing, so the backup was stopped.')
})

test('git gets one address, and nothing of this computer', () => {
  const source = { baseUrl: 'https://api.example/', agentId: 'agent-1', name: 'a b/c', isPrimary: false }
  const url = cloudGitUrl(source)
  // The slash in the name is encoded, so it stays within one part of the path and can't lead to
  // another repository.
  expect(url).toBe('https://api.example/v1/git/agent-1/repositories/a%20b%2Fc.git')
  // An address with a user, a query, a fragment or another scheme is refused, and so is a text
  // that git would read as an option.
  for (const baseUrl of ['https://u@h', 'https://h/?', 'https://h#f', 'ftp://h', '--upload-pack=x']) {
    expect(() => cloudGitUrl({ ...source, baseUrl })).toThrow('Invalid Cloud base URL')
  }
  expect(() => cloudGitUrl({ ...source, agentId: '../x' })).toThrow('Invalid agent identity')
  // GIT_DIR would point git at a repository of this computer. The last two are read and turned
  // into settings of their own.
  const own = { PATH: '/bin', GIT_DIR: '/x', LETTA_MEMFS_BACKEND: 'hosted', TALLOWMERE_CERTIFICATES: '/trusted.pem' }
  const env = cloudGitEnvironment(url, 't', own)
  // Settings are numbered from 0, so 13 of them end at 12. The header's key holds the full
  // address, which ties it to this one repository.
  expect(env).toMatchObject({
    GIT_CONFIG_COUNT: '13',
    GIT_CONFIG_KEY_8: `http.${url}.extraHeader`,
    GIT_CONFIG_VALUE_11: '/trusted.pem',
    GIT_CONFIG_VALUE_12: 'x-letta-memfs-backend: hosted',
  })
  // Without the certificates and the memfs backend two settings fall away, and 13 become 11.
  expect([env.GIT_DIR, cloudGitEnvironment(url, 't', {}).GIT_CONFIG_COUNT]).toEqual([undefined, '11'])
})
