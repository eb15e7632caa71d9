/*
 * Builds one small, valid native archive, then breaks it in single places and checks the reason
 * each refusal gives. The same five files are used in two ways: wrapped in memory and handed to
 * the validator, or written to a temporary folder and captured from disk. Later tests send an
 * archive through a snapshot and back, and let files change or move between two looks. Some steps
 * build on what an earlier step of the same test did to the folder, so their order matters.
 */
import { appendFileSync, linkSync, renameSync, symlinkSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { collectSnapshot } from '../capture/collect-snapshot.ts'
import {
  capture,
  editJson,
  jsonLines,
  newStore,
  AGENT as OTHER,
  plantSnapshot,
  playedSources,
  writeFile,
} from '../fixture/store.ts'
import { canonicalSnapshotView } from '../store/portable-view.ts'
import { captureNativeState, type NativeCaptureOptions, readOwned } from './capture-native-state.ts'
import { inspect, validateNativeArchive } from './inspect-archive.ts'
import {
  agentPath,
  conversationPrefix,
  fileBytes,
  fingerprint,
  MAX_NATIVE_FILE,
  type NativeArchive,
} from './native-archive.ts'
import { diskFile } from './safe-read.ts'
import { nativeArtifact, readStoredArchive } from './stored-archive.ts'

const AGENT = 'agent-local-1'
/**
 * The folder of the one chat in the sound files; the cases build their paths on it.
 */
const CHAT = conversationPrefix(AGENT, 'default')

/** A sound companion; a case changes one thing by its path, such as "lines.1.message.role". */
function filesWith(path = '', value?: unknown): Record<string, string> {
  // Wraps a message into a transcript line. The outer `id` and `parentId` chain the lines, while
  // the id inside `message` is a separate one that the active list refers to.
  const entry = (id: string, parentId: string | null, message: object) => ({
    type: 'message',
    id,
    parentId,
    timestamp: 't',
    message: { timestamp: 1, ...message },
  })
  // `thoughtSignature` is no key that the rules know, and a content part may carry such extras, so
  // the sound archive covers that too.
  const call = { type: 'toolCall', id: 'c', name: 'Read', arguments: {}, thoughtSignature: 'sealed' }
  const state = {
    agent: { id: AGENT, name: 'Wren', model: 'a/b', system: '', tags: [], model_settings: {} },
    record: { id: 'default', agent_id: AGENT, in_context_message_ids: ['b', 's'] },
    manifest: { schema_version: 2, message_format: 'pi-session-entry-jsonl', provider_stack: 'pi-ai' },
    prompt: { content: '', coreMemory: '', rawSystemHash: '', compiledAt: 't' },
    lines: [
      { type: 'session', version: 3, id: 'default', cwd: '/', timestamp: 't' },
      entry('1', null, { id: 'a', role: 'user', content: ' ' }),
      entry('2', '1', {
        id: 'b',
        role: 'assistant',
        content: [{ type: 'thinking', thinking: '', thinkingSignature: 's' }, call],
        api: 'a',
        provider: 'p',
        model: 'm',
        usage: {},
      }),
      entry('3', '2', {
        id: 'a',
        role: 'toolResult',
        content: [{ type: 'image', data: 'AA', mimeType: 'image/png' }],
        toolCallId: 'c',
        toolName: 'Read',
        isError: false,
      }),
      {
        ...entry('4', '3', { id: 's', role: 'user', content: 'S', metadata: { compaction: { summary: 'S' } } }),
        type: 'compaction',
        summary: 'S',
        tokensBefore: 0,
        firstKeptEntryId: '2',
      },
    ],
  }
  // Walks down to the holder of the last key: "lines.1.message.role" goes through `lines`, `1` and
  // `message`, then sets `role`. Array indexes work as keys because JavaScript takes "1" for 1.
  const keys = path.split('.')
  const last = keys.pop()!
  // JSON has no undefined, so a case with that value tests a missing key, as with `isError`.
  keys.reduce((holder, key) => holder[key] as never, state as Record<string, unknown>)[last] = value
  return {
    [agentPath(AGENT)]: JSON.stringify(state.agent),
    [`${CHAT}/conversation.json`]: JSON.stringify(state.record),
    [`${CHAT}/manifest.json`]: JSON.stringify(state.manifest),
    [`${CHAT}/messages.jsonl`]: jsonLines(state.lines),
    [`${CHAT}/system-prompt.json`]: JSON.stringify(state.prompt),
  }
}

/**
 * These files carry their bytes themselves, unlike captured ones, which are read from disk on
 * demand.
 */
const archiveOf = (files: Record<string, string | Buffer>): NativeArchive => ({
  version: 1,
  runtimeVersion: '0.34.23',
  sourceAgentId: AGENT,
  files: Object.entries(files).map(([path, content]) => ({ path, bytes: Buffer.from(content) })),
})

/**
 * `options` comes last, so a case can replace a default, such as the runtime version or the
 * quiescence check.
 */
const captureFrom = (storageDir: string, options: Partial<NativeCaptureOptions> = {}) =>
  captureNativeState({ storageDir, agentId: AGENT, runtimeVersion: '0.34.36', assertQuiescent() {}, ...options })

// The active list holds `b` and `s`, so these two are expected back in that order, though `rows`
// covers every message ID.
test('a sound archive tells what the runtime must list after a restore', async () => {
  const [expected] = await validateNativeArchive(archiveOf(filesWith()))
  expect(expected).toMatchObject({
    id: 'default',
    messageIds: ['b', 's'],
    compactions: [{ messageId: 's', summary: 'S' }],
  })
  expect([...expected!.rows].map(([id, { index, contentKind }]) => `${id} ${index} ${contentKind}`)).toEqual([
    'a 3 parts:image',
    'b 2 parts:thinking+toolCall',
    's 4 compaction',
  ])
  // An empty active list stands for all messages: each ID once, in the order of its first
  // appearance.
  const all = archiveOf(filesWith('record.in_context_message_ids', []))
  expect((await validateNativeArchive(all))[0]!.messageIds).toEqual(['a', 'b', 's'])
  expect(await inspect(all)).toMatchObject({
    agent: { name: 'Wren' },
    conversations: [{ prefix: CHAT, lines: { length: 5 } }],
  })
})

// Validation takes both versions, although capturing with 0.34.23 is refused further down: an
// older backup must stay restorable.
test.each(['0.34.23', '0.34.36'])('a backup made with runtime %s brings its chats back for good', async version => {
  const archive = { ...archiveOf(filesWith()), runtimeVersion: version }
  expect(await validateNativeArchive(archive)).toHaveLength(1)
})

test.each<[string, unknown, string]>([
  ['agent.id', 'agent-local-2', 'agent identity mismatch'],
  ['agent.secrets', {}, 'unsupported agent field secrets'],
  ['agent.model', '', 'invalid model'],
  ['agent.system', null, 'invalid system prompt'],
  ['agent.tags', [''], 'invalid agent tags'],
  ['record.cwd', '/', 'unsupported conversation field cwd'],
  ['record.parent_agent_id', 'x', 'foreign/agent-free conversation ownership'],
  ['record.id', 'other', 'conversation identity/path collision'],
  ['record.in_context_message_ids', ['b', 'b'], 'duplicate active message IDs'],
  ['record.in_context_message_ids', ['default'], 'dangling active message IDs'],
  ['manifest.schema_version', 1, 'unsupported native transcript format'],
  ['prompt.coreMemory', 1, 'invalid compiled system prompt'],
  ['lines.0.id', 'other', 'invalid transcript session header'],
  ['lines.2', [], 'invalid JSON/UTF-8: transcript line'],
  ['lines.2.type', 'note', 'unknown transcript entry'],
  ['lines.2.id', '1', 'duplicate entry ID'],
  ['lines.2.parentId', '3', 'dangling entry parent'],
  ['lines.2.parentId', null, 'disconnected transcript ancestry'],
  ['lines.2.summary', 'S', 'unsupported transcript entry field'],
  ['lines.1.message.usage', {}, 'unsupported native message field'],
  ['lines.1.message.role', 'system', 'unknown native message role'],
  ['lines.1.message.timestamp', 't', 'invalid message timestamp'],
  ['lines.1.message.content', [{ type: 'thinking', thinking: '' }], 'unsupported native content part'],
  ['lines.1.message.metadata', { agent_id: 'other' }, 'foreign message agent reference'],
  ['lines.1.message.metadata', { conversation_id: null }, 'foreign message conversation reference'],
  ['lines.2.message.content', 'text', 'invalid assistant/tool content'],
  ['lines.2.message.content.1.name', '', 'invalid tool call name'],
  ['lines.2.message.provider', '', 'invalid assistant provider'],
  ['lines.3.message.content.0.data', '', 'invalid image data'],
  ['lines.3.message.isError', undefined, 'invalid tool result'],
  ['lines.4.tokensBefore', -1, 'malformed compaction'],
  ['lines.4.firstKeptEntryId', '4', 'dangling compaction entry reference'],
  ['lines.4.message.metadata', undefined, 'missing compaction metadata'],
  ['lines.4.summary', 'T', 'compaction summary mismatch'],
])('%s = %j is refused', async (path, value, reason) => {
  // `toThrow` with a string looks for a part of the message, so a row may leave out the end of a
  // reason.
  await expect(validateNativeArchive(archiveOf(filesWith(path, value)))).rejects.toThrow(`Native recovery: ${reason}`)
})

test('an archive holds one companion’s files and nothing else', async () => {
  const files = filesWith()
  const transcript = `${CHAT}/messages.jsonl`
  // `more` can add a file or replace a sound one of the same path. The caller must await the
  // matcher, or a failure would go unnoticed by the test.
  const refusal = (more: Record<string, string | Buffer>) =>
    expect(validateNativeArchive(archiveOf({ ...files, ...more }))).rejects
  await refusal({ 'conversations/../manifest.json': '' }).toThrow('unsafe archive path')
  await refusal({ [agentPath('agent-local-2')]: '{}' }).toThrow('foreign agent record')
  await refusal({ 'conversations/x/manifest.json': '{}' }).toThrow('missing conversation.json')
  // One more newline at the end is enough to make a blank line.
  await refusal({ [transcript]: `${files[transcript]}\n` }).toThrow('blank transcript line')
  // The byte 0xff can't occur in UTF-8. The words here are the decoder's own, since the bytes are
  // tested before a line is parsed, so the usual prefix is missing.
  await refusal({ [transcript]: Buffer.from([0xff]) }).toThrow(/not valid/)
  // Without a line there is no header to test, and the refusal comes later, when `b` and `s` of
  // the active list are found nowhere.
  await refusal({ [transcript]: '' }).toThrow('dangling active message IDs')
  await expect(validateNativeArchive({ ...archiveOf(files), files: Array(200_002) })).rejects.toThrow(
    'invalid file inventory',
  )
})

// Each disturbance hits a sound store on disk. The hard link raises the link count to 2, which
// `plainStatus` refuses, and truncating to one byte over the limit makes a file that is too big
// without writing its content.
test.each<[string, (store: string) => unknown]>([
  ['unknown native file .DS_Store', store => writeFile(join(store, CHAT, '.DS_Store'), '')],
  ['unsafe conversation directory entry', store => symlinkSync(join(store, CHAT), join(store, 'conversations/link'))],
  ['unsafe or oversized file', store => linkSync(join(store, CHAT, 'manifest.json'), join(store, 'second'))],
  ['unsafe or oversized file', store => truncateSync(join(store, CHAT, 'messages.jsonl'), MAX_NATIVE_FILE + 1)],
  ['invalid JSON/UTF-8: conversation', store => writeFile(join(store, 'conversations/x/conversation.json'), '{')],
  [
    'path does not match identity',
    store => editJson(join(store, CHAT, 'conversation.json'), record => (record.id = 'x')),
  ],
  [
    'unsafe directory',
    store => {
      // The files stay reachable under their old path, but through a link, and `directory` looks
      // at every folder on the way without following one.
      renameSync(join(store, 'agents'), join(store, 'moved'))
      symlinkSync('moved', join(store, 'agents'))
    },
  ],
])('a store is not captured with: %s', async (reason, disturb) => {
  const store = temporaryFolder(filesWith())
  disturb(store)
  await expect(captureFrom(store)).rejects.toThrow(reason)
})

// The photo data alone is 130 * 1024 * 1024 = 136,314,880 characters of one byte each, so one
// captured file must be larger than that.
test('a chat with hundreds of photos is captured like any other', async () => {
  const photos = 'A'.repeat(130 * 1024 * 1024)
  const { files } = await captureFrom(temporaryFolder(filesWith('lines.3.message.content.0.data', photos)))
  expect(files.some(({ size }) => size > photos.length)).toBe(true)
})

// Renaming puts a whole new file in place at once, so a reader meets the old or the new one but no
// half-written one. What it can meet is a different inode between look and opening, which
// `withSafeFile` answers by trying again.
test('a store is captured while another companion’s files are replaced', async () => {
  const other = 'conversations/x/conversation.json'
  const store = temporaryFolder({ ...filesWith(), [other]: '{"agent_id":"another"}' })
  let replaced = 0
  const writes = setInterval(() => {
    writeFile(join(store, 'next'), `{"agent_id":"another","summary":"${++replaced}"}`)
    renameSync(join(store, 'next'), join(store, other))
  }, 0)
  try {
    for (let time = 0; time < 50; time++) await captureFrom(store)
  } finally {
    // Also after a failed capture, or the timer would go on writing into the folder.
    clearInterval(writes)
  }
  // More than one replacement per capture on average; with fewer, the test could pass without
  // having met the race.
  expect(replaced).toBeGreaterThan(50)
})

test('files count only while they stay as they were', async () => {
  // Neither of these ends up in the archive: a stray file beside the chats is passed over, while
  // the same name inside the chat's own folder is refused above.
  const others = { 'conversations/.DS_Store': '', 'conversations/x/conversation.json': '{"agent_id":"another"}' }
  const store = temporaryFolder({ ...filesWith(), ...others })
  const archive = await captureFrom(store)
  // The fingerprint must depend neither on the order of the files nor on whether their bytes lie
  // on disk or in memory.
  expect(await fingerprint(archive.files)).toBe(await fingerprint(archiveOf(filesWith()).files.reverse()))
  await expect(captureFrom(store, { runtimeVersion: '0.34.23' })).rejects.toThrow('unsupported runtime 0.34.23')
  await expect(captureFrom(store, { agentId: 'agent-1' })).rejects.toThrow('not a local agent ID')
  let asked = 0
  // The first call finds `asked` at 0 and writes nothing; from the second on, each appends a
  // space. The manifest stays valid JSON, so what is caught is the change itself.
  const assertQuiescent = () => void (asked++ && appendFileSync(join(store, CHAT, 'manifest.json'), ' '))
  await expect(captureFrom(store, { assertQuiescent })).rejects.toThrow('source changed during capture')

  // `archive` was noted before the spaces were appended, so reading its manifest now finds another
  // length. The snapshot is still made, without any native part and with the reason among its
  // omissions.
  const snapshot = await capture(newStore(), playedSources([], { artifacts: async () => [nativeArtifact(archive)] }))
  expect(snapshot.paths.filter(path => path.startsWith('native-state'))).toEqual([])
  expect(snapshot.omissions).toContain(
    `native-state/manifest.json: Native recovery: native file changed since it was read: ${CHAT}/manifest.json`,
  )
  // The agent's record counts as owned even when there isn't a single chat.
  expect(await readOwned(temporaryFolder({ [agentPath(AGENT)]: '{}' }), AGENT)).toHaveLength(1)
})

test('an archive comes out of a snapshot as it went in, and only under a manifest that names its own pieces', async () => {
  const store = newStore()
  const stored = async ({ agentId, id }: { agentId: string; id: string }) =>
    readStoredArchive(await canonicalSnapshotView(store, store.readSnapshot(agentId, id)))
  const archive = archiveOf(filesWith())
  const sources = playedSources([], { agent: { id: AGENT }, artifacts: async () => [nativeArtifact(archive)] })
  const { files } = (await stored(
    await collectSnapshot(store, sources, { mode: 'full', includePictures: true, app: '' }),
  ))!.archive
  // The files must come back in the same order, with the same bytes.
  expect(await Promise.all(files.map(async file => ({ path: file.path, bytes: await fileBytes(file) })))).toEqual(
    archive.files,
  )

  // Spelled out here rather than taken from the code under test: "../x" becomes "Li4veA", a
  // harmless name for a path that must be refused.
  const pieceOf = (path: string) => `native-state/files/${Buffer.from(path).toString('base64url')}`
  // Plants a manifest with a matching piece for each path, so a refusal comes from the path or
  // from `change` and not from a missing piece. `OTHER` is the agent these snapshots belong to.
  const planted = async (paths: string[], change = {}) => {
    const files = paths.map(path => ({ path, artifactPath: pieceOf(path) }))
    const manifest = JSON.stringify({ version: 1, sourceAgentId: OTHER, files, ...change })
    const pieces = paths.map((path): [string, string, string] => [pieceOf(path), 'native-state-file', ''])
    return stored(await plantSnapshot(store, [['native-state/manifest.json', 'native-state', manifest], ...pieces]))
  }
  await expect(planted([], { sourceAgentId: AGENT })).rejects.toThrow('Invalid native state manifest')
  await expect(planted([], { visibility: 'all' })).rejects.toThrow('Unsupported native visibility policy')
  // The second pair differs just in case. The pieces have different names, but both paths are the
  // same once in lower case.
  for (const paths of [['../x'], ['agents/a.json', 'agents/A.json']]) {
    await expect(planted(paths)).rejects.toThrow('Invalid native state file reference')
  }
  expect(await stored(await plantSnapshot(store, []))).toBeNull()
})

test('a file that is known from a folder that has moved since is read where it lies now', async () => {
  const folder = temporaryFolder({ 'old/a.json': '{}' })
  // Only one that has rested for a while counts as unchanged.
  const rested = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 60_000)
  // Registered at once, so that the clock is set back even if a later step fails.
  onTestFinished(() => rested.mockRestore())
  const known = await diskFile('a.json', join(folder, 'old/a.json'))
  renameSync(join(folder, 'old'), join(folder, 'new'))
  // Moving the folder leaves the file itself as it was, so its stamp still fits and it isn't
  // measured again. The result must carry the new path, as a read at the old one would find
  // nothing.
  const moved = await diskFile('a.json', join(folder, 'new/a.json'), known)
  expect(`${await moved.read()}`).toBe('{}')
})
