/*
 * Runs small made-up chats through the whole conversion and checks the files, the loss report and
 * the reasons for blocking together. The short builders make captured messages, `chatOf` puts them
 * in a chat with a chosen active context, and `convert` gathers the written files in memory, has
 * them inspected as a native archive and splits them into the live conversation and history. Two
 * tests go through the staging step instead, because they read real files from a temporary folder.
 * Row ids carry most of the expectations: they show order, merging and the suffixes of added
 * entries at once.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../../../platform/temporary-folder.fixture.ts'
import { inspect } from '../../backup/native/inspect-archive.ts'
import type { NativeFile } from '../../backup/native/native-archive.ts'
import type { TranscriptEntry } from '../../backup/native/transcript-rules.ts'
import { sha256 } from '../../system/sha256.ts'
import type { CapturedChat } from './captured-chat.ts'
import { convertCloudSteps } from './convert.ts'
import type { CloudConversionOptions } from './options.ts'
import { CloudConversionBlocked } from './report.ts'
import { convertCloudToStagingAsync } from './staging.ts'

/**
 * The offset matters: transcript lines must keep this text as it stands, while the messages inside
 * them carry the instant in milliseconds. As messages share this date by default, their order
 * rests on their place in the list unless a case overrides it.
 */
const date = '2025-03-04T05:06:07+01:00'
/**
 * `fields` comes last, so a case can replace the date as well as add content.
 */
const message = (type: string, id: string, fields: object = {}) => ({
  id,
  message_type: `${type}_message`,
  date,
  ...fields,
})
/**
 * The default stands in for undefined only; `user(id, null)` keeps the null and so makes a message
 * whose content can't be read.
 */
const user = (id: string, content: unknown = 'Hi') => message('user', id, { content })
/**
 * Numbers start at 0: `users(3)` gives u0, u1 and u2.
 */
const users = (count: number, name = 'u') => Array.from({ length: count }, (_, number) => user(`${name}${number}`))
/**
 * The ids after the first are parallel calls within one message. An empty string is kept as a call
 * id, which is how the case of a call without an id is made.
 */
const call = (id: string, ...calls: string[]) =>
  message('tool_call', id, {
    tool_calls: calls.map(tool_call_id => ({ name: 'Read', tool_call_id, arguments: '{"a":1}' })),
  })
const result = (id: string, tool_call_id: string, fields: object = {}) =>
  message('tool_return', id, { tool_call_id, status: 'success', tool_return: 'ok', ...fields })
/**
 * Without approvals the list is empty, and such an answer is reported as naming no tool call.
 */
const answer = (id: string, ...approvals: object[]) => message('approval_response', id, { approvals })
/**
 * A grant holds no result, so the call still needs a tool return of its own.
 */
const grant = (tool_call_id: string) => ({ type: 'approval', tool_call_id, approve: true })
/**
 * Unlike a grant, a refusal can serve as the result of its call when no tool return was recorded.
 */
const refusal = (tool_call_id: string, reason?: string) => ({ type: 'approval', tool_call_id, approve: false, reason })
/**
 * An approval answer can also carry the result itself, with no separate tool return message.
 */
const returned = (tool_call_id: string) => ({ type: 'tool', tool_call_id, status: 'success', tool_return: 'ok' })
const picture = { type: 'image', source: { data_tallowmere_object: 'a'.repeat(64) } }

type Options = Partial<CloudConversionOptions>
type Messages = { id: string }[]

const agent = { id: 'agent-1', name: 'Wren', model: 'a/b', system: 'Be kind.', tags: ['auto'] }
/**
 * Spread before the options of a case, so that a case can replace any of these.
 */
const usual = { agent, localAgentId: 'agent-local-1', sessionCwd: '/home' }

