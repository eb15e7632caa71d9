/*
 * Checks how an npx line is read, and how its package is installed once and then started from
 * disk. One test runs the real npm against a registry that it closes halfway. The others put a
 * scripted npm beside an empty npx file, and choose through THEN in the environment whether it
 * fails, compiles or hangs. Each run adds a line to a file, so the tests can count installs, while
 * the scripted client keeps the configuration of each connect for comparison.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { listProcesses } from '../../../ground/programs/process-tree.ts'
import { eventually } from '../../../platform/eventually.fixture.ts'
import { connectorsFixture, textOf } from '../fixture/connectors.ts'
import { scriptedClient } from '../fixture/played-servers.ts'
import { npmRegistry, pinnedVersion } from '../fixture/real-servers.ts'
import { parseNpx } from './npx-line.ts'

test.each([
  ['C:\\node\\NPX.CMD -y @a/b@1.0 --port', { spec: '@a/b@1.0', name: '@a/b', rest: ['--port'] }],
  ['npx --registry=https://r.example b', undefined],
  ['npx -p a b', undefined],
  ['npx -y', undefined],
  ['npx ./here', undefined],
  ['npx ..', undefined],
  ['npx @a/..@1', undefined],
  ['node b', undefined],
])('%s', (line, read) => {
  const [command, ...args] = line.split(' ')
  expect(parseNpx(command!, args)).toEqual(read)
})

test('the real npm installs a real server, which then starts without the registry', { timeout: 180_000 }, async () => {
  const { connectors, add, tool, environment, home } = connectorsFixture()
  const registry = await npmRegistry()
  environment.npm_config_registry = registry.url
  writeFileSync(join(home, 'note.txt'), 'Water the roses.')
  const name = '@modelcontextprotocol/server-filesystem'
  const id = add({ commandLine: `npx -y ${name}@${pinnedVersion(name)} "${home}"` })
  await connectors.testConnector(id)
  await expect(
    connectors.testConnectorInput({ name: '', agentIds: [], kind: 'command', commandLine: 'npx no-such-package' }),
  ).rejects.toThrow(/^Couldn't install no-such-package: .*no-such-package.* (?:registry|could not be found)/)

  // From here on nothing can be fetched. Closing and reopening ends the first connection, so the
  // tool call has to start the server anew from its installed folder.
  registry.close()
  await connectors.closeConnectorsForQuit()
  connectors.reopenConnectorsAfterFailedQuit()
  expect(textOf(await (await tool('read_text_file')).call({ path: join(home, 'note.txt') }))).toBe('Water the roses.')
})

/** Unpacks the package, notes the run, and then does as the test says. */
const NPM = `
const { appendFileSync, mkdirSync, writeFileSync } = require('node:fs')
const [folder, spec] = [process.argv[4], process.argv.at(-1)]
const inside = folder + '/node_modules/' + spec.split('@')[0]
mkdirSync(inside, { recursive: true })
writeFileSync(inside + '/package.json', JSON.stringify({ bin: { other: 'other.js', x: 'x.js' } }))
writeFileSync(inside + '/x.js', '')
if (process.env.THEN === 'hang') {
  require('node:child_process').spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)', folder])
}
if (process.env.THEN === 'compile') {
  mkdirSync(inside + '/build/Release', { recursive: true })
  writeFileSync(inside + '/../.package-lock.json', '{ "packages": { "node_modules/x": { "hasInstallScript": true } } }')
}
appendFileSync(process.env.HOME + '/runs', spec + ' ' + process.env.LETTA_API_KEY + '\\n')
if (process.env.THEN === 'fail') {
  console.error('first\\nsecond\\nthird _authToken=abcdef')
  process.exitCode = 1
}`

/**
 * The home folder doubles as the only PATH entry: an empty npx is enough, since only its existence
 * is checked, and npm-cli.js lies where npmCli looks beside it. The script finds its target in
 * argv[4], after node, the script, 'install' and '--prefix', so the order of the arguments in
 * PackageInstalls matters here.
 */
