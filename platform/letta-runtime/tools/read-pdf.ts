// Reads a PDF, in a thread of its own.
import { parentPort, workerData } from 'node:worker_threads'
import { pdfText } from '../../../ground/pdf-text.ts'

const MOST = { pages: 2_000, characters: 5_000_000 }

export const readPdf = async () => parentPort!.postMessage(await pdfText(workerData as Uint8Array, MOST))
