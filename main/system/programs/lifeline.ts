// An application that is killed ends nothing that it started. So a shell waits beside such a program, on a pipe that
// the system closes however the application ends.
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'

const MARK = 'TALLOWMERE_LIFELINE'

/** Where the kill came before it was told the child's id, it finds the child by the mark in its environment. */
const END_GROUP = `
if read -r pid; then
  read -r _
  groups="-$pid"
else
  sleep 1
  groups=$(ps axeww -o pgid= -o command= | awk -v mark="$1" 'index($0, "${MARK}=" mark) { print "-" $1 }')
fi
[ -n "$groups" ] || exit
kill -s TERM -- $groups && sleep 1
kill -s KILL -- $groups`

/**
 * Starts a child in a process group of its own, which doesn't outlive the application. `untie` is for when it has
 * ended. Windows itself ends a child with the application.
 */
export function spawnTied(
  command: string,
  args: string[],
  options: SpawnOptions & { env: NodeJS.ProcessEnv },
): { child: ChildProcess; untie(): void } {
  if (process.platform === 'win32') {
    return { child: spawn(command, args, { ...options, windowsHide: true }), untie() {} }
  }
  const mark = randomUUID()
  // First, so that the child is never without it.
  const watcher = spawn('/bin/sh', ['-c', END_GROUP, 'lifeline', mark], {
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  for (const part of [watcher, watcher.stdin]) {
    part?.on('error', error => console.warn(`[app] a program would outlive a crash: ${error.message}`))
  }
  const untie = () => void watcher.kill('SIGKILL')
  let child: ChildProcess | undefined
  try {
    child = spawn(command, args, { ...options, env: { ...options.env, [MARK]: mark }, detached: true })
    return { child, untie }
  } finally {
    if (child?.pid === undefined) untie()
    else watcher.stdin?.write(`${child.pid}\n`)
  }
}
