/*
 * Pins the letter and colour shown without a picture, also for blank names, joined emoji and "ß".
 */
import { expect, test } from 'vitest'
import { initialColour, initialOf } from './avatar.tsx'

test('a name without a picture gets its letter and always the same colour', () => {
  expect(initialColour('abc')).toBe('#6d28d9')
  expect(initialColour('')).toBe('#0f766e')
  expect(['  ada', '', '   ', '👩‍🌾 Mira', 'ßen'].map(initialOf)).toEqual(['A', '?', '?', '👩‍🌾', 'SS'])
})
