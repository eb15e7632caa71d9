// An application that is killed closes nothing, and not every program ends when its input does. So a shell waits beside
// the program on a pipe from the application, which the system closes however the application ends.
import { type ChildProcess, spawn } from 'node:child_process'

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

/** The program has a second to end by itself, and two more once it was asked. */
const END_TREE = `
read -r _
tree=$(ps -axo pid=,ppid=,pgid= | awk -v root="$1" "$2")
sleep 1
kill -s TERM -- "-$1" $tree
sleep 2
kill -s KILL -- "-$1" $tree`

/**
 * For a program that leads a process group. Gives the way to untie it once it has ended.
 * Windows itself ends a program with the application, though not what that program has started.
 */
export function tieToApplication({ pid }: ChildProcess): () => void {
  if (pid === undefined || process.platform === 'win32') return () => {}
  const watcher = spawn('/bin/sh', ['-c', END_TREE, 'lifeline', `${pid}`, FIND_TREE], {
    env: { PATH: process.env.PATH },
    stdio: ['pipe', 'ignore', 'ignore'],
    // What ends the application's whole group must leave it to its work.
    detached: true,
  })
  // The program is of use without it, and is still ended at a quit.
  watcher.on('error', () => {})
  return () => void watcher.kill('SIGKILL')
}
