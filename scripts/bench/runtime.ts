// The runtime program by itself: how soon it listens, and how much memory a very long chat costs it.
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { createAgentClient } from '#letta-client'
import { plantChat, plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import type { Figure, Measure } from '../bench.ts'
import { median } from './opening.ts'

/**
 * Starts the built runtime as a separate process and measures when it listens and how much memory
 * it needed by its end. Every start goes through startRuntime, which other benchmarks use too: it
 * prepares a home, waits for the line with the address, and returns an end method that stops the
 * process and reads the memory it reported. Whoever starts a runtime has to end it, both to remove
 * its home and to learn the memory.
 */
const STARTS = 9
const LONG = 50_000
const SHORT = 500

export const program = join(import.meta.dirname, '../../build/patched-runtime/letta.js')
/** Has the program tell at its end how much memory it needed at most, in KiB. */
const tellMemory = `data:text/javascript,process.on('exit',()=>console.error('Memory',process.resourceUsage().maxRSS))`

export const measure: Measure = async () => {
  const starts = { runtime: [] as number[], empty: [] as number[] }
  for (let round = 0; round < STARTS; round++) {
    // Both kinds of start take turns within a round, so that they meet the same load.
    starts.empty.push(await emptyProgram())
    const runtime = await startRuntime()
    starts.runtime.push(runtime.readyAfterMs)
    await runtime.end()
  }
  return [
    {
      what: 'the runtime listens after',
      ms: median(starts.runtime),
      reference: { what: 'a program that only says so', ms: median(starts.empty) },
    },
    await memory(),
  ]
}

/** Opens the chat, reads its newest page and sends a message, which has it summarised. */
async function memory(): Promise<Figure> {
  // Uses a new folder and a new process for each length, since the peak of a process never goes
  // down and the long chat would hide the short one.
  const needed = async (messages: number) => {
    const userData = mkdtempSync(join(tmpdir(), 'bench-'))
    const chat = plantChat(plantCompanion({ userData }), 'old', messages)
    const runtime = await startRuntime(join(userData, 'sandbox-home'))
    const client = createAgentClient({ backend: 'remote', url: runtime.url, authToken: runtime.authToken })
    await client.conversations.listMessages(chat, { limit: 100, order: 'desc' })
    const session = client.resumeSession(chat, { permissionMode: 'standard' })
    await session.send('!say Hello.', { otid: 'hello' })
    // Reads the stream to its end, so the turn is complete before the memory is taken. A failed
    // turn throws, as its figure would be too low.
    for await (const message of session.stream()) {
      if (message.type === 'result' && !message.success) throw new Error(message.error)
    }
    await client.close()
    // The figure exists only after the process has ended, because the program reports it while
    // exiting.
    const { megabytes } = await runtime.end()
    rmSync(userData, { recursive: true, force: true })
    return megabytes
  }
  return {
    what: `the runtime's memory with a chat of ${LONG.toLocaleString('en')} messages`,
    ms: await needed(LONG),
    unit: 'MB',
    reference: { what: `with one of ${SHORT}`, ms: await needed(SHORT) },
    // With all of them in memory it is more than 4 times.
    goal: { timesReference: 2 },
  }
}

/** The built program, with companions that follow scripts. */
export async function startRuntime(home = mkdtempSync(join(tmpdir(), 'bench-')), script = program) {
  mkdirSync(home, { recursive: true })
  const authToken = 'a1'.repeat(32)
  writeFileSync(join(home, 'token'), authToken)
  const auth = ['--ws-auth', 'capability-token', '--ws-token-file', join(home, 'token')]
  // Port 0 lets the system pick a free one; the actual address is read from the program's output.
  const server = ['--backend', 'local', 'server', '--listen', 'ws://127.0.0.1:0', ...auth]
  const began = performance.now()
  // The import runs before the script, so the exit handler is in place whatever the script does.
  // The environment is written out in full, so nothing else from the caller's own reaches the
  // program.
  const child = spawn(process.execPath, ['--import', tellMemory, script, ...server], {
    env: { PATH: process.env.PATH, HOME: home, BUILT_IN_SCRIPTS: '1' },
    stdio: ['ignore', 'pipe', 'pipe'],
  })
  let said = ''
  child.stderr.on('data', data => {
    said += data
  })
  const url = await addressFrom(child)
  return {
    url,
    authToken,
    readyAfterMs: performance.now() - began,
    async end() {
      // Waits for close, not exit, because close comes after the output streams have ended and the
      // memory line is then complete. The listener is set before the kill so that the event can't
      // be missed.
      const ended = once(child, 'close')
      child.kill()
      await ended
      rmSync(home, { recursive: true, force: true })
      // From KiB to MiB: a line with 204800 gives 200. Without such a line the result is NaN.
      return { megabytes: Number(/^Memory (\d+)$/m.exec(said)?.[1]) / 1024 }
    },
  }
}

/**
 * Prints the same kind of line as the runtime, so both starts are timed by the same reader and
 * differ only in what the program does first.
 */
async function emptyProgram(): Promise<number> {
  const began = performance.now()
  const child = spawn(process.execPath, ['-e', 'console.log("Listening on nothing")'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  await addressFrom(child)
  return performance.now() - began
}

async function addressFrom({ stdout }: ChildProcess): Promise<string> {
  // Skips other lines until one names an address. If the output ends without it, the loop ends and
  // the error below is thrown, so a program that fails early doesn't leave the caller waiting.
  for await (const line of createInterface({ input: stdout! })) {
    const address = /^Listening on (\S+)/.exec(line)?.[1]
    if (address) return address
  }
  throw new Error('The program ended before it listened.')
}
