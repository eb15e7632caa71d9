import { parentPort, workerData } from 'node:worker_threads'
import { agentOfFile } from './agent-file.ts'
import { comparableExport, storedExport } from './agent-file-export.ts'
import { fileToImport, importedMessageIds } from './agent-file-import.ts'
import type { AgentFileJob } from './agent-file-thread.ts'

const JOBS = { storedExport, comparableExport, fileToImport, importedMessageIds, agentOfFile }

const result = Reflect.apply(JOBS[workerData.name as AgentFileJob], undefined, workerData.args)
// Handed over, so that the main thread needn't copy them; unless they are few and share their memory with others.
const { bytes } = result
parentPort!.postMessage(
  result,
  bytes instanceof Uint8Array && bytes.length === bytes.buffer.byteLength ? [bytes.buffer as ArrayBuffer] : [],
)
