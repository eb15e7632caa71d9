// What works over all that was ever said: the search and the export.
import { beforeEach, expect, test, vi } from 'vitest'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import type { Backend } from '../../../bridge/records/settings.ts'
import { backendFixture } from '../../companions/backend.fixture.ts'
import { listAgents } from '../../companions/list-agents.ts'
import { plainConversations } from '../road.fixture.ts'
import { conversationMarkdown } from './chat-export.ts'
import { searchMessages } from './message-search.ts'

// Vitest runs the function that a beforeEach returns after each test, so the silenced console and
// the `listMessages` spies that the last tests set are undone there. `void` drops what
// restoreAllMocks gives back.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  return () => void vi.restoreAllMocks()
})

/**
 * Gives a companion with two chats, each with a heron in it. A `!say` line scripts the reply, but
 * it also stays in the chat as the person's own message. So a search for a scripted word finds the
 * person's line as well as the answer, and tests that want only one of them filter by role.
 */
async function spokenTo(backend: Backend = 'local') {
  const fixture = await backendFixture(backend)
  const { newCompanion, newChat, say, live, settings, program } = fixture
  const agentId = await newCompanion('Wren')
  const garden = await newChat(agentId, 'Garden')
  await say(mainChatId(agentId), '!say The heron came back')
  await say(garden, '!say A heron, too')
  const { apiKey: token, apiBaseUrl: baseUrl } = settings.getConnectionConfig()
  // Stands in for the sign-in with the address and key that the settings already hold. `runCli`
  // asks for them only when the backend is `cloud`; in a local run this is not called.
  const lettaSignIn = { cloudAuth: async () => ({ baseUrl, token }) }
  const search = (query: string) => searchMessages({ live, settings, program, lettaSignIn }, agentId, query)
  return { ...fixture, agentId, garden, search }
}

/** Said to somebody on Telegram. */
const SENT = '!call MessageChannel {"channel":"telegram","message":"Ana, see the'

test.each(['local', 'cloud'] as const)('words are found in every chat of a companion (%s)', async backend => {
  const { search, agentId, garden, say } = await spokenTo(backend)
  // Completes the JSON that SENT leaves open. The words stand only in the arguments of a tool
  // call, yet they have to come back below as something the companion said.
  await say(garden, `${SENT} heron"} => Taken`)
  const found = await search('heron')
  const replies = found.filter(({ role }) => role === 'assistant')
  // Neither the order of the hits nor that of the chat ids is fixed, so both sides are sorted
  // before they are compared.
  expect(replies.map(({ text, conversationId }) => [conversationId, text]).toSorted()).toEqual(
    [
      [garden, 'A heron, too'],
      [garden, 'Ana, see the heron'],
      [mainChatId(agentId), 'The heron came back'],
    ].toSorted(),
  )
  expect(replies[0]).toMatchObject({ messageId: expect.stringMatching(/\S/), date: expect.stringMatching(/^\d{4}-/) })
  // No match is an empty list here. Only the `remote` backend turns an empty result into an error.
  expect(await search('unspoken')).toEqual([])
})

test('a search leads to a thought only while the chat shows them', async () => {
  const { search, garden, say, settings } = await spokenTo()
  await say(garden, '!think Otters sleep')
  const roles = async () => (await search('otters')).map(({ role }) => role).toSorted()
  // Two hits from one exchange: the person's line, which holds the script with the word in it, and
  // the thought that it produced. With thoughts hidden, `search` filters out the second and the
  // person's line remains.
  expect(await roles()).toEqual(['reasoning', 'user'])
  settings.updateSettings({ showReasoning: false })
  expect(await roles()).toEqual(['user'])
})

test.each(['local', 'cloud'] as const)('long work never pushes out what was said (%s)', async backend => {
  const { search, garden, say, settings } = await spokenTo(backend)
  await say(garden, '!say Otters sleep')
  // Each step mentions otters in a thought and again in a tool call. With 31 steps that is more
  // than the 30 results that `search` asks the program for, so 'Otters sleep' could fall off the
  // list if such hits used up the places.
  const step = (_: unknown, index: number) =>
    `!think The otters ${index}\n!call Read {"file_path":"otters/${index}"} => Of otters`
  await say(garden, `Look it up.\n${Array.from({ length: 31 }, step).join('\n')}`)
  expect((await search('otters')).map(({ text }) => text)).toContain('Otters sleep')
  // Hidden thoughts are filtered out after the program has answered, so they could still take
  // places in its 30 results. That is why the same search is tried under both settings.
  settings.updateSettings({ showReasoning: false })
  expect((await search('otters')).map(({ text }) => text)).toContain('Otters sleep')
})