/** `window`: the ids with blanks between them, or "*" for all. */
function chatOf(messages: Messages, window = '', change: Partial<CapturedChat> = {}): CapturedChat {
  // Splitting an empty string gives one empty string; without the filter, an empty window would
  // name a message with a blank id.
  const ids = window === '*' ? messages.map(({ id }) => id) : window.split(' ').filter(Boolean)
  // `change` comes last and can replace even `messages`, for instance with an iterator that can be
  // read only once.
  return { id: 'x', main: false, title: 'T', context: { in_context_message_ids: ids }, messages, ...change }
}

/** What is written has passed every rule of a native archive. */
async function convert(chat: CapturedChat, options: Options = {}) {
  const files: NativeFile[] = []
  const sink = { file: (path: string, bytes: Buffer) => files.push({ path, bytes }), message() {} }
  // A blocked conversion isn't a failure here: the error carries `report` and `reasons` itself and
  // takes the place of the result. Other errors, such as refusals of malformed input, are passed
  // on for the last test to catch.
  const { report, reasons } = await convertCloudSteps({ ...usual, conversations: [chat], ...options }, sink).then(
    report => ({ report, reasons: [] }),
    error => (error instanceof CloudConversionBlocked ? error : Promise.reject(error)),
  )
  // The inspection runs after a block too, because the conversion goes on to the end and its files
  // must still be well formed.
  const archive = { version: 1 as const, runtimeVersion: '0.34.36', sourceAgentId: usual.localAgentId, files }
  const written = (await inspect(archive)).conversations.map(({ record, lines }) => {
    // The first line is the session header, which holds no message.
    const rows = (lines.slice(1) as TranscriptEntry[]).map(line => line.message)
    return { record, rows, ids: rows.map(({ id }) => id).join(' ') }
  })
  // Tags tell the two kinds apart: history volumes have them, the live conversation has none.
  // `live` is undefined when a chat became history only.
  const history = written.filter(({ record }) => record.tags)
  return { ...report, reasons, history, live: written.find(({ record }) => !record.tags) }
}

