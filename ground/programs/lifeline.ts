// An application that is killed closes nothing, and not every program ends when its input does. So a shell waits beside
// the program on a pipe from the application, which the system closes however the application ends.
import { type ChildProcess, type SpawnOptions, spawn as spawnProgram } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { spawn } from 'cross-spawn'

const MARK = 'APPLICATION_LIFELINE'

/** Prints the members of the group `root` and their descendants, which may have groups of their own. */
const FIND_TREE = `
{ parent[$1] = $2; if ($3 == root) member[$1] = 1 }
END {
  do {
    grew = 0
    for (pid in parent) if (!(pid in member) && (parent[pid] in member)) member[pid] = grew = 1
  } while (grew)
  for (pid in member) print pid
}`

/**
 * A program that had its input from the application gets a second to end by itself; each has two more once it was asked.
 * Where the kill came before its id was told, it is found by the mark in its environment.
 */
const END_TREE = `
if read -r pid patience; then
  read -r _
  roots=$pid
else
  sleep 1
  roots=$(ps axeww -o pgid= -o command= | awk -v mark="$1" 'index($0, "${MARK}=" mark) && !seen[$1]++ { print $1 }')
fi
[ -n "$roots" ] || exit
tree=$(for root in $roots; do echo "-$root"; ps -axo pid=,ppid=,pgid= | awk -v root="$root" "$2"; done)
sleep "\${patience:-0}"
kill -s TERM -- $tree
sleep 2
kill -s KILL -- $tree`

/**
 * Starts a program in a process group of its own, where what has lost its parent is still found. `untie` is for when
 * it has ended. Windows itself ends a program with the application, though not what that program has started.
 */
export function spawnTied(
  command: string,
  args: string[],
  options: SpawnOptions & { env: NodeJS.ProcessEnv },
): { child: ChildProcess; untie(): void } {
  if (process.platform === 'win32') {
    // Only scripts need the help of cross-spawn, which fails with programs that it may not look into.
    const start = /\.(?:com|exe)$/i.test(command) ? spawnProgram : spawn
    return { child: start(command, args, { ...options, windowsHide: true }), untie() {} }
  }
  const mark = randomUUID()
  // First, so that the program is never without it.
  const watcher = spawn('/bin/sh', ['-c', END_TREE, 'lifeline', mark, FIND_TREE], {
    env: { PATH: `/usr/bin:/bin:${process.env.PATH}` },
    stdio: ['pipe', 'ignore', 'ignore'],
    // What ends the application's whole group must leave it to its work.
    detached: true,
  })
  // The program is of use without it, and is still ended at a quit.
  for (const part of [watcher, watcher.stdin]) {
    part?.on('error', error => console.warn(`A program would outlive a crash: ${error.message}`))
  }
  const untie = () => void watcher.kill('SIGKILL')
  let child: ChildProcess | undefined
  try {
    child = spawn(command, args, { ...options, env: { ...options.env, [MARK]: mark }, detached: true })
    return { child, untie }
  } finally {
    if (child?.pid === undefined) untie()
    else watcher.stdin?.write(`${child.pid} ${child.stdin ? 1 : 0}\n`)
  }
}
