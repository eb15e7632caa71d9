/*
 * Checks with real shells that ending a child also ends what it started, politely or by force, and
 * that a survivor is reported. Each script prints the id of the process to watch, which the test
 * then looks up in the system's process list.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { afterEach, expect, test } from 'vitest'
import { commandLine, endProcessTree, hasEnded, listProcesses, processExists } from './process-tree.ts'

const started: number[] = []
const isRunning = async (pid: number) => (await listProcesses()).some(entry => entry.pid === pid)

afterEach(() => {
  // Emptying the list keeps ids from reaching the next test, and killing an id that is already
  // gone would throw.
  for (const pid of started.splice(0)) if (processExists(pid)) process.kill(pid, 'SIGKILL')
})

/** Starts a shell that prints the ids of what it started; gives them once they are known. */
async function startShell(script: string): Promise<{ child: ChildProcess; below: number[] }> {
  // Detached, the shell leads a process group of its own, apart from that of the test run.
  const child = spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'inherit'], detached: true })
  started.push(child.pid!)
  // Reads just the first piece of output, so a script has to print its ids in one go.
  const [text] = await once(child.stdout!, 'data')
  const below = `${text}`.trim().split(/\s+/).map(Number)
  started.push(...below)
  return { child, below }
}

test('a child ends with everything below it, at once when it listens to the polite signal', async () => {
  const { child, below } = await startShell('sleep 100 & echo $!; wait')
  // Were this time waited out, the test would fail by its own.
  await endProcessTree(child, { politeMs: 60_000 })
  expect(hasEnded(child)).toBe(true)
  expect(await isRunning(below[0]!)).toBe(false)
})

test('what ignores the polite signal is killed, also when its parent is gone by then', async () => {
  // The single quotes leave `$$` to the inner shell, which prints its own id. It ignores TERM; the
  // outer shell doesn't and goes first.
  const { child, below } = await startShell(`sh -c 'trap "" TERM; echo $$; while :; do sleep 0.05; done' & wait`)
  // Listened for before the ending starts, so that the exit can't be missed.
  const ended = once(child, 'exit')
  const ending = endProcessTree(child, { politeMs: 1500 })
  await ended
  // Still within the 1500 ms of politeness, so the inner shell has yet to be killed.
  expect(await isRunning(below[0]!)).toBe(true)
  await ending
  expect(await isRunning(below[0]!)).toBe(false)
})

test('what a crashed child left behind is found', async () => {
  const { child, below } = await startShell('sleep 100 & echo $!; wait')
  child.kill('SIGKILL')
  await once(child, 'exit')
  expect(await isRunning(below[0]!)).toBe(true)
  await endProcessTree(child)
  expect(await isRunning(below[0]!)).toBe(false)
})

test('a process that nothing ends is a failure', async () => {
  const { child } = await startShell('trap "" TERM; echo $$; while :; do sleep 0.05; done')
  // Without time for the forced signal to work it counts as a survivor.
  await expect(endProcessTree(child, { politeMs: 0, forcedMs: 0 })).rejects.toThrow(/did not end, not even by force/)
})

test('a command line is read as it was given', async () => {
  const { below } = await startShell('sleep 100 & echo $!; wait')
  // Polled, because the id can be printed while the new process is still a copy of the shell and
  // hasn't become `sleep` yet.
  await expect.poll(() => commandLine(below[0]!)).toBe('sleep 100')
})
