/*
 * Drives the repositories from both sides: with the real git program over HTTP, and with the calls
 * that write single files. Both tests start with a new cloud that has one agent, and a temporary
 * folder for the clones. The `git` helper works in that folder and sends the current `token`,
 * while `call` uses the API.
 */
import { execFile } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { type callerOf, startWithAgent } from '../fixture/caller.ts'
import type { Cloud } from '../index.ts'

let folder: string
let cloud: Cloud
let token: string
let call: ReturnType<typeof callerOf>
let agent: string
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'cloud-git-'))
  ;({ cloud, token, call, agent } = await startWithAgent())
})
afterEach(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true, force: true })
})

async function git(...args: string[]): Promise<string> {
  // The token goes along as the password of Basic authorization. It is read on each run, so a test
  // can change `token` and see the next command refused.
  const settings = [
    `http.extraHeader=Authorization: Basic ${Buffer.from(`letta:${token}`).toString('base64')}`,
    'user.name=Test',
    'user.email=test@localhost',
  ].flatMap(setting => ['-c', setting])
  // The settings of the person running the tests stay out, and a refused login fails instead of
  // waiting for a prompt.
  const env = { PATH: process.env.PATH, GIT_TERMINAL_PROMPT: '0', GIT_CONFIG_GLOBAL: '/dev/null' }
  return (await promisify(execFile)('git', [...settings, ...args], { cwd: folder, env })).stdout.trim()
}

test('a new agent has a memory of one commit, which only moves forward', async () => {
  const url = `${cloud.apiUrl}/v1/git/${agent}/state.git`
  expect(await git('ls-remote', '--symref', url, 'HEAD')).toContain('ref: refs/heads/main\tHEAD')
  await git('clone', '--quiet', url, 'memory')
  expect(await git('-C', 'memory', 'rev-list', '--count', 'HEAD')).toBe('1')
  // Two million bytes are more than git's default post buffer of 1 MiB, so the push goes out
  // chunked, without a length.
  writeFileSync(join(folder, 'memory', 'note.md'), 'x'.repeat(2_000_000))
  await git('-C', 'memory', 'add', '.')
  await git('-C', 'memory', 'commit', '--quiet', '-m', 'Note')
  await git('-C', 'memory', 'push', '--quiet', 'origin', 'main', 'main:refs/recovery/original/heads/müller@x')
  expect(await git('ls-remote', url)).toContain('refs/recovery/original/heads/müller@x')
  await git('-C', 'memory', 'commit', '--quiet', '--amend', '-m', 'Rewritten')
  // `--force` switches off git's own check on the client, so the refusal of the rewritten commit
  // has to come from the server.
  await expect(git('-C', 'memory', 'push', '--quiet', '--force', 'origin', 'main')).rejects.toThrow()
  token = 'wrong'
  await expect(git('ls-remote', url)).rejects.toThrow()
})

test('files written by calls are fetched by git, and a repository attached to be read refuses a push', async () => {
  const { id, name } = (await call('POST /v1/repositories', { name: 'History of Fern' })).body
  expect((await call('POST /v1/repositories', { name })).status).toBe(409)
  // Space, slash, quotes and an umlaut try both the decoding of the address and the quoting of the
  // path in the commit.
  const file = `/v1/repositories/${id}/files/${encodeURIComponent('a b/"ü".md')}`
  expect((await call(`PUT ${file}`, { content: 'x' })).status).toBe(404)
  expect((await call(`POST ${file}`, { content: 'one' })).status).toBe(200)
  expect((await call(`POST ${file}`, { content: 'x' })).status).toBe(409)
  // Sent at once on purpose. Each commit builds on the one main is at, so all three succeed only
  // if the writes take turns.
  const others = ['b.md', 'c.md', 'd.md'].map(path =>
    call(`POST /v1/repositories/${id}/files/${path}`, { content: path }),
  )
  expect((await Promise.all(others)).map(({ status }) => status)).toEqual([200, 200, 200])
  await call(`PUT ${file}`, { content: 'two\n' })
  await call(`DELETE /v1/repositories/${id}/files/b.md`)
  expect((await call(`GET ${file}`)).body).toEqual({ content: 'two\n' })
  // "..%2Fx" is decoded to "../x", which leads out of the repository.
  expect((await call(`POST /v1/repositories/${id}/files/..%2Fx`, { content: '' })).status).toBe(422)
  const listed = (await call(`GET /v1/repositories/${id}/files?depth=10`)).body
  // "b.md" was deleted above. Capitals sort before small letters, so "MEMORY.md" comes first.
  expect(listed.map(({ path }: { path: string }) => path)).toEqual(['MEMORY.md', 'a b/"ü".md', 'c.md', 'd.md'])

  const attach = (permissions: string) =>
    call(`POST /v1/agents/${agent}/repositories`, { repository_id: id, permissions })
  await attach('read')
  const attached = (await call(`GET /v1/agents/${agent}/repositories`)).body.repositories
  expect(attached).toMatchObject([{ isPrimary: true }, { id, name, isPrimary: false, permissions: 'read' }])
  await git(
    'clone',
    '--quiet',
    `${cloud.apiUrl}/v1/git/${agent}/repositories/${encodeURIComponent(name)}.git`,
    'history',
  )
  await git('-C', 'history', 'commit', '--quiet', '--allow-empty', '-m', 'Mine')
  // The commit stays in the clone after the refusal. The same push then works once the permission
  // is raised, so nothing but the permission decided.
  await expect(git('-C', 'history', 'push', '--quiet')).rejects.toThrow()
  await attach('read_write')
  await git('-C', 'history', 'push', '--quiet')
  await call(`DELETE /v1/agents/${agent}/repositories/${id}`)
  // Only the agent's primary memory is left.
  expect((await call(`GET /v1/agents/${agent}/repositories`)).body.repositories).toHaveLength(1)
})
