/*
 * Tests how Agent Files are validated, stripped of what can act or is secret, captured and
 * imported, and how archival passages are paged. No service runs: each client is a plain object or
 * function that answers with prepared pages or files. The files start as JSON text from fileWith,
 * which a test bends by overriding members, and mostly pass through validateAgentFile before
 * anything is compared. The large-file test also watches JSON.parse on its own thread, to show
 * where the parsing happens.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { sha256 } from '../../system/sha256.ts'
import { sanitizeAgentFile, validateAgentFile } from './agent-file.ts'
import { captureAgentFile } from './agent-file-export.ts'
import { importAgentFile, verifyAgentFileContext } from './agent-file-import.ts'
import { captureArchivalPassages } from './archival-passages.ts'

/**
 * The second message refers to the first by id, so the two must be renamed or dropped together.
 * The content has a member called token on purpose: it would be redacted anywhere else, but
 * messages must be stored word for word.
 */
const messagesOf = (a: string, b: string) => [
  { id: a, role: 'assistant', content: [{ token: 'a word of the chat' }] },
  { id: b, role: 'approval', approval_request_id: a },
]
/**
 * Overrides are spread last and replace a whole member, not part of it: giving `blocks` in `top`
 * drops the Tea block.
 */
const fileWith = (agent: object = {}, top: object = {}) =>
  JSON.stringify({
    agents: [
      {
        id: 'agent-1',
        system: 'Be kind.',
        messages: messagesOf('a', 'b'),
        in_context_message_ids: ['a', 'b'],
        ...agent,
      },
    ],
    ...{ groups: [], blocks: [{ id: 'k', value: 'Tea' }], files: [], sources: [], tools: [], mcp_servers: [] },
    ...top,
  })

// The check stops at its first fault, so a case has to be sound up to the one it is about. Cutting
// message a, for example, also needs an empty context, or the context check would refuse the file
// before the approval check.
test.each([
  [fileWith({}, { agents: [] }), 'exactly one agent'],
  [fileWith({}, { files: null }), 'Unsupported AgentFile schema: files'],
  [fileWith({}, { tools: [{ id: 't' }, { id: 't' }] }), 'Invalid or duplicate tools ID'],
  [fileWith({ id: '' }), 'Unsupported AgentFile agent schema'],
  [fileWith({ messages: [{ id: 'a', role: 'user', content: 'text' }] }), 'Invalid or duplicate message ID/payload'],
  [fileWith({ in_context_message_ids: ['a', 'a'] }), 'Dangling or duplicate context message ID'],
  [
    fileWith({ messages: messagesOf('a', 'b').slice(1), in_context_message_ids: [] }),
    'Dangling approval message reference',
  ],
  [fileWith({ block_ids: ['gone'] }), 'Dangling or duplicate block_ids reference'],
])('an unsound file is refused (%#)', (file, words) => {
  expect(() => validateAgentFile(file)).toThrow(words)
})

test('what is stored has its messages, no capability and no secret', () => {
  // llm_config is a kept field and loses only its key, while secrets, tags and tool_ids are taken
  // out whole.
  const agent = { llm_config: { API_KEY: 'sk-1' }, secrets: { KEY: 'sk-2' }, tags: ['x'], tool_ids: ['t'] }
  const top = { tools: [{ id: 't' }], mcp_servers: [{ id: 's', custom_headers: 'sk-3' }], created_at: 'now' }
  const { bytes, quarantined } = sanitizeAgentFile(fileWith(agent, top))
  // The stored bytes have to pass the same check again, which they do because tool_ids is emptied
  // together with tools.
  expect(validateAgentFile(bytes)).toMatchObject({
    agents: [{ messages: messagesOf('a', 'b'), tags: [], tool_ids: [] }],
    tools: [],
    mcp_servers: [],
  })
  expect(quarantined).toMatchObject({ 'agent.tags': ['x'], tools: [{ id: 't' }], mcp_servers: [{ id: 's' }] })
  // created_at is in neither result: it isn't stored, and it isn't reported as quarantined.
  expect(`${bytes}${JSON.stringify(quarantined)}`).not.toMatch(/sk-|created_at/)
})

