/*
 * Runs the real git in temporary folders to check its bytes, environment, failures and stopping.
 * Arbitrary shell scripts run as git's own children through an alias, so a test can choose the
 * status, the complaint and the helpers left running.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { ManualClock } from '../../../bridge/manual-clock.fixture.ts'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { GitFailure, type GitOptions, runGit } from './git.ts'

function inFolder() {
  const cwd = temporaryFolder()
  const git = (args: string[], options?: Partial<GitOptions>) =>
    runGit(args, { cwd, env: { PATH: process.env.PATH }, maxOutputBytes: 1000, ...options })
  // An alias that begins with `!` is handed to a shell, and git passes on its exit status.
  const shell = (script: string, options?: Partial<GitOptions>) => git(['-c', `alias.x=!${script}`, 'x'], options)
  return { cwd, git, shell }
}

test('bytes go in and come out as they are, up to the limit', async () => {
  const { git } = inFolder()
  // 255 and 200 wouldn't survive being decoded as text, and 13, 10 would show a changed line
  // ending.
  const input = Buffer.from([0, 255, 13, 10, 200])
  await git(['init', '-q'])
  const id = (await git(['hash-object', '-w', '--stdin'], { input })).toString().trim()
  expect(await git(['cat-file', 'blob', id], { maxOutputBytes: 5 })).toEqual(input)
  // Five bytes against a limit of four; exactly five were allowed above.
  await expect(git(['cat-file', 'blob', id], { maxOutputBytes: 4 })).rejects.toMatchObject({ reason: 'output' })
})

test('git sees only the environment that it is given', async () => {
  vi.stubEnv('GIT_DIR', '/elsewhere')
  onTestFinished(() => void vi.unstubAllEnvs())
  expect((await inFolder().shell('echo "[$GIT_DIR]"')).toString()).toBe('[]\n')
})

test('a failure says what git complained of last, or why there is nothing to say', async () => {
  const { git, shell } = inFolder()
  // The blank end is trimmed and the last three lines are joined, so `a` drops out.
  await expect(shell('printf "a\\n b\\nc\\nd\\n\\n" >&2; exit 3')).rejects.toMatchObject({
    message: 'b c d',
    status: 3,
  })
  // The script never reads this input. The broken pipe is swallowed, so the status is what gets
  // reported.
  await expect(shell('exit 4', { input: Buffer.alloc(1_000_000) })).rejects.toThrow('git ended with status 4.')
  await expect(git(['version'], { env: { PATH: '/nowhere' } })).rejects.toMatchObject({ reason: 'not-started' })
  await expect(git(['version'], { signal: AbortSignal.abort() })).rejects.toMatchObject({ reason: 'aborted' })
})

test.each(['time', 'aborted'])('what git started ends with it: %s', async reason => {
  const { cwd, shell } = inFolder()
  const clock = new ManualClock()
  const stopper = new AbortController()
  const options = { clock, timeoutMs: 5000, signal: stopper.signal, politeMs: 0 }
  // `sleep` inherits the ignored TERM, so it takes force to end it. The id is written to `p` and
  // then renamed, so that `pid` is complete once it exists. Catching here turns the failure into a
  // value and leaves no rejection unhandled during the wait.
  const failure = shell('trap "" TERM; sleep 600 & echo $! > p; mv p pid; wait', options).catch(error => error)
  await vi.waitUntil(() => existsSync(join(cwd, 'pid')), 15_000)
  if (reason === 'time') clock.advance(5000)
  else stopper.abort()
  expect(await failure).toBeInstanceOf(GitFailure)
  expect(await failure).toMatchObject({ reason })
  const helper = Number(readFileSync(join(cwd, 'pid'), 'utf8'))
  // No polling is needed: the failure arrives only after the attempt to end the whole tree has
  // finished.
  expect((await listProcesses()).map(({ pid }) => pid)).not.toContain(helper)
})
