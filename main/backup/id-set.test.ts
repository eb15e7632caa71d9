/*
 * Puts the same ids into an `IdSet` and a `Set`, and collects each id on which the two disagree.
 */
import { expect, test } from 'vitest'
import { IdSet } from './id-set.ts'

test('it answers as a Set does, however far it has to grow', () => {
  const odd = ['', 'a', 'aa', 'a\0', '\ud800', '\ud801', 'é', 'e\u0301', 'x'.repeat(100_000), 'x'.repeat(100_001)]
  // 7919 and 20,011 share no factor, so the first 20,011 indexes give different ids and the other
  // 9,989 repeat some.
  const ids = [...odd, ...Array.from({ length: 30_000 }, (_, index) => `ui-msg-${(index * 7919) % 20_011}`), ...odd]
  const [own, usual] = [new IdSet(), new Set<string>()]
  const differing = ids.filter(id => {
    const wasThere = usual.has(id)
    usual.add(id)
    return own.has(id) !== wasThere || own.add(id) === wasThere || !own.has(id) || own.has(`${id}!`)
  })
  expect(differing).toEqual([])
  expect(own.size).toBe(20_011 + odd.length)
})
