/*
 * Gives `inThread` five works at once and tells from the times their workers post how many ran
 * side by side.
 */
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { inThread } from './in-thread.ts'

const PROGRAM = `
import { parentPort } from 'node:worker_threads'
const began = Date.now()
setTimeout(() => parentPort.postMessage({ began, ended: Date.now() }), 200)`

test('of many photos that are looked at together, two are drawn at a time', async () => {
  const { argv } = process
  onTestFinished(() => void (process.argv = argv))
  // `inThread` starts its worker from `process.argv[1]`, so this path decides what runs.
  process.argv = [argv[0]!, join(temporaryFolder({ 'program.mjs': PROGRAM }), 'program.mjs')]
  const { signal } = new AbortController()
  const draw = () => inThread<{ began: number; ended: number }>('draw', new Uint8Array(), signal)
  const drawn = (await Promise.all(Array.from({ length: 5 }, draw))).map(one => one!)
  // Counts the runs under way at each start, itself included: 0–200, 0–200 and 230–430 give 2, 2
  // and 1.
  const beside = drawn.map(({ began }) => drawn.filter(other => other.began <= began && began < other.ended).length)
  expect(Math.max(...beside)).toBe(2)
})
