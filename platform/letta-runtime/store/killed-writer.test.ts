/*
 * Checks on real folders what the store makes of a sudden end. The first test kills a separate
 * writer process three times over the same home and compares the ids it had printed with the
 * transcript. The other two build the damage by hand, with a cut line and a surplus id in one, a
 * leftover marker and a missing chat folder in the other. In each of them it is the next opening
 * of the store that has to put things right.
 */
import { spawn } from 'node:child_process'
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { openStore, said } from './store.fixture.ts'

/**
 * Runs through `-e`, so the first argument is the path of the store module and not of a script. An
 * id is printed only after its append, and any compaction that follows, has completed: what the
 * test reads was confirmed. With two bytes for each é, a message has 60,000 bytes of text, which
 * makes a kill in the middle of a write likelier.
 */
const WRITER = `
  const { openLocalStore } = await import(process.argv[1])
  const home = process.argv[2]
  const store = openLocalStore({ folder: home + '/lc-local-backend', home, managedPrompts: ['x'], owner: true })
  const chat = { agent_id: process.argv[3], conversation_id: 'default' }
  for (let number = 0; ; number++) {
    const messages = [0, 1].map(part => ({
      id: process.pid + '-' + number + '-' + part, role: 'user', content: 'é'.repeat(30000), timestamp: 1,
    }))
    await store.appendMessages(chat, messages)
    if (number % 5 === 4) {
      await store.compact(chat, { summary: 'Five', firstKeptId: messages[0].id, stats: {} })
    }
    for (const message of messages) console.log(message.id)
  }
`

test('a process killed in the middle of writing loses nothing that it had confirmed', async () => {
  const home = temporaryFolder()
  const agent = await openStore(home).createAgent({ name: 'Ana' })
  const chat = { agent_id: agent.id, conversation_id: 'default' }
  const transcript = join(home, 'lc-local-backend/conversations', folderOf(agent.id), 'messages.jsonl')
  const confirmed: string[] = []
  // Ids come in pairs, and the writer compacts after each fifth pair. The kill therefore comes at
  // the first pair, then at id 9, when one summary is stored, then at id 20, when there are two.
  for (const wanted of [1, 9, 20]) {
    const before = confirmed.length
    const arguments_ = [
      '--input-type=module',
      '-e',
      WRITER,
      join(import.meta.dirname, 'local-store.ts'),
      home,
      agent.id,
    ]
    const writer = spawn(process.execPath, arguments_, { stdio: ['ignore', 'pipe', 'inherit'] })
    // Listens before the output is read, as the process may close before the loop below is done.
    const ended = new Promise(resolve => writer.once('close', resolve))
    // Ids already in the pipe still arrive after the kill and count as confirmed, so there can be
    // more than were wanted.
    for await (const id of createInterface(writer.stdout)) {
      confirmed.push(id)
      if (confirmed.length - before === wanted) writer.kill('SIGKILL')
    }
    await ended
    expect(confirmed.length - before).toBeGreaterThanOrEqual(wanted)

    const store = openStore(home)
    // Had half a line stayed at the end, this message would be joined to it and the parsing below
    // would fail.
    await store.appendMessages(chat, [said(`after-${wanted}`)])
    confirmed.push(`after-${wanted}`)
    const lines = readFileSync(transcript, 'utf8').trimEnd().split('\n')
    const entries = lines.slice(1).map(line => JSON.parse(line))
    const stored = new Set(entries.map(entry => entry.message.id))
    expect(confirmed.filter(id => !stored.has(id))).toEqual([])
    // Each entry must name the one before it: for a, b and c the parents are null, a and b.
    expect(entries.map(entry => entry.parentId)).toEqual([null, ...entries.slice(0, -1).map(entry => entry.id)])
    const { message_ids } = await store.retrieveAgent(agent.id)
    expect(message_ids.filter(id => !stored.has(id))).toEqual([])
    expect(message_ids.at(-1)).toBe(`after-${wanted}`)
    await store.close()
  }
})

test('the next start removes half a line and the ids of what never arrived, unless it only reads', async () => {
  const home = temporaryFolder()
  const store = openStore(home)
  const agent = await store.createAgent({ name: 'Ana' })
  const chat = { agent_id: agent.id, conversation_id: 'default' }
  await store.appendMessages(chat, [said('m1'), said('m2')])
  await store.close()
  const folder = join(home, 'lc-local-backend/conversations', folderOf(agent.id))
  const whole = readFileSync(join(folder, 'messages.jsonl'), 'utf8')
  const record = JSON.parse(readFileSync(join(folder, 'conversation.json'), 'utf8'))
  // The state after a kill between the two writes of an append: the record lists m3, the
  // transcript lacks it.
  record.in_context_message_ids.push('m3')
  writeFileSync(join(folder, 'conversation.json'), JSON.stringify(record))
  appendFileSync(join(folder, 'messages.jsonl'), '{"type":"message","id":"1","parentId":null,"mess')

  const listed = async (owner: boolean) => {
    const { messages } = await openStore(home, { owner }).listMessages(chat, { limit: 9, order: 'asc' })
    return messages.map(message => message.id)
  }
  // The reader that isn't the owner comes first, since the owner's opening repairs the file for
  // good.
  expect(await listed(false)).toEqual(['m1', 'm2'])
  expect(readFileSync(join(folder, 'messages.jsonl'), 'utf8')).not.toBe(whole)
  expect(await listed(true)).toEqual(['m1', 'm2'])
  expect(readFileSync(join(folder, 'messages.jsonl'), 'utf8')).toBe(whole)
  const mended = JSON.parse(readFileSync(join(folder, 'conversation.json'), 'utf8'))
  expect(mended.in_context_message_ids).toEqual(['m1', 'm2'])
})

test('of an agent whose making or deletion was cut off nothing is left', async () => {
  const home = temporaryFolder()
  const folder = join(home, 'lc-local-backend')
  const first = openStore(home)
  const agent = await first.createAgent({ name: 'Ana' })
  await first.createAgent({ name: 'Bo' })
  await first.close()
  // With its marker back and its chat folder gone, the agent looks like one whose making or
  // deletion stopped halfway.
  writeFileSync(join(folder, `.unfinished-${agent.id}`), '')
  rmSync(join(folder, 'conversations', folderOf(agent.id)), { recursive: true })

  const next = openStore(home)
  expect((await next.listAgents()).map(({ name }) => name)).toEqual(['Bo'])
  await next.close()
  expect(readdirSync(folder).sort()).toEqual(['agents', 'conversations', 'memfs'])
  expect(readdirSync(join(folder, 'agents'))).toHaveLength(1)
  expect(readdirSync(join(folder, 'memfs'))).toHaveLength(1)
})

function folderOf(agentId: string): string {
  return Buffer.from(`default:${agentId}`).toString('base64url')
}
