import { hash } from 'node:crypto'
import { expect, test } from 'vitest'
import { MANAGED_PROMPTS } from './default-prompt.ts'

/** One for each text, the current one first. Agents have them in their files, so none ever goes. */
const EVER = ['c7606f90149beac2d01777558fd762e56a8c3634550a50a5fda4d6eb848c181a']

test('whoever was made with an earlier standard prompt still follows it', () => {
  expect(MANAGED_PROMPTS.map(text => hash('sha256', text))).toEqual(EVER)
})
