import { expect, test } from 'vitest'
import { isGifAddress } from './gif-address.ts'

test.each([
  ['https://media.gifs.test/a/b.gif', true],
  ['https://media.gifs.test/.gif', false],
  ['https://media.gifs.test/a.gif?x=.gif', false],
  ['https://media.gifs.test/a.GIF', false],
  ['https://media.gifs.test.evil.test/a.gif', false],
  ['http://media.gifs.test/a.gif', false],
])('%s: %s', (address, accepted) => {
  expect(isGifAddress(address, 'media.gifs.test')).toBe(accepted)
})

test('without a host no address counts', () => {
  expect(isGifAddress('https:///a.gif', '')).toBe(false)
})