test('a chat is staged in the very form of the runtime, with the place of each message', async () => {
  const stats = { context_tokens_before: 7 }
  // The reasoning and the call share the id "a" and must become one assistant entry, dated by the
  // first of them; the later date of the call appears nowhere in the expected lines. The prompt
  // "p" is in the window but makes no entry, and "u" is outside the window, so it alone goes to
  // history.
  const messages = [
    message('system', 'p', { content: 'Prompt' }),
    user('u'),
    message('summary', 's', { summary: 'S', compaction_stats: stats }),
    message('reasoning', 'a', { reasoning: 'Hm' }),
    { ...call('a', 'c'), date: '2026-01-01T00:00:00Z' },
    result('r', 'c'),
  ]
  const folder = temporaryFolder()
  const conversations = [chatOf(messages, 'p s a r', { id: 'main:agent-1', main: true, createdAt: date })]
  const places = { stagingDir: join(folder, 'native'), placementsFile: join(folder, 'placements.jsonl') }
  const staged = await convertCloudToStagingAsync({ ...usual, conversations, ...places })
  const texts = staged.archive.files.map(({ path }) => readFileSync(join(places.stagingDir, path), 'utf8'))
  // The escape is a NUL character followed by the digit 0, not one longer escape. The id is
  // derived from the chat, so it can be worked out here and stays the same from run to run.
  const volume = `history-${sha256('main:agent-1\x000').slice(0, 24)}`
  // The first form belongs to the transcript lines, the second to the messages inside them.
  const [time, at] = [`"timestamp":"${date}"`, `"timestamp":${Date.parse(date)}`]
  const unrecorded = '"api":"unrecorded-by-cloud-capture","provider":"unrecorded-by-cloud-capture"'

  // The local id replaces the captured one, and the captured tag "auto" isn't carried over.
  expect(texts[0]).toBe(
    '{"id":"agent-local-1","name":"Wren","model":"a/b","hidden":false,"tags":[],"system":"Be kind.","model_settings":{}}',
  )
  // With "u" as its only message, the volume's span begins and ends at the same time.
  expect(texts[1]).toBe(
    `{"id":"${volume}","agent_id":"agent-local-1","in_context_message_ids":[],"hidden":false,"archived":true,"summary":"History · Main chat · 2025-03-04 to 2025-03-04","tags":["tallowmere-history","tallowmere-history-of:main","tallowmere-history-part:1","tallowmere-history-span:${date}/${date}"],"created_at":"${date}"}`,
  )
  // Files are listed in the order of writing: the agent, then the history volume from index 1,
  // then the live conversation from index 4. The window no longer names "p", since no row was made
  // of it.
  expect(JSON.parse(texts[4]!)).toMatchObject({ id: 'default', in_context_message_ids: ['s', 'a', 'r'] })
  // Every entry names the one before it as its parent, and the first has null. The empty last item
  // stands for the newline that ends the file.
  expect(texts[6]!.split('\n')).toEqual([
    `{"type":"session","version":3,"id":"default",${time},"cwd":"/home"}`,
    `{"type":"compaction","id":"entry-1","parentId":null,${time},"summary":"S","firstKeptEntryId":null,"tokensBefore":7,"message":{"id":"s","role":"user","content":"S",${at},"metadata":{"compaction":{"summary":"S","stats":{"context_tokens_before":7}}}}}`,
    `{"type":"message","id":"entry-2","parentId":"entry-1",${time},"message":{"id":"a","role":"assistant","content":[{"type":"thinking","thinking":"Hm"},{"type":"toolCall","id":"c","name":"Read","arguments":{"a":1}}],${at},${unrecorded},"model":"a/b","usage":{}}}`,
    `{"type":"message","id":"entry-3","parentId":"entry-2",${time},"message":{"id":"r","role":"toolResult","content":[{"type":"text","text":"ok"}],${at},"toolCallId":"c","toolName":"Read","isError":false}}`,
    '',
  ])
  expect(staged.volumes.map(({ role }) => role)).toEqual(['live', 'history'])
  expect(staged.claims).toMatchObject({ activeContext: 'source-window-carried', transcript: 'complete' })
  const placed = readFileSync(places.placementsFile, 'utf8').trim().split('\n')
  // The first two fields are cut off; what remains is the source id, the volume, the archive id
  // where it is shown, and the role. The lines follow the order of writing, so history comes
  // first, and the prompt has no line.
  expect(placed.map(line => Object.values(JSON.parse(line)).slice(2).join(' '))).toEqual([
    `u ${volume} user`,
    's default summary',
    'a default assistant',
    'r default toolResult',
  ])
  // Staging again into the same places must fail rather than write over what is there.
  await expect(convertCloudToStagingAsync({ ...usual, conversations, ...places })).rejects.toThrow('EEXIST')
})

/**
 * The failure that a tool return records when its call was refused. A refusal folds into such a
 * result; against a successful one it contradicts the record and is reported as unconverted.
 */
const denied = { status: 'error', tool_return: 'Error: request to call tool denied. No.' }

