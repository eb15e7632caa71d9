import { expect, test } from 'vitest'
import { isBase64 } from './base64.ts'

const long = 'QUJD'.repeat(20_000)

test.each(['', 'Q', 'QUI=', '====', 'Q=U+/', `${long}Q`])('base64: %.20s', data => {
  expect(isBase64(data)).toBe(true)
})

test.each(['QU D', 'QU_D', 'QU-D', 'QUJ\n', 'QUJš', `${long} `, `${long}QU!D${long}`])('not base64: %.20j', data => {
  expect(isBase64(data)).toBe(false)
})
