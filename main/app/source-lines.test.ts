/*
 * Writes source maps into a temporary folder and checks which places in a stack trace
 * withSourceLines replaces and which it leaves alone.
 */
import { pathToFileURL } from 'node:url'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../platform/temporary-folder.fixture.ts'
import { withSourceLines } from './source-lines.ts'

test('a place in a bundle becomes that of its source, where the bundle has a map', () => {
  // The third line begins with the eleventh of the source.
  const map = { version: 3, sources: ['../../../main/live/turn.ts'], names: [], mappings: ';;AAUA' }
  const folder = pathToFileURL(temporaryFolder({ 'out 1/index.js.map': JSON.stringify(map), 'out 1/old.js.map': '{' }))
  const stack = (place: string) => `Error: gone\n    at run (${place})\n    at node:internal/timers:588:17`
  expect(withSourceLines(stack(`${folder}/out%201/index.js:3:1`))).toBe(stack('main/live/turn.ts:11:1'))
  for (const other of ['index.js:1:1', 'old.js:3:1', 'none.js:3:1']) {
    const text = stack(`${folder}/out%201/${other}`)
    expect(withSourceLines(text)).toBe(text)
  }
})