// The third column is the expected order of rows. Where the answer "g" holds two results, the
// first takes the id "g" and the second becomes "g--toolresult1", because an id can be claimed
// only once without a suffix. Where a result is recorded twice alike, the first one stays and "r"
// makes no row.
test.each<[string, Messages, string, object]>([
  ['between', [call('a', 'c'), user('u'), result('r', 'c')], 'a r u', { adjacentResultsTotal: 1 }],
  ['before its call', [result('r', 'c'), ...users(1), call('a', 'c')], 'u0 a r', { reorderedResultsTotal: 1 }],
  ['granted', [call('a', 'c'), answer('g', grant('c')), result('r', 'c')], 'a r', { translatedRefusalsTotal: 0 }],
  [
    'denied',
    [call('a', 'c'), answer('g', refusal('c')), result('r', 'c', denied)],
    'a r',
    { translatedRefusals: [{ foldedInto: 'r', reason: null }] },
  ],
  [
    'in an answer alone',
    [call('a', 'c', 'd'), answer('g', refusal('c', 'No'), returned('d')), user('u')],
    'a g g--toolresult1 u',
    { translatedRefusals: [{ toolCallId: 'c', reason: 'No' }] },
  ],
  [
    'twice alike',
    [call('a', 'c'), answer('g', returned('c')), user('u'), result('r', 'c')],
    'a g u',
    { notes: expect.arrayContaining([expect.stringMatching(/^1 tool result\(s\) were recorded twice/)]) },
  ],
])(
  'a result that comes %s lands once behind its call, in the window and in history',
  async (_, messages, ids, loss) => {
    // The same messages run once with all of them in the window and once with none, because live
    // entries and history volumes are put together separately and must agree on the order.
    const [inside, outside] = [await convert(chatOf(messages, '*')), await convert(chatOf(messages))]
    // The window list must match the rows exactly, including results that were moved or that took
    // the id of an approval answer.
    expect([inside.live!.ids, inside.live!.record.in_context_message_ids.join(' ')]).toEqual([ids, ids])
    expect(outside.history.map(volume => volume.ids)).toEqual([ids])
    // Moving or folding a result counts under its own heading and never as something unconverted.
    for (const report of [inside, outside])
      expect(report).toMatchObject({ reasons: [], loss: { unconvertedTotal: 0, ...loss } })
  },
)

// Each chat loses exactly one message. A result may come before its call, but only within reach:
// one message between them is bridged in the test above, while eleven here are too many and the
// result counts as having no call. A date that can't be read isn't replaced by `created_at`.
test.each<[string, object[]]>([
  ['projected message has no ID or type', [user('')]],
  ['projected message carries no parseable timestamp', [{ ...user('u'), date: 'May 5', created_at: date }]],
  ['system message carries no prompt text', [message('system', 'p')]],
  [
    'user content is not plain text (pictures and files are not carried into native chats)',
    [user('u', [{ type: 'file' }])],
  ],
  ['reasoning carries no visible text', [message('reasoning', 'a')]],
  [
    'assistant content part audio has no native representation',
    [message('assistant', 'a', { content: [{ type: 'audio' }] })],
  ],
  ['assistant content is neither text nor a part list', [message('assistant', 'a')]],
  ['tool call has no name or call ID', [call('a', '')]],
  [
    'tool call arguments are not a JSON object',
    [message('approval_request', 'a', { tool_call: { name: 'N', tool_call_id: 'c', arguments: '[]' } })],
  ],
  ['summary carries no text', [message('summary', 's')]],
  ['projected message type event_message has no native representation', [message('event', 'e')]],
  ['tool return has no matching tool call in this chat', [result('r', 'c')]],
  ['tool return has no matching tool call in this chat', [result('r', 'c'), ...users(11), call('a', 'c'), user('u')]],
  ['tool return has no recorded success/error status', [result('r', 'c', { status: 'maybe' })]],
  ['tool return payload is not plain text', [result('r', 'c', { tool_return: [] })]],
  [
    'tool return listed before its call, at a different time',
    [result('r', 'c', { date: '2020-01-01T00:00:00Z' }), call('a', 'c')],
  ],
  ['approval answer names no tool call', [answer('g')]],
  ["approval answer for a tool call this chat doesn't contain", [answer('g', grant('c'))]],
  ["approval answer entry isn't one this converter recognises", [call('a', 'c'), answer('g', { tool_call_id: 'c' })]],
  [
    'approval answer refuses a tool call that already has a result',
    [call('a', 'c'), answer('g', refusal('c')), result('r', 'c')],
  ],
  ['a second approval answer for the same tool call', [call('a', 'c'), answer('g', returned('c'), grant('c'))]],
  ['approved tool call has no recorded result', [call('a', 'c'), answer('g', grant('c'))]],
])('nothing is left out without a line in the report: %s', async (reason, messages) => {
  const { loss, claims, diagnostics } = await convert(chatOf(messages as Messages))
  // Comparing the whole objects also rules out a second reason or a second loss for the same
  // message.
  expect([loss.unconvertedByReason, loss.unconvertedByConversation]).toEqual([{ [reason]: 1 }, { x: 1 }])
  expect([claims.transcript, diagnostics[0]!.reason]).toEqual(['partial', reason])
})

