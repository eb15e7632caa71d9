/*
 * Runs readMemoryCommitDiff against real git repositories made by memoryOn, with commits built by
 * hand to bring out one kind of answer each: an edit, a first commit, a merge, an empty commit, an
 * oversized one. Other tests set up configuration, attributes and environment variables that would
 * make a plain git show start a program or look elsewhere, and then look for the file that such a
 * program would leave. The last one steers the remote runtime's answers through fault rules.
 */
import { chmodSync, existsSync, renameSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { BACKENDS, memoryOn, note } from './memory.fixture.ts'

const UNRELIABLE = 'This remote runtime cannot reliably show merge or empty memory changes yet.'

test.each(BACKENDS)('%s: a commit, the first one and a dream are read as what they changed', async backend => {
  const { memory, readMemoryCommitDiff, agentId, git, put } = await memoryOn(backend)
  const diffOf = (ref: string) => readMemoryCommitDiff(agentId, git('rev-parse', ref))
  await memory.writeMemoryFile(agentId, 'tea.md', note('tea', 'Black'))
  expect(await diffOf('HEAD')).toMatch(/^diff --git a\/tea\.md b\/tea\.md\n.*\n-Green\n\+Black\n$/s)
  expect(await diffOf(git('rev-list', '--max-parents=0', 'HEAD'))).toContain('--- /dev/null')

  // The branch is one commit ahead of main, so without --no-ff git would only move main forward
  // and make no merge commit. Against its first parent the merge shows Black becoming White; a
  // combined diff would leave that out, as the result equals the second parent.
  git('checkout', '-qb', 'dream')
  put('tea.md', note('tea', 'White'))
  git('commit', '-qam', 'Think it over')
  git('checkout', '-q', 'main')
  git('merge', '-q', '--no-ff', '-m', 'merge(reflection): tea', 'dream')
  expect(await diffOf('HEAD')).toContain('-Black\n+White\n')

  // Git answers an empty commit with an empty patch. From a server, a text without a "diff --git"
  // line is refused instead.
  git('commit', '-q', '--allow-empty', '-m', 'Nothing')
  if (backend === 'remote') await expect(diffOf('HEAD')).rejects.toThrow(UNRELIABLE)
  else expect(await diffOf('HEAD')).toBe('')
})

test('a commit that is too large to show is shown from its beginning', async () => {
  const { readMemoryCommitDiff, agentId, git, put } = await memoryOn('local')
  // A line is 16 bytes, as ä takes two, so each file has 6.4 million bytes. Only both together
  // pass the 10 MiB limit and bring the shortened form.
  for (const name of ['a.md', 'b.md']) put(name, 'Häufig gesagt.\n'.repeat(400_000))
  git('add', '-A')
  git('commit', '-qm', 'Import')
  const diff = await readMemoryCommitDiff(agentId, git('rev-parse', 'HEAD'))
  expect(diff).toMatch(/^diff --git a\/a\.md b\/a\.md\n/)
  // The last line before the marker is whole: the cut falls after a line break, so it splits
  // neither a line nor the two bytes of ä.
  expect(diff.slice(-60)).toMatch(/\n\+Häufig gesagt\.\n\\ Cut by Tallowmere\n$/)
  expect(diff.length).toBeLessThan(1024 * 1024)
})

test('nothing in the repository or the environment runs or leads elsewhere', async () => {
  const { readMemoryCommitDiff, agentId, folder, git, put } = await memoryOn('local')
  const sha = git('rev-parse', 'HEAD')
  put('.gitattributes', '* diff=own\n')
  // The # turns the arguments that git appends into a shell comment, so each program would just
  // create the file "ran".
  for (const key of ['diff.external', 'diff.own.textconv', 'core.fsmonitor']) git('config', key, 'touch ran #')
  onTestFinished(() => void vi.unstubAllEnvs())
  vi.stubEnv('GIT_DIR', '/nowhere')
  expect(await readMemoryCommitDiff(agentId, sha)).toContain('+Green')
  expect(existsSync(join(folder, 'ran'))).toBe(false)

  await expect(readMemoryCommitDiff('agent-../x', sha)).rejects.toThrow('Invalid memory agent ID.')
  await expect(readMemoryCommitDiff(agentId, sha.slice(0, 6))).rejects.toThrow('Invalid memory commit SHA.')
  // Well formed, so it passes the check of the SHA and it is git that fails. The next ID is valid
  // too, but has no repository.
  await expect(readMemoryCommitDiff(agentId, 'f'.repeat(40))).rejects.toThrow('bad object')
  await expect(readMemoryCommitDiff('agent-with_none', sha)).rejects.toThrow(/^This memory repository is not available/)

  // Three levels above the memory folder lies the whole local store. The variable is read at each
  // call, so the moved store is found at once.
  const storage = resolve(folder, '../../..')
  renameSync(storage, `${storage}-moved`)
  vi.stubEnv('LETTA_LOCAL_BACKEND_DIR', `${storage}-moved`)
  expect(await readMemoryCommitDiff(agentId, sha)).toContain('+Green')
})

test('nor does a program that would check a signature, or one of a repository inside the memory', async () => {
  const { readMemoryCommitDiff, agentId, folder, git, put } = await memoryOn('local')
  const program = join(folder, '.git/program')
  put('.git/program', '#!/bin/sh\ntouch "$0-ran"\n')
  chmodSync(program, 0o755)
  git('config', 'gpg.program', program)
  git('config', 'log.showSignature', 'true')
  // Only the first blank line is replaced, the one between the commit's headers and its message,
  // so the signature becomes a header. The object is stored without moving HEAD.
  put('.git/signed', git('cat-file', 'commit', 'HEAD').replace('\n\n', '\ngpgsig -----BEGIN PGP SIGNATURE-----\n\n'))
  const signed = git('hash-object', '-t', 'commit', '-w', '.git/signed')
  expect(await readMemoryCommitDiff(agentId, signed)).toContain('+Green')

  git('clone', '-q', '.', 'inside')
  git('-C', 'inside', 'config', 'diff.external', program)
  git('config', 'diff.submodule', 'diff')
  // The first commit moves HEAD, so the same HEAD~1 names a later commit the second time. The last
  // commit thus changes an existing submodule entry, which diff.submodule=diff would otherwise
  // open up by a diff inside that repository.
  for (const version of ['HEAD~1', 'HEAD~1']) {
    git('update-index', '--add', '--cacheinfo', `160000,${git('rev-parse', version)},inside`)
    git('commit', '-qm', 'Inside')
  }
  expect(await readMemoryCommitDiff(agentId, git('rev-parse', 'HEAD'))).toContain('+Subproject commit')
  expect(existsSync(`${program}-ran`)).toBe(false)
})

test("a server's combined diff is refused, and so is one from before a reconnection", async () => {
  const { readMemoryCommitDiff, agentId, control, setFaults } = await memoryOn('remote')
  const diff = 'diff --git a/a b/a\ndiff --cc b\n'
  await setFaults(`memory_commit_diff answer ${JSON.stringify({ diff })}`)
  await expect(readMemoryCommitDiff(agentId, 'abcdef0')).rejects.toThrow(UNRELIABLE)

  await setFaults('memory_commit_diff never')
  // Watched only from here, so the request that set the fault is not counted. The connection must
  // change after the diff was asked for, or the generation would be the same at both ends.
  const asked = vi.spyOn(control, 'request')
  const late = readMemoryCommitDiff(agentId, 'abcdef0').catch(error => error.message)
  await expect.poll(() => asked.mock.calls.length).toBe(1)
  control.setControlTarget(null)
  expect(await late).toBe('Tallowmere reconnected while reading memory changes. Try again.')
})
