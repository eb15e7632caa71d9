/*
 * Sets up snapshots that are consistent, contradictory or damaged, and compares what `verify` and
 * the portable view make of them. Where a chunk and its record must disagree, hand-made pieces go
 * in through `plantSnapshot`; where real chunks are wanted, they come from `capture`. The last
 * test also calls the two converters directly, with a fixed answer in place of a folder. Each test
 * makes its own stores, since some of them delete or flip stored pieces.
 */
import { rmSync } from 'node:fs'
import { expect, test } from 'vitest'
import { sha256 } from '../../system/sha256.ts'
import {
  AGENT,
  capture,
  flipByte,
  jsonLines,
  MAIN,
  messages,
  newStore,
  type Pieces,
  picture,
  plantSnapshot,
  playedSources,
} from '../fixture/store.ts'
import {
  canonicalSnapshotView,
  convertAttachmentInventoryReferences,
  convertConversationObjectReferences,
} from './portable-view.ts'

const RECORD = 'conversations/c/meta.json'
const CHUNK = 'conversations/c/0001.jsonl'
/**
 * With this message identity, a repeated id passes when the repeats are adjacent, as in `abb`, but
 * not when another id lies between them, as in `aba`.
 */
const parts = { mode: 'full-history', order: 'asc', messageIdentity: 'source-id-components-v1' }

/**
 * Each letter is the id of one message: `abc` gives a chunk with the messages a, b and c, and a
 * record with the count 3 and the last id c.
 */
function chat(ids: string, change: object = {}): Pieces {
  const count = ids.length
  const capture = { mode: 'full-history', order: 'asc' }
  // `change` comes last, so it replaces whole fields of the record while the chunk stays as it
  // was. That is how the two are made to disagree.
  const record = { id: 'c', count, lastMessageId: ids.at(-1), chunks: [{ path: CHUNK, count }], capture, ...change }
  return [
    [CHUNK, 'conversation', jsonLines([...ids].map(id => ({ id })))],
    [RECORD, 'conversation-record', JSON.stringify(record)],
  ]
}

test('a chat whose chunks and record disagree fails the check', async () => {
  const store = newStore()
  // Undefined stands for a snapshot that must pass. The reversed pieces show that a record may
  // come before its chunk.
  const cases: [Pieces, string | undefined][] = [
    [chat('abc'), undefined],
    [chat('abc').reverse(), undefined],
    [chat('abb', { capture: parts }), undefined],
    [chat('abb'), `${RECORD}: duplicate or noncontiguous message identity.`],
    [chat('aba', { capture: parts }), `${RECORD}: duplicate or noncontiguous message identity.`],
    [chat('abc', { id: 'd' }), `${RECORD}: invalid metadata.`],
    [chat('abc', { capture: { messageIdentity: 'v2' } }), `${RECORD}: unsupported message identity format.`],
    [chat('abc', { chunks: [{ path: CHUNK, count: 0 }] }), `${RECORD}: invalid chunk description.`],
    [
      chat('abc', { chunks: [{ path: 'conversations/c/0002.jsonl', count: 3 }] }),
      `${RECORD}: duplicate or out-of-order chunk.`,
    ],
    [chat('abc', { chunks: [{ path: CHUNK, count: 2 }] }), `${RECORD}: chunk count mismatch ${CHUNK}.`],
    [chat('abc', { lastMessageId: 'b' }), `${RECORD}: message count or lastMessageId mismatch.`],
    [chat('abc').slice(1), `${RECORD}: missing conversation chunk ${CHUNK}.`],
    [chat('ab'), 'Snapshot conversation/message totals do not match its records.'],
    [
      [...chat('abc'), ['conversations/d/0001.jsonl', 'conversation', '']],
      'conversations/d/0001.jsonl: conversation chunk is not referenced by metadata.',
    ],
    [
      [[CHUNK, 'conversation', '{"id":"a","x_tallowmere_object":"../x"}']],
      `${CHUNK}: malformed conversation messages or picture references.`,
    ],
  ]
  for (const [pieces, error] of cases) {
    // The counts are the same for all cases. So `ab` fails on the snapshot's totals alone,
    // although its record and its chunk agree on two messages.
    const { id } = await plantSnapshot(store, pieces, { counts: { conversations: 1, messages: 3 } })
    const { ok, semanticErrors } = await store.verify(AGENT, id)
    // Only the first error is compared, so a case may bring about further ones. For a good
    // snapshot both sides are true and undefined.
    expect([ok, semanticErrors[0]]).toEqual([!error, error])
  }
  // Impossible counts are an error, while an omission is passed on as a warning. The array must
  // match in length as well, so a fourth warning would fail the test.
  const { id } = await plantSnapshot(store, [], { counts: { messages: -1 }, omissions: ['A note.'] })
  expect(await store.verify(AGENT, id)).toMatchObject({
    semanticErrors: ['Snapshot counts must be non-negative safe integers.'],
    warnings: [
      { text: 'A note.' },
      { text: expect.stringMatching(/^No conversation metadata/), code: 'no-chat-records' },
      { text: expect.stringMatching(/^Integrity checks/), code: 'integrity-only' },
    ],
  })
})

