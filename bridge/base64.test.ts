import { afterEach, expect, test, vi } from 'vitest'
import { isBase64 } from './base64.ts'

const long = 'QUJD'.repeat(20_000)
const good = ['', 'Q', 'QUI=', '====', 'Q=U+/', `${long}Q`]
const bad = ['QU D', 'QU_D', 'QU-D', 'QUJ\n', 'QUJš', `${long} `, `${long}QU!D${long}`]

afterEach(() => {
  vi.unstubAllGlobals()
})

test.each(good)('base64: %.20s', data => {
  expect(isBase64(data)).toBe(true)
})

test.each(bad)('not base64: %.20j', data => {
  expect(isBase64(data)).toBe(false)
})

test('the page, which has no Buffer, judges the same', async () => {
  vi.resetModules()
  vi.stubGlobal('Buffer', undefined)
  const page = await import('./base64.ts')
  expect([good, bad].map(list => list.map(page.isBase64))).toEqual([good.map(() => true), bad.map(() => false)])
})