function withScriptedNpm() {
  const client = scriptedClient()
  const fixture = connectorsFixture({ connect: client.connect })
  const { home, environment, folder, connectors, add } = fixture
  const scripts = join(home, 'node_modules/npm/bin')
  mkdirSync(scripts, { recursive: true })
  writeFileSync(join(scripts, 'npm-cli.js'), NPM)
  for (const file of ['npx', 'runs']) writeFileSync(join(home, file), '')
  Object.assign(environment, { PATH: home, LETTA_API_KEY: 'secret' })
  const packages = join(folder, 'mcp-packages')
  return {
    ...fixture,
    client,
    packages,
    start: (spec: string) => connectors.testConnector(add({ commandLine: `npx ${spec} --flag` })),
    runs: () => readFileSync(join(home, 'runs'), 'utf8').split('\n').filter(Boolean),
    // The hanging child gets the package folder as an extra argument, so it shows up here too,
    // even once npm itself has ended.
    running: async () => (await listProcesses()).filter(({ command }) => command.includes(packages)),
  }
}

test('a package counts as installed only when npm has finished, and only for its own spec', async () => {
  const { start, runs, environment, client, packages } = withScriptedNpm()
  environment.THEN = 'fail'
  await expect(start('x@1.0.0')).rejects.toThrow("Couldn't install x: second third _authToken=[redacted]")
  environment.THEN = ''
  // Both specs turn into the folder name x_1.0.0, as the run '@^' becomes one underscore just like
  // '@'. The second start shares the install of the first; the range finds the plain folder in use
  // and gets one with a digest.
  await Promise.all([start('x@1.0.0'), start('x@1.0.0'), start('x@^1.0.0')])
  await Promise.all([start('x@^1.0.0'), start('x@1.0.0')])
  // Three runs: the failed one, its repeat and the range. The failed run did leave x.js behind,
  // but no mark, so it didn't count. "undefined" shows that the API key never reached npm.
  expect(runs().sort()).toEqual(['x@1.0.0 undefined', 'x@1.0.0 undefined', 'x@^1.0.0 undefined'])
  expect(readdirSync(packages).sort()).toEqual(['x_1.0.0', expect.stringMatching(/^x_1\.0\.0-\w{8}$/)])
  expect(client.connects.at(-1)!.config).toMatchObject({
    command: process.execPath,
    args: [join(packages, 'x_1.0.0/node_modules/x/x.js'), '--flag'],
    env: { ELECTRON_RUN_AS_NODE: '1' },
  })
})

test('what was compiled at the install runs in the Node that it was compiled for', async () => {
  const { start, environment, client } = withScriptedNpm()
  environment.THEN = 'compile'
  await start('x')
  expect(client.connects).toMatchObject([
    { config: { command: 'node', args: [expect.stringMatching(/x\.js$/), '--flag'] } },
  ])
})

test('the time limit and the quit end an install with all that it started', async () => {
  const { start, runs, environment, clock, connectors, packages, running } = withScriptedNpm()
  environment.THEN = 'hang'
  const slow = start('x').catch(error => error.message)
  // The script notes its run after it has spawned the child, so by now there is a child to end.
  await eventually(() => expect(runs()).toHaveLength(1))
  // Exactly the install limit of five minutes.
  clock.advance(300_000)
  expect(await slow).toBe('Installing x took too long.')
  expect(await running()).toEqual([])

  // The catch is attached at once because the rejection comes while the quit is still awaited, and
  // would otherwise count as unhandled.
  const stopped = start('x').catch(error => error.message)
  await eventually(() => expect(runs()).toHaveLength(2))
  await connectors.closeConnectorsForQuit()
  expect(await stopped).toBe('Tallowmere is closing.')
  expect(await running()).toEqual([])
  expect(existsSync(join(packages, 'x'))).toBe(false)
})

test("without npm's script the line runs as stored, and without npx not at all", async () => {
  const { start, environment, client, folder } = withScriptedNpm()
  environment.PATH = folder
  await expect(start('x')).rejects.toThrow("This connector needs Node.js and npm installed (npx wasn't found).")
  // Now npx is there but no npm script near it, so directNpx gives nothing and the stored command
  // is used.
  writeFileSync(join(folder, 'npx'), '')
  await start('x')
  expect(client.connects).toMatchObject([{ config: { command: 'npx', args: ['x', '--flag'] } }])
})