test('missing and damaged pieces are named, a carried chat’s pictures too', async () => {
  const store = newStore()
  const rows = [picture('one'), ...messages(2)]
  const first = await capture(store, playedSources(rows))
  // The second snapshot carries the first chunk over, and the new message goes into `0002.jsonl`.
  // The damage below therefore hits one carried chunk's picture and one new chunk.
  const second = await capture(store, playedSources([...rows, ...messages(1, 2)]), { mode: 'incremental' })
  expect((await second.check()).ok).toBe(true)
  const { hash } = first.entries.find(({ kind }) => kind === 'attachment')!
  rmSync(store.objectPath(hash))
  flipByte(store.objectPath(second.entry(`conversations/${MAIN}/0002.jsonl`).hash))
  // Both kinds of damage must turn up in one run. The lost picture is reported under the chunk
  // that refers to it, with the first 12 characters of its stored name.
  expect(await second.check()).toMatchObject({
    ok: false,
    checked: second.objects + 1,
    missing: [`conversations/${MAIN}/0001.jsonl → picture ${hash.slice(0, 12)}…`],
    corrupt: [`conversations/${MAIN}/0002.jsonl`],
  })
})

test("a message's own key that reads like a picture reference passes the check", async () => {
  const [row] = messages(1)
  // Both keys end like a picture reference, but neither value is a hash. Taken for references,
  // they would make the chunk malformed, as `../x` does in the first test.
  const own = { data_tallowmere_object: 'my note', list: [{ _tallowmere_object: { type: 'text' } }] }
  const taken = await capture(newStore(), playedSources([{ ...row!, own }]))
  expect(await taken.check()).toMatchObject({ ok: true, semanticErrors: [] })
  const chunk = await taken.read(`conversations/${MAIN}/0001.jsonl`)
  // The stored key has one more underscore at its end, which keeps it apart from a real reference.
  expect(chunk.toString()).toContain('"data_tallowmere_object_":"my note"')
})