const paired = [call('a', 'c'), result('r', 'c')]
/**
 * The result is there but its status isn't, so the call counts as neither answered nor unanswered.
 */
const unreadable = [call('a', 'c'), result('r', 'c', { status: null })]
const small = { limits: { bytes: 100_000, messages: 14 } }

// Fallbacks close a call in the window when no result exists anywhere in the chat. They don't help
// when the result lies outside the window or can't be read, since a made-up closing would then
// contradict the record; those cases therefore block with fallbacks on. With the small limits, a
// call, 13 messages and a result make 15 entries where 14 are allowed, and 50,000 times "ä" takes
// 100,000 bytes, the whole limit, though it is half as many characters.
test.each<[string, CapturedChat, Options?]>([
  ['the backup recorded no active context for this chat', chatOf([], '', { context: null })],
  ["its active context names message m, which the backup doesn't contain", chatOf([], 'm')],
  ["part of message u in the active context couldn't be converted", chatOf([user('u', [picture])], 'u')],
  ['the active context starts partway through a tool call (c)', chatOf(paired, 'r')],
  ['a tool call is still waiting for its result at the end of the chat (c)', chatOf(paired, 'r')],
  ['a tool result outside the active context belongs to a call inside it (c)', chatOf(paired, 'a')],
  ['a tool call in the active context has no result (c)', chatOf(paired, 'a'), { fallbacks: true }],
  ['a tool call in the active context has no result (c)', chatOf([call('a', 'c')], 'a')],
  [
    "a tool call in the active context has a result this converter can't read (c)",
    chatOf(unreadable, 'a'),
    { fallbacks: true },
  ],
  ["a tool call has a result this converter can't read (c)", chatOf(unreadable), { fallbacks: true }],
  [
    'a tool call in older messages has no result anywhere in the chat (c)',
    chatOf([call('a', 'c')]),
    { fallbacks: true, unansweredCalls: 'block' },
  ],
  [
    'an approval answer in the active context belongs to a tool result outside it (g)',
    chatOf([...paired, answer('g', grant('c'))], 'g'),
  ],
  [
    'a tool result came after its approval answer had already been used as the result (c)',
    chatOf([call('a', 'c'), answer('g', refusal('c')), user('u'), result('r', 'c')]),
  ],
  [
    'a tool result came too late to share a history part with its call (c)',
    chatOf([call('a', 'c'), ...users(13), result('r', 'c')]),
    small,
  ],
  [
    'message a (with its tool results) is too big for one history part',
    chatOf([call('a', 'c'), result('r', 'c', { tool_return: 'ä'.repeat(50_000) })]),
    small,
  ],
  [
    'message a (with its tool calls and results) is too big for one history part',
    chatOf([call('a', 'c'), user('u', 'x'.repeat(99_700))]),
    small,
  ],
])('what would make a chat wrong blocks: %s', async (reason, chat, options) => {
  // One chat can block for several reasons, so only the presence of this one is checked; the
  // window that holds just "r" gives two. The prefix is the chat's title.
  expect((await convert(chat, options)).reasons).toContain(`T: ${reason}`)
})

test('history is cut by parts and by bytes, and never between a call and its result', async () => {
  const sizes = async (messages: Messages, options?: Options) =>
    (await convert(chatOf(messages), options)).history.map(({ rows }) => rows.length)
  // The usual limit is 400, so the 401st message opens a second volume.
  expect(await sizes(users(401))).toEqual([400, 1])
  // These are 400 rows, yet they don't fit: size is counted in parts, and a message with two calls
  // has more than one. The call then moves to the next volume together with both results instead
  // of being cut off from them.
  expect(await sizes([...users(397), call('a', 'c', 'd'), result('r', 'c'), result('q', 'd')])).toEqual([397, 3])
  // Under the usual limits, 20 messages between a call and its result are no obstacle: the volume
  // stays open and the result is put next to its call.
  const late = await convert(chatOf([call('a', 'c'), ...users(20), result('r', 'c')]))
  expect([late.reasons, late.history[0]!.ids.slice(0, 6)]).toEqual([[], 'a r u0'])
  const { volumes } = await convert(chatOf(users(50, 'ü')), { limits: { bytes: 1000, messages: 400 } })
  // The upper bound is the limit itself, in bytes, which "ü" makes differ from characters. The
  // lower bound shows that volumes are filled well before they are cut.
  expect(Math.max(...volumes.map(({ bytes }) => bytes))).toSatisfy(bytes => bytes > 750 && bytes <= 1000)
})

