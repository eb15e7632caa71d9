/*
 * Puts small made-up exports of both services through parseExport, so that telling the services
 * apart, reading their formats and cleaning texts, ids and times are tested together. The fixtures
 * build the conversations, and a test overrides the fields it is about. Where only the words
 * matter, textsOf reduces the result to one list of texts for each conversation that was kept.
 */
import { hash } from 'node:crypto'
import { expect, onTestFinished, test, vi } from 'vitest'
import { chatGptConversation, claudeConversation, MAY_3, said } from '../fixture/exports.ts'
import { parseExport } from './parse-export.ts'

/**
 * In both marks the second item of the list is what stood on screen: here "Graz", in the next one
 * "Smoker".
 */
const ENTITY = '\ue200entity\ue202["city","Graz","in Styria"]\ue201'
const PRODUCT = '\ue200product_entity\ue202["turn0product1","Smoker"]\ue201'
const textsOf = (data: unknown[]) => parseExport(data).conversations.map(one => one.messages.map(({ text }) => text))

// In the fourth case the second entry would pass for ChatGPT, but the first record decides and its
// mapping is a list.
test.each([[{}], [[]], [[1, null, []]], [[{ mapping: [] }, { mapping: {} }]], ['text']])('%j is no export', data => {
  expect(() => parseExport(data)).toThrow("This doesn't look like a ChatGPT or Claude export.")
})

test('of ChatGPT comes what was last on screen, and the rest is counted', () => {
  const picture = { content_type: '', asset_pointer: 'file://image-1' }
  const talk = chatGptConversation(
    'a',
    ' Bees ',
    [
      said('system', 'Be kind'),
      said('', 'of nobody'),
      said('user', 'unseen', { metadata: { is_visually_hidden_from_conversation: true } }),
      said('assistant', [], { content: { content_type: 'code', text: 'print(1)' } }),
      said('user', [' Look', picture, 7, null, { text: 'spoken' }, { content_type: 'audio' }], { create_time: 1.0006 }),
      said('assistant', ' \n'),
      said('assistant', [], { content: 'odd' }),
      said('assistant', 'bee, watercolour', { recipient: 'dalle.text2im' }),
      said('assistant', `Be\0es of \ue203${ENTITY}\ue204 and ${PRODUCT}\ue200cite\ue202turn0search1\ue201.`, {
        create_time: 'noon',
        recipient: 'all',
      }),
    ],
    { is_archived: true, create_time: -1 },
  )
  // Only the first two count as other branches. A tool's message, a blank one and a node without a
  // message showed the person nothing.
  const branches = [said('assistant', 'Wasps.'), said('user', picture), said('tool', 'x'), said('user', ' '), null]
  for (const [index, message] of branches.entries()) talk.mapping[`b${index}`] = { parent: 'n4', message }
  // Its only message on the chain is a tool's, so the conversation is dropped and its branch goes
  // uncounted; the tool's message still counts.
  const silent = chatGptConversation('b', 'Dropped', [said('tool', 'x')])
  silent.mapping.branch = { message: said('user', 'not counted') }

  // The number and the Claude conversation are passed over, since the first record has made this a
  // ChatGPT export. With a create_time of -1, createdAt falls back to the first message that was
  // kept. The four of systemOrTool are the system prompt, the code, the call to dalle and the
  // tool's message in the dropped conversation.
  expect(parseExport([5, talk, claudeConversation('c', 'Other shape', ['Hi']), silent])).toEqual({
    source: 'chatgpt',
    conversations: [
      {
        id: 'a',
        title: 'Bees',
        createdAt: 1001,
        archived: true,
        messages: [
          { speaker: 'human', text: 'Look\n[image]\nspoken', at: 1001 },
          { speaker: 'assistant', text: 'Bees of Graz and Smoker.', at: null },
        ],
      },
    ],
    omitted: { systemOrTool: 4, hidden: 1, images: 1, empty: 2, otherBranches: 2 },
  })
})

test('loops, missing nodes and names that every object has', () => {
  // The data is written as JSON text because JSON.parse makes "__proto__" a key of the object
  // itself, where an object literal would set the prototype.
  const node = (parent: string, text: string) => JSON.stringify({ parent, message: said('user', text) })
  const data = JSON.parse(`[
    {"current_node": "a", "mapping": {"a": ${node('b', 'A')}, "b": ${node('a', 'B')}}},
    {"current_node": "__proto__", "mapping": {"__proto__": ${node('constructor', 'P')}}},
    {"current_node": "a", "mapping": {"a": ${node('b', 'A')}, "b": null}},
    {"current_node": "gone", "mapping": {"a": ${node('', 'lost')}}}
  ]`)
  // The loop ends after both nodes. "constructor" is no key of its mapping, so the second walk
  // ends at P. In the third, b is on the chain but gives no message. The last starts at a node
  // that isn't there and is dropped.
  expect(textsOf(data)).toEqual([['B', 'A'], ['P'], ['A']])
  // The node "lost" is off its chain, but a conversation without messages adds nothing to this
  // count.
  expect(parseExport(data).omitted.otherBranches).toBe(0)
})

