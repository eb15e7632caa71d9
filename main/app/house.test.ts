/*
 * Builds a small house of two rooms and checks that offers, duties and parts of the quit end up
 * apart and in order.
 */
import { expect, test } from 'vitest'
import { House } from './house.ts'

test('no room is left out of the quit, and none takes the place of another', () => {
  // Two separate functions, so that a swapped order would show.
  const [first, second] = [() => {}, () => {}]
  const house = new House({ ground: 1 })
    .with(({ ground }) => ({ kitchen: ground + 1, atQuit: { cancel: [first] } }))
    .with(({ kitchen }) => ({
      attic: kitchen + 1,
      forLowerRooms: { ladder: 4 },
      atQuit: { cancel: [second], reopen: [first] },
    }))
  expect(house.offers).toEqual({ ground: 1, kitchen: 2, attic: 3 })
  expect(house.forLowerRooms).toEqual({ ladder: 4 })
  // `close` is an empty list although no room named it.
  expect(house.ownedWork).toEqual({ cancel: [first, second], close: [], reopen: [first] })
  expect(() => house.with(() => ({ kitchen: 0 }))).toThrow('Two rooms offer "kitchen".')
})