test('the treatments that the person accepted are written and named', async () => {
  const words = [{ type: 'text', text: 'Look' }, picture, { type: 'image', url_tallowmere_omitted: true }]
  // Call "b" is outside the window and has no result, so an annotation follows it in history. Of
  // the three calls in "a" only "d" has a result; "c" and "e" need closing entries.
  const messages = [call('o', 'b'), user('u', words), call('a', 'c', 'd', 'e'), user('v'), result('r', 'd')]
  const { live, history, loss, claims, reasons } = await convert(chatOf(messages, 'u a v r'), { fallbacks: true })
  expect([reasons, history[0]!.ids]).toEqual([[], 'o o--annotation1'])
  // The closings take their ids from the message of the calls, a--closure1 for "c" and a--closure2
  // for "e", and "r" moves ahead of "v" so that all results follow their call. The rows and the
  // window list must agree, hence the same text twice.
  expect([live!.ids, live!.record.in_context_message_ids.join(' ')]).toEqual(
    Array(2).fill('u a a--closure1 a--closure2 r v'),
  )
  // Each picture leaves a line of its own in the text, whether or not the backup holds it.
  expect(live!.rows[0]!.content).toBe(`Look${'\n[Picture not carried into this chat]'.repeat(2)}`)
  expect(claims.qualifications).toEqual(['without-pictures', 'results-reordered', 'window-calls-closed'])
  expect(loss).toMatchObject({
    closedWindowCallsTotal: 2,
    unansweredCallsTotal: 1,
    pendingWindowCalls: [{ toolCallIds: ['c', 'e'] }],
  })
  expect(loss.synthesized[5]).toBe(
    `Restored without pictures: 2 picture(s) in 1 chat(s) are shown as "[Picture not carried into this chat]" (2 in the active windows of 1 chat(s)). 1 weren't in this backup (pictures were switched off); 1 are in the backup but can't go into a local chat.`,
  )
})

test('a named chat with a gap becomes history only, by choice or by fallback; the main chat never', async () => {
  // The window names "gone", which isn't among the messages, and call "d" has no result, so two
  // things are wrong with this chat at once.
  const gapped = chatOf([user('u'), ...paired, call('b', 'd')], 'gone a r b')
  // Five counts the entries written, not the four captured messages: the annotation for call "d"
  // is the fifth.
  const excludedChats = [{ conversationId: 'x', title: 'T', missing: ['gone'], messages: 5 }]
  const labels = ({ volumes }: { volumes: { label: string }[] }) => volumes.map(({ label }) => label.split(' · ')[0])

  // The gap is known only at the end, when "u" already belongs to an ordinary volume. The entries
  // meant for the live conversation therefore become a second volume, and only that one is
  // labelled incomplete. Call "d" is then history, so it gets an annotation and no window call
  // counts as closed.
  const fallen = await convert(gapped, { fallbacks: true })
  expect(fallen).toMatchObject({
    reasons: [],
    live: undefined,
    history: [{ ids: 'u' }, { ids: 'a r b b--annotation1' }],
  })
  expect(fallen.loss).toMatchObject({ excludedChats, excludedChatsAuto: true, closedWindowCallsTotal: 0 })
  expect(labels(fallen)).toEqual(['History', 'History (incomplete)'])
  // Excluded from the start, the chat has an empty window, so everything goes into one volume.
  const chosen = await convert(gapped, { excludeChats: ['x'], unansweredCalls: 'annotate' })
  expect(chosen).toMatchObject({ reasons: [], loss: { excludedChats, excludedChatsAuto: false } })
  expect(labels(chosen)).toEqual(['History (incomplete)'])

  const main = { ...gapped, main: true }
  // The exact list shows that only the gap blocks: fallbacks still deal with the unanswered call,
  // but they never turn the main chat into history.
  expect((await convert(main, { fallbacks: true })).reasons).toEqual([expect.stringContaining('names message gone')])
  expect((await convert(main, { fallbacks: true, excludeChats: ['x'] })).reasons).toEqual([
    "Main chat: the main chat can't be kept as history only",
  ])
})

