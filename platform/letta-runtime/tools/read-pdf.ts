// Reads a PDF, in a thread of its own.
import { parentPort, workerData } from 'node:worker_threads'
import { pdfText } from '../../../ground/files/pdf-text.ts'

/** A large one on a slow computer isn't taken for damaged: what was read by then is given. */
const MOST = { pages: 2_000, characters: 5_000_000, ms: 20_000 }

export const readPdf = async () => parentPort!.postMessage(await pdfText(workerData as Uint8Array, MOST))