test('an import counts only when every message and the context came across, and nothing that acts', async () => {
  const copy = { id: 'agent-2', messages: messagesOf('x', 'y'), in_context_message_ids: ['x', 'y'] }
  // The first file is the source with messages a and b, the second the copy with x and y, changed
  // by what a case overrides.
  const verify = (agent = {}, top = {}) =>
    verifyAgentFileContext(validateAgentFile(fileWith()), validateAgentFile(fileWith({ ...copy, ...agent }, top)))
  const [asked, answered] = copy.messages
  // A block may get a new id, here k becomes new, as long as its payload is equal. The result maps
  // old message ids to new ones.
  expect(verify({}, { blocks: [{ value: 'Tea', id: 'new' }] })).toEqual({ a: 'x', b: 'y' })
  expect(() => verify({ system: '' })).toThrow('Context configuration changed: system')
  expect(() => verify({}, { blocks: [] })).toThrow('Core memory payload changed')
  expect(() => verify({ messages: [asked], in_context_message_ids: [] })).toThrow('coverage changed')
  // Both messages now differ in nothing but their id, so neither can be matched to one source
  // message.
  expect(() => verify({ messages: [asked, { ...asked, id: 'y' }] })).toThrow('ambiguous')
  expect(() => verify({ messages: [asked, { ...answered, approval_request_id: null }] })).toThrow(
    'Approval message reference changed',
  )
  expect(() => verify({ in_context_message_ids: ['y', 'x'] })).toThrow('Selected context order changed')

  // The import itself succeeds here and only the export read back afterwards is refused, so the
  // failure must say that a companion was allocated.
  const client = {
    importFile: async () => ({ agent_ids: ['agent-2'] }),
    exportFile: async () => fileWith({ ...copy, enable_sleeptime: true }),
  }
  await expect(
    importAgentFile(client, Buffer.from(fileWith()), { sourceAgentId: 'agent-1', operationId: 'op', name: '' }),
  ).rejects.toMatchObject({
    allocation: 'allocated',
    cause: { message: 'Automatic capability enabled on import' },
  })
})

test('a large file is captured and imported without being parsed on the main thread', async () => {
  // Nine characters 100,000 times make 900,000, above the 524,288 from which the work goes to a
  // thread.
  const system = 'Be kind. '.repeat(100_000)
  const large = fileWith({ system, secrets: { KEY: 'sk-1' } })
  const answering = (body: string) => ({
    exportFile: async () => Buffer.from(body),
    importFile: async () => ({ agent_ids: ['agent-2'] }),
  })
  // Worked out before the spy is set, because this call parses the large text on the main thread.
  const expected = sanitizeAgentFile(large).bytes
  const parse = vi.spyOn(JSON, 'parse')
  onTestFinished(() => parse.mockRestore())

  // As an object, and as a text.
  for (const body of [large, JSON.stringify(large)]) {
    const { bytes, manifest } = await captureAgentFile(answering(body), 'agent-1')
    expect(bytes.equals(expected)).toBe(true)
    // Both bodies give the same hash of the original: a text inside a JSON string is hashed as the
    // text it holds.
    expect(manifest).toMatchObject({ sha256: sha256(expected), originalSha256: sha256(large), contextMessageCount: 2 })
  }
  const failureOf = (body: string) => captureAgentFile(answering(body), 'agent-1').catch(error => error.category)
  expect(await failureOf(large.slice(0, -1))).toBe('malformed-response')
  expect(await failureOf(fileWith({ system }, { files: null }))).toBe('schema-validation')
  const copy = fileWith({ id: 'agent-2', system, messages: messagesOf('x', 'y'), in_context_message_ids: ['x', 'y'] })
  expect(
    await importAgentFile(answering(copy), expected, { sourceAgentId: 'agent-1', operationId: 'op', name: '' }),
  ).toMatchObject({ agentId: 'agent-2', messageIdMap: { a: 'x', b: 'y' } })
  // Only texts longer than the system prompt count, so small parses on this thread don't matter.
  expect(parse.mock.calls.filter(([text]) => text.length > system.length)).toHaveLength(0)
})

test('passages are read to an empty page, and kept all or not at all', async () => {
  const rows = (ids: string) => [...ids].map(id => ({ id, text: '' }))
  // Each call takes the next page. After ab the cursor is b, so bc adds only c, and the page c
  // holds nothing but the cursor and ends the reading.
  const read = async (...pages: unknown[]) =>
    JSON.parse((await captureArchivalPassages(async () => pages.shift())).toString()).passages
  expect(await read(rows('ab'), rows('bc'), rows('c'))).toEqual(rows('abc'))
  // The cursor is b, so an a in the second page is a repeat and not the cursor's own row.
  await expect(read(rows('ab'), rows('a'))).rejects.toThrow('Incomplete archival records')
  await expect(read([{ text: '' }])).rejects.toThrow('cursor_missing')
  await expect(read([{ id: 'a' }])).rejects.toThrow('invalid_response')
  let next = 0
  const endless = (size: number) =>
    captureArchivalPassages(async () => Array.from({ length: size }, () => ({ id: `${next++}`, text: '' })))
  // One row a page runs out of pages at 1000. With 101 a page, 990 pages give 99,990 rows, and
  // page 991 passes the 100,000 allowed.
  await expect(endless(1)).rejects.toThrow('page=1000, count=1000, limit=100, code=page_limit')
  await expect(endless(101)).rejects.toThrow('capture_limit')
})
