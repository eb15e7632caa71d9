/*
 * Checks which brand is found in loose texts: by alias, across punctuation, by the longest name,
 * or none at all.
 */
import { expect, test } from 'vitest'
import { brandFor } from './brand-for.ts'

test.each([
  [['My voice', 'npx', '11labs-mcp'], 'elevenlabs'],
  [[null, 'https://mcp.hugging-face.example'], 'huggingface'],
  [['my-gcal'], 'googlecalendar'],
  [['gcalendar', 'neonatal'], null],
  [['GitHub to Cloudflare'], 'cloudflare'],
  [[undefined, ''], null],
])('%j is %s', (texts, brand) => {
  expect(brandFor(...texts)).toBe(brand)
})
