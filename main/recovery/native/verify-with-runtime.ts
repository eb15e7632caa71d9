// Has a throw-away runtime read a store: only the runtime itself can prove that it understands what was written.
import { realpathSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import type { Worker } from 'node:worker_threads'
import { NATIVE_RUNTIME_VERSION } from '../../backup/native/native-archive.ts'
import { filledText, parseRecord, refuse } from '../../backup/native/native-rules.ts'
import { readSafe } from '../../backup/native/safe-read.ts'
import { startWorker } from '../../system/worker.ts'
import { passingWork } from '../passing-work.ts'
import type { NativeObservation, VerificationInput } from './compare-observation.ts'
import type { ObservationOrder } from './observe-store.ts'
import { type PrivateRuntime, startPrivateRuntime } from './private-runtime.ts'

/**
 * `timeoutMs` is given to the runtime's start and again to the reading thread, so it isn't a limit
 * for the whole call.
 */
export async function verifyNativeStateWithRuntime(
  input: VerificationInput,
  { cliPath, timeoutMs = 30_000 }: { cliPath: string; timeoutMs?: number },
): Promise<NativeObservation> {
  // An unknown runtime is refused here, before there is a folder, a thread or a process to clear
  // away.
  await assertKnownRuntime(cliPath)
  const home = passingWork.makeFolder('tallowmere-native-runtime-')
  let runtime: PrivateRuntime | undefined
  let thread: Worker | undefined
  try {
    // Started first, so that thread and runtime get ready side by side.
    thread = startWorker(new URL('./observe-store.worker.ts', import.meta.url))
    // Listens from now on, so a thread that fails while the runtime is still starting has its
    // failure kept for the await below.
    const observation = observationOf(thread)
    // Awaited below, once the runtime runs. Until then Node would end the process over a failure.
    observation.catch(() => {})
    runtime = await startPrivateRuntime({
      cliPath,
      home,
      cwd: process.cwd(),
      env: {
        PATH: process.env.PATH,
        HOME: home,
        USERPROFILE: home,
        TMPDIR: home,
        LETTA_LOCAL_BACKEND_DIR: resolve(input.storageDir),
        LETTA_LOCAL_BACKEND_EXPERIMENTAL: '1',
        ELECTRON_RUN_AS_NODE: '1',
        NO_COLOR: '1',
      },
      startMs: timeoutMs,
      politeMs: 3000,
      tooSlow: () => 'Native runtime startup timeout',
      endedEarly: () => 'Native runtime exited before readiness',
    })
    // Posting to a thread copies the message, so each chat is cut down to its id and its message
    // ids.
    const expectedConversations = input.expectedConversations.map(({ id, messageIds }) => ({ id, messageIds }))
    const subject = { agentId: input.agentId, expectedConversations }
    thread.postMessage({
      url: runtime.url,
      authToken: runtime.authToken,
      timeoutMs,
      subject,
    } satisfies ObservationOrder)
    // The `await` matters: with a bare `return observation` the `finally` would end the thread
    // before it could answer.
    return await observation
  } finally {
    // Either may be undefined when a start failed. The folder goes last, as it is the runtime's
    // home for as long as that runs.
    await Promise.all([thread?.terminate(), runtime?.stop()])
    await passingWork.removeFolder(home)
  }
}

async function assertKnownRuntime(cliPath: string): Promise<void> {
  // The application may be installed behind a link.
  const manifest = join(realpathSync(dirname(cliPath)), 'package.json')
  const { name, version } = parseRecord(await readSafe(manifest), 'runtime package')
  if (name !== '@letta-ai/letta-code') refuse('unexpected runtime package')
  // The version has to be equal, not merely close: the archive is built for exactly this one.
  if (filledText(version, 'runtime version') !== NATIVE_RUNTIME_VERSION) refuse(`unsupported runtime ${version}`)
}

/**
 * The first event settles the promise and later ones change nothing, so the exit after a message
 * does no harm. Without the exit handler, a thread that ends without an answer or an error would
 * leave the caller waiting forever.
 */
function observationOf(thread: Worker): Promise<NativeObservation> {
  return new Promise((resolve, reject) => {
    thread.on('message', resolve).on('error', reject)
    thread.on('exit', () => reject(new Error('The reading of the restored chats ended without a result.')))
  })
}