test('the portable view is the same from two folders, and notices a folder that changes', async () => {
  const stores = [newStore(), newStore()] as const
  const sources = playedSources([picture('one'), picture('one', 'again'), ...messages(1)])
  const [a, b] = [await capture(stores[0], sources), await capture(stores[1], sources)]
  const snapshot = stores[0].readSnapshot(AGENT, a.id)
  const view = await canonicalSnapshotView(stores[0], snapshot)
  // The same pictures and messages get different names in the two folders, so the equality that
  // follows can't come from equal stored entries.
  expect(a.entries).not.toEqual(b.entries)
  expect((await canonicalSnapshotView(stores[1], stores[1].readSnapshot(AGENT, b.id))).snapshot.entries).toEqual(
    view.snapshot.entries,
  )
  // Hashes the bytes independently of the view: each portable name must be the plain SHA-256 of
  // what `readObject` gives.
  for (const { hash, size } of view.snapshot.entries) {
    const bytes = await view.readObject(hash)
    expect([sha256(bytes), bytes.length]).toEqual([hash, size])
  }
  const chunk = view.snapshot.entries.find(({ kind }) => kind === 'conversation')!
  expect((await view.readObject(chunk.hash)).toString()).toContain(`"data_tallowmere_object":"${sha256('one')}"`)
  expect(view.snapshot.entries.map(({ path }) => path)).toContain(`attachments/${sha256('one')}`)

  await expect(view.readObject(sha256('two'))).rejects.toThrow('refers to an unknown piece')
  await expect(canonicalSnapshotView(stores[0], { ...snapshot, bytes: 1 })).rejects.toThrow('totals do not match')
  // The chunk's path is the same in both views, so it leads to the stored name. The chunk was read
  // successfully just above; the failure now shows that the view keeps no bytes.
  rmSync(stores[0].objectPath(a.entry(chunk.path).hash))
  await expect(view.readObject(chunk.hash)).rejects.toThrow('A piece of the backup is missing')
  // The path has the generated form, but names the hash of `x` while the piece holds `y`.
  const { id } = await plantSnapshot(stores[0], [[`attachments/${sha256('x')}`, 'attachment', 'y']])
  await expect(canonicalSnapshotView(stores[0], stores[0].readSnapshot(AGENT, id))).rejects.toThrow('inconsistent path')
})

test('only references are rewritten, and what is malformed is refused', async () => {
  const [stored, portable] = [sha256('stored'), sha256('portable')]
  // Answers every reference with the same name, so no store is needed.
  const chunk = async (text: string, answer = portable) =>
    (await convertConversationObjectReferences(Buffer.from(text), () => answer)).toString()
  const line = (id: string) => `{"id":"a","z":[{"x_tallowmere_object":"${id}"}],"b":1}`
  // The line has no newline at its end, so this also proves that the one added in rewriting is cut
  // off.
  expect(await chunk(line(stored))).toBe(line(portable))
  // The spaces inside the braces would be lost if a chunk without references were written anew.
  expect(await chunk('{ "id": "a" }\n')).toBe('{ "id": "a" }\n')
  expect(await chunk(' \n')).toBe(' \n')
  await expect(chunk(line(stored.toUpperCase()))).rejects.toThrow('invalid picture reference')
  await expect(chunk(line(stored), 'nothing')).rejects.toThrow('unknown backup picture')
  await expect(chunk('{"id":"a"}\n\n')).rejects.toThrow('malformed JSON')
  await expect(chunk('{"id":" "}')).rejects.toThrow('no valid id')
  const inventory = (attachments: unknown) =>
    convertAttachmentInventoryReferences(Buffer.from(JSON.stringify({ version: 1, attachments })), () => portable)
  await expect(inventory({})).rejects.toThrow('unsupported shape')
  await expect(inventory([null])).rejects.toThrow('invalid record')
  await expect(inventory([{ status: 'captured', hash: stored, size: -1 }])).rejects.toThrow('invalid hash or size')

  const store = newStore()
  const { hash } = await store.putObject(Buffer.from('one'))
  // The stored piece `one` has 3 bytes. The first record matches; the second names the same,
  // already remembered picture with size 4 and must still be refused.
  const attachments = [3, 4].map(size => ({ status: 'captured', hash, size }))
  const { id } = await plantSnapshot(store, [
    ['a.json', 'attachment-inventory', JSON.stringify({ version: 1, attachments })],
  ])
  await expect(canonicalSnapshotView(store, store.readSnapshot(AGENT, id))).rejects.toThrow('declared size differs')
})