test('the report counts everything and keeps the first, with room for what blocks', async () => {
  const files = users(600).map(({ id }) => user(id, null))
  const gaps = users(25, 'gone').map(({ id }) => id)
  // None of the 25 ids in the window exists in the chat, so each gives a blocking reason of its
  // own, while the 600 unreadable messages all lie outside the window.
  const options = { ...usual, conversations: [chatOf(files, gaps.join(' '))] }
  const blocked: CloudConversionBlocked = await convertCloudSteps(options, { file() {}, message() {} }).catch(
    error => error,
  )
  const { loss, diagnostics } = blocked.report
  // All 600 losses are counted but only 500 are listed. The diagnostics stop at 200 for the common
  // reason outside the window, which leaves room for the 25 blocking ones: 225. Under a single
  // limit of 400, the first losses would have used it up before the gaps were found.
  expect([blocked.reasons.length, loss.unconvertedTotal, loss.unconverted.length, diagnostics.length]).toEqual([
    25, 600, 500, 225,
  ])
  // The message names the first twenty reasons, gone0 to gone19, and counts the rest.
  expect(blocked.message).toMatch(
    /^These chats can't be restored as openable conversations yet: T: .*gone19[^;]*; and 5 more$/,
  )
  // The tenth diagnostic belongs to u9. Eight recent messages are kept, u2 to u9, and the message
  // itself is left out of what came before it.
  expect(diagnostics[9]!.before.map(({ id }) => id).join(' ')).toBe('u2 u3 u4 u5 u6 u7 u8')
})

test('a companion that thought with the default model does so here', async () => {
  const folder = temporaryFolder()
  const places = { stagingDir: join(folder, 'native'), placementsFile: join(folder, 'placements.jsonl') }
  const options = { ...usual, agent: { ...agent, model: null }, conversations: [chatOf(users(1))] }
  const { archive } = await convertCloudToStagingAsync({ ...options, ...places })
  expect(readFileSync(join(places.stagingDir, archive.files[0]!.path), 'utf8')).toContain('"model":"unset/unset"')
})

// These are faults in what was handed over, not in a chat, so they stop the conversion at once and
// give no report. The iterator in the fifth case is used up by the first pass, hence 2 and then 0
// messages. In the last case a chat already bears the id that the first history volume of "x"
// would get.
test.each<[string, Options]>([
  ['destination needs a minted local agent ID', { localAgentId: 'agent-2' }],
  ['invalid volume limits', { limits: { bytes: 1, messages: 0 } }],
  ['a named conversation may not claim the main', { conversations: [chatOf([], '', { id: 'default' })] }],
  ['duplicate conversation identity x', { conversations: [chatOf([]), chatOf([])] }],
  [
    'conversation x could not be read twice (2 then 0 messages)',
    { conversations: [chatOf([], '', { messages: users(2).values() })] },
  ],
  [
    'history volume identity collision',
    { conversations: [chatOf([], '', { id: `history-${sha256('x\x000').slice(0, 24)}` }), chatOf(users(1))] },
  ],
])('malformed input is refused: %s', async (reason, options) => {
  // The valid empty chat is only a filler: cases that bring their own `conversations` replace it.
  await expect(convert(chatOf([]), options)).rejects.toThrow(`Cloud conversion: ${reason}`)
})
