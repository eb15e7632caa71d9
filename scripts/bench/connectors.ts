// What connectors add to a call and to a message, and how a large vault is searched.
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js'
import { authorizeMcpServerWithStorage, connectToolServer } from '#letta-client'
import { Application } from '../../e2e/fixture/application.ts'
import { plantChat, plantCompanion } from '../../e2e/fixture/planted-chat.ts'
import { openConnectors } from '../../main/connectors/connectors.ts'
import { EVERYTHING, everythingLine } from '../../main/connectors/fixture/real-servers.ts'
import { ScriptedKeyring } from '../../main/settings/fixture/keyring.ts'
import { openSettings } from '../../main/settings/settings-store.ts'
import { systemClock } from '../../main/system/clock.ts'
import { createObsidianTools } from '../../main/tools/vault/obsidian-tools.ts'
import { SeenNotes } from '../../main/tools/vault/seen-notes.ts'
import type { Figure, Measure } from '../bench.ts'
import { askInWindow } from './answer.ts'
import { median } from './opening.ts'

/**
 * Three measurements run one after another, so that none disturbs the next: a tool call here in
 * this process, a message in the real window, and a search through a planted vault. Each hands its
 * own work and a reference to sideBySide, which lets them alternate and gives back a median of
 * both. The first two use the same real tool server. Whatever is written to the temporary folder
 * goes at the end.
 */
const CONNECTORS = 5
const ADDED_MS = 15
const NOTES = 5000

