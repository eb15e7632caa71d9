/*
 * Drives Conversations and the readers of chat history against a fixture backend, where messages
 * beginning with `!` script what the companion answers. The first tests go through listing and
 * changing chats, with the list cache and the bot channel after them; the last group looks at
 * previews, the newest-message mark and channel activity. Much of what is checked lives in the
 * shared `live` state, so the order of steps within a test matters.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { mainChatId } from '../../bridge/chat/main-chat.ts'
import { ManualClock } from '../../bridge/manual-clock.fixture.ts'
import { BACKENDS } from '../../bridge/records/settings.ts'
import type { ChannelRoute } from '../../bridge/requests/channels.ts'
import { backendFixture } from '../companions/backend.fixture.ts'
import type { BotRoutes } from './bot-chats.ts'
import { channelActivity } from './history/channel-activity.ts'
import { listConversationPreviews } from './history/chat-previews.ts'
import { loadHistory } from './history/history.ts'
import { latestMessageMark } from './history/message-pages.ts'
import { plainConversations } from './road.fixture.ts'
import { showNewest } from './turn/live-transcript.ts'
import { HISTORY_READ_ONLY } from './writable.ts'

// The function that is returned runs after each test and puts the spied methods back.
beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  return () => void vi.restoreAllMocks()
})

async function chatsFixture(...options: Parameters<typeof backendFixture>) {
  const fixture = await backendFixture(...options)
  const stopped: string[] = []
  // Nothing is stopped here; the id is only noted, so a test can see that archiving asked for it.
  const stopBeforeRemoval = async (chatId: string) => void stopped.push(chatId)
  const conversations = plainConversations(fixture.live, stopBeforeRemoval)
  const agentId = await fixture.newCompanion()
  const titles = async () => (await conversations.listConversations(agentId)).map(({ title }) => title)
  return { ...fixture, conversations, agentId, stopped, titles, main: mainChatId(agentId) }
}

test.each(BACKENDS)('chats are listed, renamed, archived, brought back and copied (%s)', async backend => {
  const { live, conversations, agentId, main, say, newChat, stopped, titles, eventsOf } = await chatsFixture(backend)
  // Without any message the main chat has no date, which gives 0.
  expect(await conversations.listConversations(agentId)).toMatchObject([
    { id: main, agentId, title: 'Main chat', updatedAt: 0, model: 'built-in/companion', main: true },
  ])

  const garden = await newChat(agentId, 'Garden')
  const untitled = await newChat(agentId)
  // This chat gets neither a title nor a message, so it must stay out of the lists below.
  await newChat(agentId)
  await say(garden, '!say Roses')
  await say(untitled, '!say Words')
  await say(main, '!say Hello')
  // The untitled chat is listed because it has something to show, and stands before Garden because
  // it was spoken in later. The main chat leads whatever its date.
  expect(await titles()).toEqual(['Main chat', '', 'Garden'])

  live.settings.rememberCwd(garden, '/garden')
  // The title loses its outer spaces. With the remote backend the folder kept in the settings
  // isn't used, so none is shown.
  expect(await conversations.renameConversation(garden, ' Flowers ')).toMatchObject({
    title: 'Flowers',
    cwd: backend === 'remote' ? null : '/garden',
  })
  await conversations.archiveConversation(garden)
  // Archiving must stop the chat, drop its remembered summary and forget its folder.
  expect([stopped, live.conversations.has(garden), live.settings.getConversationCwd(garden)]).toEqual([
    [garden],
    false,
    null,
  ])
  expect(await titles()).toEqual(['Main chat', ''])
  expect(await conversations.listArchivedConversations(agentId)).toMatchObject([{ id: garden, title: 'Flowers' }])
  await conversations.restoreConversation(garden)
  expect(await titles()).toContain('Flowers')
  expect(await conversations.listArchivedConversations(agentId)).toEqual([])

  // The two chats are copied in different ways: an ordinary one by the client, the main one by a
  // control request.
  for (const [chatId, title, answer] of [
    [garden, 'Flowers (fork)', 'Roses'],
    [main, 'Main chat (fork)', 'Hello'],
  ] as const) {
    const copy = await conversations.forkConversation(chatId)
    expect(copy).toMatchObject({ title, agentId })
    expect((await loadHistory(live, copy.id, 10)).rows.at(-1)).toMatchObject({ text: answer })
  }
  // Restoring and forking announce the chat; renaming and archiving don't, so the first title here
  // comes from the restore.
  expect(eventsOf('conversation.updated').map(({ conversation }) => conversation.title)).toEqual([
    'Flowers',
    'Flowers (fork)',
    'Main chat (fork)',
  ])
})

test('the main chat stays as it is', async () => {
  const { conversations, main } = await chatsFixture()
  await expect(conversations.renameConversation(main, 'x')).rejects.toThrow("The main chat can't be renamed.")
  await expect(conversations.archiveConversation(main)).rejects.toThrow("The main chat can't be archived.")
  await expect(conversations.restoreConversation(main)).rejects.toThrow('The main chat is never archived.')
})

test('what a recovery kept of older chats is listed apart, and can only be read', async () => {
  const { live, conversations, agentId, newChat } = await chatsFixture()
  const client = await live.connection.ensureClient()
  // The second part is created first, so the order expected below must come from the part numbers.
  // The last chat lacks the plain marker tag, and a tag with a suffix alone doesn't make it
  // history.
  const tagsOf: Record<string, string[]> = {
    [await newChat(agentId, 'Second')]: [
      'tallowmere-history-part:2',
      'tallowmere-history',
      'tallowmere-history-of:main',
    ],
    [await newChat(agentId, 'First')]: [
      'tallowmere-history',
      'tallowmere-history-of:main',
      'tallowmere-history-part:1',
      'tallowmere-history-span:2025-01-01T00:00:00Z/',
    ],
    [await newChat(agentId, 'Ordinary')]: ['tallowmere-history-of:main'],
  }
  // Tags come with a restored chat; nothing in the application sets them.
  const { list, retrieve } = client.conversations
  const tagged = <Chat extends { id: string }>(chat: Chat) => ({ ...chat, tags: tagsOf[chat.id] ?? null })
  vi.spyOn(client.conversations, 'list').mockImplementation(async query => (await list(query)).map(tagged))
  vi.spyOn(client.conversations, 'retrieve').mockImplementation(async id => tagged(await retrieve(id)))

  const volumes = await conversations.listHistory(agentId)
  expect(volumes.map(({ title, history }) => [title, history])).toEqual([
    ['First', { of: 'main', part: 1, firstAt: '2025-01-01T00:00:00Z', lastAt: null }],
    ['Second', { of: 'main', part: 2, firstAt: null, lastAt: null }],
  ])
  // Without the remembered summaries, the refusal can't rest on what the listing has just left
  // behind.
  live.conversations.clear()
  await expect(conversations.forkConversation(volumes[0]!.id)).rejects.toThrow(HISTORY_READ_ONLY)
})

test('of a long list only the newest page is read again for a while', async () => {
  const clock = new ManualClock(Date.now())
  const { live, conversations, agentId, newChat, titles } = await chatsFixture('local', { clock })
  // These are more chats than one page holds, which the first reading below confirms by asking for
  // a further page.
  for (let number = 0; number < 101; number++) await newChat(agentId, `${number}`)
  const client = await live.connection.ensureClient()
  await client.conversations.update(await newChat(agentId, 'Gone'), { archived: true })
  const listing = vi.spyOn(client.conversations, 'list')
  const read = async () => {
    listing.mockClear()
    const shown = new Set(await titles()).size
    // A request with `after` continues behind an earlier page, so one such call means that the
    // list was read beyond its newest page.
    return [shown, listing.mock.calls.some(([{ after }]) => after) ? 'all pages' : 'the newest page']
  }
  // The 101 titled chats and the main chat make 102; the archived one doesn't count.
  expect(await read()).toEqual([102, 'all pages'])
  await newChat(agentId, 'New')
  // The new chat comes from the newest page and the older ones from the remembered listing.
  expect(await read()).toEqual([103, 'the newest page'])
  // Exactly the limit has passed since the full reading, and a listing is used only while it is
  // younger than that.
  clock.advance(120_000)
  expect(await read()).toEqual([103, 'all pages'])
  // Renaming forgets the listings, so the next reading is a full one although no time has passed.
  await conversations.renameConversation(await newChat(agentId, 'x'), 'Renamed')
  expect(await read()).toEqual([104, 'all pages'])
})

test('a chat says which bot answers there until that is known to be over, also when only it is told again', async () => {
  const { live, settings, agentId, main, eventsOf } = await chatsFixture()
  // Until channels count as used, the routes aren't asked for at all.
  settings.markChannelsUsed()
  const routes = vi.fn<BotRoutes['inspectChannelRoutes']>()
  const conversations = plainConversations(live, undefined, routes)
  const channel = async () => (await conversations.listConversations(agentId))[0]!.channel
  routes.mockResolvedValue([{ conversationId: 'default', channelId: 'telegram' }] as ChannelRoute[])
  expect(await channel()).toBe('telegram')
  // A failed answer means that the channel can't be told, so the one known before has to stay.
  routes.mockRejectedValue(new Error('The channel service is starting.'))
  expect(await channel()).toBe('telegram')
  // Here only this chat's summary is made anew, without asking for routes, and it must not lose
  // the channel.
  await showNewest(live, main)
  expect(eventsOf('conversation.updated').at(-1)!.conversation.channel).toBe('telegram')
  // An empty answer is a certain one: no bot answers there now, and the channel goes.
  routes.mockResolvedValue([])
  expect(await channel()).toBeUndefined()
})

describe('a look into chats', () => {
  test("shows the newest words of each, on one line, and none of another companion's", async () => {
    const { live, agentId, main, newChat, newCompanion, say } = await chatsFixture()
    const [talk, empty] = [await newChat(agentId, 'Talk'), await newChat(agentId, 'Empty')]
    await say(main, `!say ${'word\\n'.repeat(100)}`)
    // Ten tool calls follow the words, so the preview has to look past them to find something
    // said.
    await say(talk, `!say Deep below\n${'!call WebSearch {} => x\n'.repeat(10)}`)
    // A notification and one more call add no words of their own, so "Deep below" remains the
    // newest text.
    await say(talk, '<task-notification>A helper has ended.</task-notification>\n!call WebSearch {} => x')
    const others = mainChatId(await newCompanion('Bo'))
    await say(others, '!say Secret')

    const previews = await listConversationPreviews(live, agentId, [talk, others, empty, main, 'missing'])
    // Previews come in the order asked for, without the other companion's chat, the empty one and
    // the unknown id. The 48 words with their spaces make 240 characters, 239 after trimming, and
    // the ellipsis brings the text back to 240.
    expect(previews).toMatchObject([
      { conversationId: talk, kind: 'assistant', text: 'Deep below', date: expect.any(String) },
      { conversationId: main, text: `${'word '.repeat(48).trim().slice(0, 239)}…` },
    ])
    // None, the same one twice, and six are each refused.
    for (const chats of [[], [main, main], ['1', '2', '3', '4', '5', '6']]) {
      await expect(listConversationPreviews(live, agentId, chats)).rejects.toThrow('between one and five unique')
    }
  })

  test('tells whether there is anything new, and through which channels people came', async () => {
    const { live, agentId, main, say } = await chatsFixture()
    expect([await latestMessageMark(live, main), await channelActivity(live, agentId)]).toEqual([null, {}])
    await say(main, '<channel-notification chat="1" source="Telegram">Hi</channel-notification>\n!say Hi')
    const mark = await latestMessageMark(live, main)
    expect(mark).toMatch(/^\S+@\d{4}-/)
    // The word `source` outside a notification tag must not count as a channel, though the message
    // still moves the mark.
    await say(main, 'source="discord" is only talked about\n!say Yes')
    expect(await latestMessageMark(live, main)).not.toBe(mark)
    // The tag said "Telegram" with a capital; the key is in lower case.
    expect(await channelActivity(live, agentId)).toEqual({ telegram: expect.stringMatching(/Z$/) })
    await say(
      main,
      '<channel-notification source="telegram" sender_name="Ana">\nLunch?\n</channel-notification>\n!pause 0',
    )
    // Whether or not a bot still answers there.
    const lunch = { kind: 'user', text: expect.stringMatching(/^Ana: Lunch\?/), isFromChannel: true }
    expect(await listConversationPreviews(live, agentId, [main])).toMatchObject([lunch])
    // What the companion sends through this tool counts as its words, just like a written answer.
    await say(main, '!call MessageChannel {"channel":"telegram","message":"Gladly!"} => Taken')
    const answer = { kind: 'assistant', text: 'Gladly!' }
    expect(await listConversationPreviews(live, agentId, [main])).toMatchObject([answer])
  })
})