test('a conversation without an id gets one of its title and time; a time that no calendar has is none', () => {
  const { conversations } = parseExport([
    chatGptConversation('', ' T ', ['Hi'], { id: 7 }),
    chatGptConversation('', '', ['Hi'], { id: 'second choice', create_time: 1e300 }),
    chatGptConversation('', '', ['Hi'], { title: 3, create_time: null }),
  ])
  // The hash takes the title before it is trimmed, and the time in milliseconds, hence the three
  // zeros. An id that is no string counts as missing, and so does such a title. With neither title
  // nor time only the separator is hashed.
  expect(conversations).toMatchObject([
    { id: hash('sha256', ` T \0${MAY_3}000`).slice(0, 16), title: 'T' },
    { id: 'second choice', title: 'Untitled conversation', createdAt: null },
    { id: hash('sha256', '\0').slice(0, 16) },
  ])
})

test("of Claude come texts, pictures and attachments' names", () => {
  // Auckland is 13 hours ahead of UTC in January, so a time without a zone that was read as local
  // would be off by that much, and the check of createdAt would fail.
  vi.stubEnv('TZ', 'Pacific/Auckland')
  onTestFinished(() => void vi.unstubAllEnvs())
  // Neither part gives words: the second calls itself a text but has none.
  const thinking = [{ type: 'thinking' }, { type: 'text' }]
  const messages = [
    {
      sender: 'human',
      text: 'loses',
      content: [{ type: 'text', text: 'wins' }, 3, { type: 'image' }],
      created_at: '2025-01-09T10:00:00',
    },
    { sender: 'assistant', text: 'filled', content: thinking },
    {
      sender: 'human',
      content: thinking,
      attachments: [{ file_name: 'a.pdf' }, {}],
      files: [{ file_name: 'b.png' }, null],
    },
    { sender: 'assistant', text: ' plain ', content: [], created_at: 5 },
    { sender: 'tool', text: 'x' },
    null,
  ]
  const data = [claudeConversation('u', '', messages, { created_at: 'never' }), claudeConversation('v', 'Empty', [])]
  expect(textsOf(data)).toEqual([['wins\n[image]', '[attachment: a.pdf]\n[attachment: b.png]', 'plain']])
  // Two messages with two such parts each, and the one of a tool, make five. The message that had
  // only those parts is the empty one. As "never" is no time, createdAt comes from the first
  // message.
  expect(parseExport(data)).toMatchObject({
    source: 'claude',
    conversations: [{ id: 'u', title: 'Untitled conversation', createdAt: Date.UTC(2025, 0, 9, 10) }],
    omitted: { systemOrTool: 5, hidden: 0, images: 1, empty: 1, otherBranches: 0 },
  })
})

test('letters that were written beside the conversation come along, and long texts that were pasted', () => {
  // The input is put where ChatGPT has it: as JSON in the text of a "code" content.
  const call = (recipient: string, input: object) =>
    said('assistant', [], { recipient, content: { content_type: 'code', text: JSON.stringify(input) } })
  const canvas = [
    'A letter, please',
    call('canmore.create_textdoc', { name: 'letter', type: 'document', content: '# Dear Ana' }),
    call('canmore.update_textdoc', { updates: [{ pattern: '.*', replacement: 'Dearest Ana' }] }),
    call('canmore.create_textdoc', { type: 'code/python', content: 'print(1)' }),
    call('canmore.comment_textdoc', { comments: [] }),
  ]
  // The update names no type and so passes for prose; the Python is fenced. The comment call wrote
  // no document and is missing. The line breaks that writtenDocument puts around its words are
  // trimmed at the ends of a message.
  expect(textsOf([chatGptConversation('a', 'Letter', canvas)])).toEqual([
    ['A letter, please', '# Dear Ana', 'Dearest Ana', '````\nprint(1)\n````'],
  ])

  const use = (name: string, input: object) => ({ type: 'tool_use', name, input })
  const pasted = [
    { file_name: '', extracted_content: 'My old letter' },
    { file_name: 'a.pdf', extracted_content: 'x' },
  ]
  // The HTML file is known by its path, as the call names no type, and gets a fence. The search
  // wrote nothing and leaves no trace in the text.
  const answer = [
    { type: 'text', text: 'Here:' },
    use('artifacts', { command: 'create', type: 'text/markdown', content: 'Dear Leo' }),
    use('create_file', { path: '/documents/a.html', file_text: '<b>Leo</b>' }),
    use('web_search', { query: 'Leo' }),
  ]
  const messages = [
    { sender: 'human', text: '', attachments: pasted },
    { sender: 'assistant', content: answer },
  ]
  // Each document brings a line break at both ends and the pieces are joined by one more, which
  // makes three between the letter and the fence.
  expect(textsOf([claudeConversation('b', 'Letter', messages)])).toEqual([
    ['My old letter\n[attachment: a.pdf]', 'Here:\n\nDear Leo\n\n\n````\n<b>Leo</b>\n````'],
  ])
})
