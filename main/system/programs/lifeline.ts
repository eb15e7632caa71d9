// An application that is killed ends nothing that it started. So a shell waits beside such a program, on a pipe that
// the system closes however the application ends.
import { type ChildProcess, spawn } from 'node:child_process'

const END_GROUP = 'read -r _; kill -s TERM -- "-$1" && sleep 1 && kill -s KILL -- "-$1"'

/**
 * For a child that leads a process group (`detached`): the group doesn't outlive the application. Gives the way to
 * untie it once it has ended. Windows itself ends a child with the application.
 */
export function tieGroupToApplication({ pid }: ChildProcess): () => void {
  if (pid === undefined || process.platform === 'win32') return () => {}
  const watcher = spawn('/bin/sh', ['-c', END_GROUP, 'lifeline', `${pid}`], {
    env: { PATH: '/usr/bin:/bin' },
    stdio: ['pipe', 'ignore', 'ignore'],
    detached: true,
  })
  watcher.on('error', error => console.warn(`[app] process ${pid} would outlive a crash: ${error.message}`))
  return () => void watcher.kill('SIGKILL')
}