test('a search that can not work says why', async () => {
  // `searchMessages` first turns a failure of the program into an empty list and then refuses an
  // empty list, so this message appears whether the program failed or found nothing.
  const own = await spokenTo('remote')
  await expect(own.search('heron')).rejects.toThrow("Messages on your own server can't be searched from here.")
  const { agentId, live, search } = await spokenTo()
  // As at a quit, which leaves no program behind.
  const cutOff = expect(search('heron')).rejects.toThrow('The connection ended during the search.')
  // The search above has already taken the signal of this connection, because with a local backend
  // `runCli` reaches the start of the program without waiting for anything. So the disconnect ends
  // that very search. The expectation was attached beforehand, which keeps its rejection from
  // going unhandled.
  await live.connection.disconnect()
  await cutOff
  await (await live.connection.ensureClient()).agents.delete(agentId)
  // The anchors matter: `runCli` passes on only the last line that the program wrote to stderr, so
  // nothing may stand before or after it.
  await expect(search('heron')).rejects.toThrow(/^Agent \S+ not found$/)
})

test("an export doesn't give other people's words as the person's own, and tells of an answer that never came", async () => {
  const { live, garden, say } = await spokenTo()
  const fromAna = '<channel-notification source="telegram" sender_name="Ana">\n1 &lt; 2\n</channel-notification>'
  const log = `<attached-file name="log">\n${fromAna}\n</attached-file>`
  // The same notification is sent bare and inside an attached file: bare it is Ana's, in the file
  // it is part of what the person sent. The three calls differ in outcome: `=>` gives a result,
  // `=!` a failure. The failing reminder has to be last, since the final expectation is tied to
  // the end of the export.
  for (const text of [
    fromAna,
    log,
    `${SENT} otter"} => Taken`,
    `${SENT} owl"} =! Unknown`,
    `${SENT} wren","action":"upload-file","media":"/wren.png"} => Taken`,
    'TALLOWMERE_CALENDAR_REMINDER\n!fail No credit left',
  ])
    await say(garden, text, text.slice(0, 9))
  const { markdown } = await conversationMarkdown(live, garden)
  expect(markdown).toContain('**Via Telegram:**\n\nAna: 1 < 2\n')
  expect(markdown).toContain(`**You:**\n\n${log}\n`)
  for (const bird of ['otter', 'wren'])
    expect(markdown).toMatch(new RegExp(`\\*\\*\\S+, via Telegram:\\*\\*\\n\\nAna, see the ${bird}\\n`))
  // A call that failed doesn't prove that nothing was sent, so its words are kept but marked as
  // unconfirmed.
  expect(markdown).toMatch(/\*\*\S+, via Telegram \(unconfirmed\):\*\*\n\nAna, see the owl\n/)
  expect(markdown).toMatch(/\*\*Automatic message:\*\*\s+TALLOWMERE_CALENDAR_REMINDER.*\(No answer came\.\)\*\n$/s)
})

test('what the person answers to a question is found and written down', async () => {
  const { live, garden, say, search } = await spokenTo()
  // The tool's result opens with 'The user answered:'. That lead is left out of the expected
  // words, and the rest counts as the person's although it came as a tool's result.
  await say(garden, '!call ask_user_question {} => The user answered:\\n- Which bird?\\n  Answer: The heron')
  const answer = '- Which bird?\n  Answer: The heron'
  expect((await search('Which bird')).map(({ text }) => text)).toContain(answer)
  expect((await conversationMarkdown(live, garden)).markdown).toContain(`**You:**\n\n${answer}\n`)
})

test('a report from the background is nobody’s word, and an answer that the runtime brought is the person’s', async () => {
  const { live, garden, say, search } = await spokenTo()
  const notice = (summary: string, rest: string) =>
    `<task-notification>\n<summary>${summary}</summary>\n${rest}\n</task-notification>`
  const report = notice('Agent finished', '<result>The otter &amp; the owl</result>')
  const response = (record: object) =>
    `<ask-user-question-response>${JSON.stringify(record)}</ask-user-question-response>`
  const questions = [{ question: 'Which bird?', options: [{ label: 'The wren' }, { label: 'The magpie' }] }]
  // Only a message that consists of the notice alone counts as automatic. In the last one the
  // person wrote a line after the report, so the whole text is theirs and keeps its tags and its
  // `&amp;` as they are.
  for (const text of [
    report,
    notice('User answered your questions.', response({ questions, answers: { 'Which bird?': 'The wren' } })),
    notice('User dismissed your questions.', response({ questions, status: 'dismissed' })),
    `${report}\nWhat is this?`,
  ])
    await say(garden, text, text.slice(0, 9))
  const { markdown } = await conversationMarkdown(live, garden)
  expect(markdown).toContain('**Automatic message:**\n\nAgent finished\n\nThe otter & the owl\n')
  expect(markdown).toContain('**You:**\n\n- Which bird?\n  Answer: The wren\n')
  expect(markdown).toContain(`**You:**\n\n${report}\nWhat is this?\n`)
  expect(markdown).toContain('**You:**\n\n(The questions were skipped.)\n')
  expect((await search('wren')).map(({ text }) => text)).toContain('- Which bird?\n  Answer: The wren')
  // What they could have chosen they didn't say.
  expect(await search('magpie')).toEqual([])
})

