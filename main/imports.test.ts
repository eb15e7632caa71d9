/*
 * Reads the project's sources as text, gathers their imports into one list of from and to paths,
 * and holds that list against the tables of parts and rooms. The list is built once while the
 * module loads, and the tests below share it. The first test checks direction and cycles, the
 * second follows what the renderer loads in search of Node modules, and the third keeps test code
 * out of the product. A new part or room has to be entered in the tables, or its imports count as
 * wrong or are not looked at.
 */
import { globSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'

const root = resolve(import.meta.dirname, '..')

/** What each part of the project may import, beside itself. */
const parts: Record<string, string[]> = {
  ground: [],
  bridge: ['ground'],
  main: ['bridge', 'ground', '#letta-client'],
  renderer: ['bridge', 'ground'],
  platform: ['ground'],
}

/** Each room knows the lines below its own; those of one line may know each other, one way. */
const rooms: Record<string, string[][]> = {
  main: [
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
  ],
  renderer: [
    ['main.tsx'],
    ['frame'],
    ['welcome', 'settings'],
    ['presence', 'backups', 'intentions', 'channels', 'connectors', 'memory', 'skills', 'companions', 'files'],
    ['chat'],
    ['providers', 'execution'],
    ['ui'],
    ['store'],
    ['theme.css'],
  ],
}

/** "main/chat/history/history.ts" is in the part `main` and there in the room `chat`. */
const placeOf = (path: string) => path.split('/') as [part: string, room: string]
/**
 * The first two segments, so "main/chat/history/history.ts" gives "main/chat".
 */
const roomOf = (path: string) => path.split('/', 2).join('/')
/**
 * A smaller index is a higher line: in main, chat is 4 and live is 7. A room that no line names
 * gives -1.
 */
const lineOf = (path: string) => rooms[placeOf(path)[0]]!.findIndex(line => line.includes(placeOf(path)[1]))
const isForTests = (path: string) => /\.(test|fixture)\.tsx?$|\/fixture\//.test(path)

const sources = globSync(`{${Object.keys(parts)}}/**/*.{ts,tsx}`, { cwd: root })
  .map(path => path.replaceAll('\\', '/'))
  // Tests put together what they need.
  .filter(path => !isForTests(path))

/**
 * Finds static, bare and dynamic imports by pattern, but only with single quotes. It works on
 * plain text, so a comment or string of that shape counts too.
 */
const importsOf = (path: string) =>
  [...readFileSync(join(root, path), 'utf8').matchAll(/\b(?:from|import) ?\(?'([^']+)'/g)].map(([, to]) => to!)

/**
 * Package names are left out here; relative paths and # aliases stay. Joining with '..' takes the
 * file name off first, so '../live/live.ts' in main/chat/writable.ts becomes main/live/live.ts.
 */
const imports = sources.flatMap(from =>
  importsOf(from)
    .filter(to => /^[.#]/.test(to))
    .map(to => ({ from, to: to.startsWith('#') ? to : join(from, '..', to).replaceAll('\\', '/') })),
)
const asText = (list: typeof imports) => list.map(({ from, to }) => `${from} → ${to}`)

/** Whether imports lead from one room to the other, over any number of rooms. */
function leadsTo(room: string, goal: string): boolean {
  // A Set yields members that are added while it is being looped over, so this one loop follows
  // imports to any depth. It ends even with cycles, since a room enters only once.
  const reached = new Set([room])
  for (const next of reached) for (const { from, to } of imports) if (roomOf(from) === next) reached.add(roomOf(to))
  return reached.has(goal)
}

test('imports go one way, from part to part and from room to room', () => {
  const wrongWay = imports.filter(({ from, to }) => {
    const [part] = placeOf(from)
    const [otherPart] = placeOf(to)
    // An alias has no slash, so '#letta-client' is its own part and has to be listed like one.
    if (part !== otherPart) return !parts[part]!.includes(otherPart)
    if (!rooms[part] || roomOf(from) === roomOf(to)) return false
    // An unlisted room gives -1 and is wrong on either side. Otherwise the target may not stand
    // higher: live importing chat gives 4 < 7 and fails.
    if (lineOf(from) < 0 || lineOf(to) < lineOf(from)) return true
    // Within one line an import is wrong only if the other room leads back, directly or through
    // further rooms.
    return lineOf(to) === lineOf(from) && leadsTo(roomOf(to), roomOf(from))
  })
  expect(asText(wrongWay)).toEqual([])
  // Without this a glob or pattern that matched nothing would let the test pass on an empty list.
  expect(imports.length).toBeGreaterThan(1000)
})

test('what the page loads does without Node', () => {
  const loaded = new Set(sources.filter(path => path.startsWith('renderer/')))
  // Files are added to the set during the loop and visited in turn, so imports of imports are
  // followed as well.
  for (const path of loaded) for (const { from, to } of imports) if (from === path) loaded.add(to)
  // Stylesheets and aliases are in the set too, but only TypeScript files can be read for imports.
  const needsNode = (path: string) => /\.tsx?$/.test(path) && importsOf(path).some(to => /^(node:|electron$)/.test(to))
  expect([...loaded].filter(needsNode)).toEqual([])
})

test('the product imports nothing that is there for tests', () => {
  expect(asText(imports.filter(({ to }) => isForTests(to)))).toEqual([])
  // These are package names, which the shared list leaves out, so the files are read again.
  const testsOwn = /^(vitest|playwright-core|@testing-library\/)/
  expect(sources.filter(path => importsOf(path).some(to => testsOwn.test(to)))).toEqual([])
})
