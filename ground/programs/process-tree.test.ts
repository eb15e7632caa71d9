/*
 * Ends real process trees and checks against the process list what is gone and what is left. Most
 * tests start a shell that prints the ids of interest, then hand it to `endProcessTree` with
 * limits chosen so that one path decides the outcome. Where another platform's way is tested,
 * small scripts stand in for its programs on the search path.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { commandLine, endProcessTree, hasEnded, listProcesses, processExists } from './process-tree.ts'

const started: number[] = []
const isRunning = async (pid: number) => (await listProcesses()).some(entry => entry.pid === pid)

afterEach(() => {
  // `splice(0)` empties the list for the next test, and the check spares ids that are gone, for
  // which `kill` would throw.
  for (const pid of started.splice(0)) if (processExists(pid)) process.kill(pid, 'SIGKILL')
})

/** Starts a shell that prints the ids of what it started; gives them once they are known. */
async function startShell(script: string): Promise<{ child: ChildProcess; below: number[] }> {
  // `detached` makes the shell the leader of its own group, by which its children are still found
  // after it has ended.
  const child = spawn('sh', ['-c', script], { stdio: ['ignore', 'pipe', 'inherit'], detached: true })
  started.push(child.pid!)
  // Only the first piece of output is read, so a script has to print all its ids at once.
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
  // The outer shell ends at SIGTERM while the inner one ignores it, which leaves an orphan that
  // only the shared group still ties to the root.
  const { child, below } = await startShell(`sh -c 'trap "" TERM; echo $$; while :; do sleep 0.05; done' & wait`)
  const ended = once(child, 'exit')
  // Leaves time to see the orphan alive between the parent's exit and the kill.
  const ending = endProcessTree(child, { politeMs: 1500 })
  await ended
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

test.runIf(process.platform === 'linux')('a browser that xdg-open keeps below it is left to the person', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'opener-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\nsleep 100 & echo $!; wait', { mode: 0o755 })
  // `setsid` takes the script out of the shell's group, so only parentage links it to the root. As
  // entries named `xdg-open` are left out, the search never gets to the `sleep` below.
  const { child, below } = await startShell(`setsid ${folder}/xdg-open & wait`)
  await endProcessTree(child)
  expect(await isRunning(below[0]!)).toBe(true)
})

test('a process that nothing ends is a failure', async () => {
  const { child } = await startShell('trap "" TERM; echo $$; while :; do sleep 0.05; done')
  // Without time for the forced signal to work it counts as a survivor.
  await expect(endProcessTree(child, { politeMs: 0, forcedMs: 0 })).rejects.toThrow(/did not end, not even by force/)
})

test('a program is still killed when the computer was held up for longer than both limits', async () => {
  // An ignored signal stays ignored across `exec`, so `sleep` doesn't heed SIGTERM either, and it
  // keeps the shell's id.
  const { child } = await startShell('trap "" TERM; echo $$; exec sleep 100')
  const ending = endProcessTree(child, { politeMs: 500, forcedMs: 1000 })
  // Blocks the whole event loop for 1600 ms, more than 500 and 1000 together. Since each limit
  // counts from its own signal, the kill still gets its time to work.
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 1600)
  await ending
  expect(hasEnded(child)).toBe(true)
})

test('a command line is read as it was given', async () => {
  const { below } = await startShell('sleep 100 & echo $!; wait')
  // Polled because the id is known before the new process has turned from a copy of the shell into
  // `sleep`.
  await expect.poll(() => commandLine(below[0]!)).toBe('sleep 100')
})

/** Makes these shell scripts the only programs that are found; gives their folder. */
function playPrograms(scripts: Record<string, string>): string {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'))
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  for (const [name, script] of Object.entries(scripts)) {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}`, { mode: 0o755 })
  }
  // From here on the scripts can use only what is built into the shell, such as `printf` and
  // `kill`.
  vi.stubEnv('PATH', folder)
  return folder
}

test('on Windows a console program, which refuses the polite request, is ended by force without a wait', async () => {
  // Has to come before `playPrograms`, after which neither `sh` nor `sleep` would be found.
  const { child } = await startShell('echo $$; exec sleep 100')
  // The first call has no fourth argument, so the test in brackets fails and with it the script,
  // which counts as a refusal. The second has `/F` there and kills.
  const folder = playPrograms({ taskkill: 'echo "$*" >> "$0.log"; [ "$4" = /F ] && kill -KILL "$2"' })
  await endProcessTree(child, { politeMs: 60_000 }, 'win32')
  expect(readFileSync(join(folder, 'taskkill.log'), 'utf8')).toBe(`/PID ${child.pid} /T\n/PID ${child.pid} /T /F\n`)
})

/** Both as on a Japanese computer: "表" comes in UTF-8 only to whoever asks for that, from PowerShell with a mark first. */
const LISTERS = {
  'powershell.exe': String.raw`
    case "$4" in '[Console]::OutputEncoding = [Text.Encoding]::UTF8;'*) printf '\357\273\277'; name='表' ;; *) name=$(printf '\225\134') ;; esac
    case "$4" in
      *ConvertTo-Json) printf '[{"ProcessId":7,"ParentProcessId":4,"CommandLine":"edit %s.txt"}]\r\n' "$name" ;;
      *) printf 'edit %s.txt\r\n' "$name" ;;
    esac`,
  ps: `
    case "$LC_ALL" in *.UTF-8) name='表' ;; *) name='M-hM-!M-(' ;; esac
    case "$1" in
      -axww) echo "    7     4     0 Ss   edit $name.txt"; echo '    8     4     0 Z    <defunct>' ;;
      *) echo "edit $name.txt" ;;
    esac`,
}

test.each(['win32', 'darwin'] as const)('on %s a command line is read whatever letters it holds', async platform => {
  playPrograms(LISTERS)
  // Else a UTF-8 locale of the surrounding shell could hide that `ps` isn't given one.
  vi.stubEnv('LC_ALL', undefined)
  // The mark before the JSON has to be trimmed off for it to parse, and the `Z` line of `ps` is
  // dropped as already ended.
  expect(await listProcesses(platform)).toEqual([{ pid: 7, parent: 4, group: 0, command: 'edit 表.txt' }])
  // No process here has this id.
  expect(await commandLine(2 ** 30, platform)).toBe('edit 表.txt')
})
