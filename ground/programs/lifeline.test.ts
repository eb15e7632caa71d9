/*
 * Starts real programs and reads the system's process list to see that a tied program ends with
 * its application, and that its watching shell goes once it has no more to do. The first test has
 * a second Node process kill itself; the other looks for watchers below the test's own process.
 * Both poll, since processes end with some delay.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test } from 'vitest'
import { eventually } from '../../platform/eventually.fixture.ts'
import { spawnTied } from './lifeline.ts'
import { endProcessTree, listProcesses } from './process-tree.ts'

const pids = async () => (await listProcesses()).map(({ pid }) => pid)
const watchers = async () =>
  (await listProcesses()).filter(({ parent, command }) => parent === process.pid && command.includes(' lifeline '))

test.each(['before', 'after'])(
  'a child ends with an application that is killed just %s it learns its id',
  async moment => {
    // Tied to this process, which lives on, so it has to survive when the other `sleep` is ended.
    const bystander = spawnTied('sleep', ['100'], { env: process.env })
    onTestFinished(() => endProcessTree(bystander.child).then(bystander.untie))
    // With `before` it dies inside the patched `spawn`, ahead of the line that tells the watcher
    // the id, so only the mark in the environment leads to the program. `writeSync` gets the id
    // out before the kill.
    const program = `
    import { subscribe } from 'node:diagnostics_channel'
    import { writeSync } from 'node:fs'
    import { spawnTied } from '${new URL('./lifeline.ts', import.meta.url)}'
    function die({ pid }) {
      writeSync(1, String(pid))
      process.kill(process.pid, 'SIGKILL')
    }
    subscribe('child_process', ({ process: child }) => {
      const { spawn } = child
      child.spawn = options => {
        spawn.call(child, options)
        if (options.file === 'sleep' && '${moment}' === 'before') die(child)
      }
    })
    die(spawnTied('sleep', ['100'], { env: process.env, stdio: 'ignore' }).child)`
    const application = spawn(process.execPath, ['--input-type=module', '-e', program])
    const [printed, [, signal]] = await Promise.all([text(application.stdout), once(application, 'exit')])
    const pid = Number(printed)
    expect([pid > 0, signal]).toEqual([true, 'SIGKILL'])
    onTestFinished(() => endProcessTree(pid))
    await eventually(async () => expect(await pids()).not.toContain(pid))
    expect(await pids()).toContain(bystander.child.pid)
  },
)

test('no watcher stays for a child that has ended or never started', async () => {
  const options = { env: process.env }
  const { child, untie } = spawnTied('true', [], options)
  await once(child, 'exit')
  // The one still there also proves that the filter finds watchers, without which the empty list
  // below would mean nothing.
  await eventually(async () => expect(await watchers()).toHaveLength(1))
  untie()
  await once(spawnTied('no-such-program', [], options).child, 'error')
  expect(() => spawnTied('nul\0', [], options)).toThrow('null bytes')
  await eventually(async () => expect(await watchers()).toEqual([]))
})
