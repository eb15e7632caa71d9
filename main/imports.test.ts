import { globSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'

const root = resolve(import.meta.dirname, '..')

/** What each part of the project may import, beside itself. */
const parts: Record<string, string[]> = {
  bridge: [],
  main: ['bridge', '#letta-client'],
  renderer: ['bridge'],
  platform: [],
}

/** Each room of the main process knows the lines below its own; those of one line may know each other, one way. */
const rooms = [
  ['app'],
  ['requests'],
  ['recovery', 'backup', 'intentions'],
  ['commands'],
  ['chat'],
  ['execution'],
  ['channels', 'schedules', 'connectors', 'tools', 'memory', 'providers', 'companions', 'update'],
  ['live'],
  ['runtime'],
  ['settings'],
  ['system'],
]
const lineOf = (room: string) => rooms.findIndex(line => line.includes(room))

/** "main/chat/history.ts" is in the part `main` and there in the room `chat`. */
const placeOf = (path: string) => path.split('/') as [part: string, room: string]

const sources = globSync(`{${Object.keys(parts)}}/**/*.{ts,tsx}`, { cwd: root })
  // Tests put together what they need.
  .filter(path => !/\.test\.|fixture|\/test-/.test(path))
  .map(path => path.replaceAll('\\', '/'))

const imports = sources.flatMap(from =>
  [...readFileSync(join(root, from), 'utf8').matchAll(/\b(?:from|import) ?\(?'([.#][^']+)'/g)].map(([, to]) => ({
    from,
    to: to!.startsWith('#') ? to! : join(from, '..', to!).replaceAll('\\', '/'),
  })),
)

test('imports go one way, from part to part and from room to room', () => {
  const between = new Set(imports.map(({ from, to }) => `${placeOf(from)[1]} → ${placeOf(to)[1]}`))
  const wrongWay = imports.filter(({ from, to }) => {
    const [part, room] = placeOf(from)
    const [otherPart, other] = placeOf(to)
    if (part !== otherPart) return !parts[part]!.includes(otherPart)
    if (part !== 'main' || room === other) return false
    return lineOf(other) < lineOf(room) || (lineOf(other) === lineOf(room) && between.has(`${other} → ${room}`))
  })
  expect(wrongWay.map(({ from, to }) => `${from} → ${to}`)).toEqual([])
  expect(imports.length).toBeGreaterThan(1000)
})
