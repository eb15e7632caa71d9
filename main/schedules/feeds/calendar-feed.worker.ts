/*
 * Expands a feed on a worker thread and posts the occurrences back.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { feedOccurrences } from './feed-occurrences.ts'

parentPort!.postMessage(feedOccurrences(workerData))