export const measure: Measure = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'bench-connectors-'))
  try {
    return [await oneCall(folder), await firstRow(), ...(await vaultSearch(join(folder, 'vault')))]
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

async function timed(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now()
  await work()
  return performance.now() - began
}

/** Each takes its turn in every round, so that a busy moment costs both the same. The first rounds only warm up. */
async function sideBySide(rounds: number, ours: () => Promise<number>, reference: () => Promise<number>) {
  const times: [number, number][] = []
  // The two never overlap, since the second is started only when the first is done.
  for (let round = 0; round < rounds; round++) times.push([await ours(), await reference()])
  // A fifth is dropped, rounded up: of 30 rounds 6 go and 24 count, and of 6 rounds 2 go and 4
  // count.
  const warm = times.slice(Math.ceil(rounds / 5))
  return { ours: median(warm.map(([ms]) => ms)), reference: median(warm.map(([, ms]) => ms)) }
}

async function oneCall(folder: string): Promise<Figure> {
  const connectors = openConnectors({
    settings: openSettings({ folder, protectedStorage: new ScriptedKeyring(), environment: {} }),
    // The connector below is a local command, so nothing here needs an account. Whatever asks for
    // one gets an error.
    cloudAccess: () => Promise.reject(new Error('There is no account.')),
    clock: systemClock,
    computer: { home: folder, platform: process.platform, environment: {} },
    packagesRoot: folder,
    musicFolder: () => folder,
    appVersion: '0',
    connect: connectToolServer,
    clientId: '',
    authorize: authorizeMcpServerWithStorage,
    openExternal: async () => {},
  })
  const bare = new Client({ name: 'bare', version: '0' })
  try {
    connectors.saveConnector({
      name: 'Bench',
      kind: 'command',
      commandLine: everythingLine,
      envText: 'KEY=value',
      agentIds: ['a'],
    })
    // The tool's name has something before its own part, so it is found by its ending. The agent
    // is the one that the connector was saved for.
    const echo = (await connectors.connectorToolsFor('a')).find(({ name }) => name.endsWith('__echo'))!
    // The bare client starts a server for itself and speaks to it over stdio, so the comparison
    // leaves only what is added on our side.
    await bare.connect(
      new StdioClientTransport({ command: process.execPath, args: [EVERYTHING, 'stdio'], stderr: 'ignore' }),
    )
    const args = { message: 'Hello' }
    // A failed call comes back as a result and doesn't throw, so the timed calls wouldn't notice
    // it. This one is checked before the clock runs.
    if ((await echo.execute('call', args)).isError) throw new Error('The call failed.')
    const { ours, reference } = await sideBySide(
      2000,
      () => timed(() => echo.execute('call', args)),
      () => timed(() => bare.callTool({ name: 'echo', arguments: args })),
    )
    return {
      what: 'a call on a live connection',
      ms: ours,
      reference: { what: "the protocol library's client alone", ms: reference },
      goal: { timesReference: 1.5 },
    }
  } finally {
    await Promise.all([connectors.closeConnectorsForQuit(), bare.close()])
  }
}

async function firstRow(): Promise<Figure> {
  const application = new Application({ env: { BUILT_IN_SCRIPTS: '1' } })
  const chat = plantChat(plantCompanion(application), 'bench', 2)
  try {
    await application.start()
    const { page } = application
    const agentId = await page.evaluate(async () => (await bridge.listAgents())[0]!.id)
    // The connectors belong to no agent at first. Each round gives them to the agent or takes them
    // away.
    const input = { kind: 'command' as const, commandLine: everythingLine, envText: 'KEY=value', agentIds: [] }
    const ids: string[] = []
    for (let count = 1; count <= CONNECTORS; count++) {
      const { id } = await page.evaluate(input => bridge.saveConnector(input), { ...input, name: `Bench ${count}` })
      await page.evaluate(id => bridge.testConnector(id), id)
      ids.push(id)
    }
    // The assignment is finished before the message is sent and isn't part of the time, which
    // askInWindow takes itself.
    const askWith = (agentIds: string[]) => async () => {
      await page.evaluate(({ ids, agentIds }) => Promise.all(ids.map(id => bridge.setConnectorAgents(id, agentIds))), {
        ids,
        agentIds,
      })
      return (await askInWindow(application, agentId, chat, '!say Hello.')).ms
    }
    // Both sides write into the same chat in turns, so its growth over 60 messages weighs on both
    // alike. With a reference of 100 ms the goal would be 115.
    const { ours, reference } = await sideBySide(30, askWith([agentId]), askWith([]))
    await application.quit()
    return {
      what: `from sending a message to its first row, with ${CONNECTORS} live connectors`,
      ms: ours,
      reference: { what: 'with none', ms: reference },
      goal: { ms: reference + ADDED_MS },
    }
  } finally {
    await application.end()
  }
}

async function vaultSearch(vault: string): Promise<Figure[]> {
  for (let note = 0; note < NOTES; note++) {
    // The remainder spreads the notes over 50 folders with 100 in each.
    const folder = join(vault, `Folder ${note % 50}`)
    mkdirSync(folder, { recursive: true })
    // Every seventh note, beginning with note 0, is about the garden: 715 of the 5,000. The others
    // share all words but that one.
    const text = `Day ${note}: a few words about the weather, the ${note % 7 ? 'kitchen' : 'garden'} and the plan.\n`
    writeFileSync(join(folder, `Note ${note}.md`), text.repeat(30))
  }
  // The search is taken by its position, so it has to stay the first of these tools.
  const search = createObsidianTools(() => vault, new SeenNotes())[0]!
  // This keeps the longest delay of all six rounds, also of the two that are left out of the
  // medians.
  const held = { searching: 0, reading: 0 }
  const watched = (which: keyof typeof held, work: () => Promise<unknown>) => async () => {
    // The search runs in this process, so this event loop stands in for that of the main process.
    // The histogram counts in nanoseconds, hence the division by a million.
    const delay = monitorEventLoopDelay({ resolution: 1 })
    delay.enable()
    const ms = await timed(work)
    delay.disable()
    held[which] = Math.max(held[which], delay.max / 1e6)
    return ms
  }
  const { ours, reference } = await sideBySide(
    6,
    watched('searching', async () => {
      // The two words never stand side by side in a note, so a hit shows that they are looked for
      // separately.
      const found = JSON.stringify(await search.execute('call', { query: 'garden plan' }))
      if (!found.includes('garden and the plan')) throw new Error(`Nothing was found: ${found}`)
    }),
    watched('reading', async () => {
      // A recursive listing contains the folders too, and reading one as a file would fail.
      const notes = (await readdir(vault, { recursive: true })).filter(path => path.endsWith('.md'))
      // A computer allows only so many open files.
      for (let at = 0; at < notes.length; at += 100) {
        await Promise.all(notes.slice(at, at + 100).map(path => readFile(join(vault, path), 'utf8')))
      }
    }),
  )
  const what = 'reading them all, 100 at a time'
  return [
    { what: `a search of ${NOTES} notes`, ms: ours, reference: { what, ms: reference }, goal: { timesReference: 2 } },
    {
      what: 'the longest that it holds the main process',
      ms: held.searching,
      reference: { what, ms: held.reading },
      goal: { ms: 50 },
    },
  ]
}