test('what a companion says aloud is found and written down', async () => {
  const { live, garden, say, search } = await spokenTo()
  await say(garden, '!call mcp__voice__voice_message {"text":"Good night, Ana"} => Audio saved as: /tmp/a.mp3', 'aloud')
  await say(garden, '!call mcp__voice__voice_message {"text":"And sleep well"} =! No credits', 'failed')
  // The person's script holds the same words, hence the filter by role. A length of one also shows
  // that the spoken text isn't found a second time as an answer.
  expect((await search('Good night')).filter(({ role }) => role === 'assistant')).toHaveLength(1)
  const { markdown } = await conversationMarkdown(live, garden)
  expect(markdown).toMatch(/\*\*\S+, in a voice message:\*\*\n\nGood night, Ana\n/)
  // The failed message was not heard, so it is listed as a tool that was used and not as something
  // said.
  expect(markdown).toContain('used mcp__voice__voice_message (failed).*')
})

test('a chat is written down from its first word to its last', async () => {
  const { live, agentId, garden, say } = await spokenTo()
  await listAgents(live)
  await plainConversations(live).listConversations(agentId)
  // The doubled backslash puts a backslash and an n into the message, so the person's script stays
  // on one line in the export. In the thought it becomes a real line break, and the quote mark is
  // repeated for its second line.
  await say(garden, '!think One\\nTwo\n!call WebSearch {"query":"x"} =! No net\n!say Bye')
  const { markdown, title } = await conversationMarkdown(live, garden)
  expect(title).toBe('Garden')
  const expected = `# Garden

With Wren, exported from Tallowmere on DATE.

**You:**

!say A heron, too

**Wren:**

A heron, too

**You:**

!think One\\nTwo
!call WebSearch {"query":"x"} =! No net
!say Bye

> *Thinking:* One
> Two

*Wren used WebSearch (failed).*

**Wren:**

Bye
`
  // `.*` stops at the end of the line, so only the date is replaced and the rest is compared
  // letter by letter.
  expect(markdown.replace(/(exported from Tallowmere on ).*/, '$1DATE.')).toBe(expected)
  expect((await conversationMarkdown(live, mainChatId(agentId))).title).toBe('Main chat')
})

test.each(['local', 'cloud'] as const)('an export without what was summarised says so (%s)', async backend => {
  const { live, garden } = await spokenTo(backend)
  const messages = [
    { id: 'm2', message_type: 'user_message', content: 'Now.' },
    { id: 'm1', message_type: 'summary_message', summary: 'What was before.' },
  ]
  // `readMessages` uses this call only for chats other than a main one, which go through a control
  // request instead. The spy therefore works for the garden chat.
  const pages = vi.spyOn((await live.connection.ensureClient()).conversations, 'listMessages')
  pages.mockResolvedValue({ messages, hasMore: false })
  const { markdown } = await conversationMarkdown(live, garden)
  expect(markdown).toContain('What was before.')
  // An account lists the summarised messages, too.
  expect(markdown.includes('> This export starts part-way through the chat')).toBe(backend === 'local')
})

test('an export takes every page once, and says when the beginning is missing', async () => {
  const { live, garden } = await spokenTo()
  const pages = vi.spyOn((await live.connection.ensureClient()).conversations, 'listMessages')
  const record = (id: number) => ({ id: `m${id}`, message_type: 'user_message', content: `Word ${id}.` })
  // Each page begins with the last message of the one before.
  pages.mockImplementation(async (_chat, { before }) => {
    // The cursor 'm1493' gives 1493; without one the chat begins at 1500. The first page is thus
    // 1500 to 1493 and the second 1493 to 1486.
    const newest = before ? Number(before.slice(1)) : 1500
    const messages = Array.from({ length: 8 }, (_, index) => record(newest - index))
    // There is always more, so the pages alone would never end the export; it stops after 200 of
    // them.
    return { messages, hasMore: true }
  })
  const { markdown } = await conversationMarkdown(live, garden)
  expect(pages).toHaveBeenCalledTimes(200)
  expect(markdown).toContain('> This export starts part-way through the chat')
  const words = [...markdown.matchAll(/^Word (\d+)\.$/gm)].map(([, id]) => Number(id))
  // Each page adds seven new messages, and the first one eight: 200 * 7 + 1 = 1401, from 100 to
  // 1500. The exact list shows that the shared message isn't written twice and that the oldest
  // comes first.
  expect(words).toEqual(Array.from({ length: 200 * 7 + 1 }, (_, index) => 100 + index))
})
