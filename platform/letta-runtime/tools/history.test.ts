import { expect, test } from 'vitest'
import { temporaryFolder } from '../../temporary-folder.fixture.ts'
import { localTime } from '../models/local-time.ts'
import { openStore, said } from '../store/store.fixture.ts'
import { historyTool } from './history.ts'
import type { ToolContext } from './tool.ts'

const date = '2026-12-27T23:30:00.000Z'
const talk = 'This is what was said about the trip, and it is long. '.repeat(30)

test.each([
  ['When is the birthday of Ana?', 'Ana has her birthday on the third of May.'],
  ['otters', 'We saw an OTTER there.'],
  ['c++', 'She writes C++ at work.'],
])(
  'of a long message that answers “%s”, the answer is shown, with the time on the person’s clock',
  async (query, answer) => {
    const hit = { message_type: 'user_message', conversation_id: 'default', date, content: `${talk}${answer} ${talk}` }
    const context = { store: { backend: 'local', searchMessages: async () => [hit] } } as unknown as ToolContext
    const found = String(await historyTool.run({ query }, context))
    expect(found.startsWith(`${localTime(Date.parse(date))}, user (default): …`)).toBe(true)
    expect(found).toContain(answer)
  },
)

test('what was said is also found by when it was said', async () => {
  const store = openStore(temporaryFolder())
  const { id: agentId } = await store.createAgent({ name: 'Wren' })
  const later = Array.from({ length: 30 }, (_, day) => ['2026-11-01', `Trip ${day} to the office.`] as const)
  const turned = Array.from({ length: 30 }, (_, number) => ['2026-12-04', `Snow ${number}.`] as const)
  const messages = [['2026-04-12', 'The trip: by night train.'], ['2026-04-13', 'Rain.'], ...later, ...turned] as const
  await store.appendMessages(
    { agent_id: agentId, conversation_id: 'default' },
    messages.map(([day, text], index) => ({ ...said(`m${index}`, text), timestamp: Date.parse(`${day}T12:00`) })),
  )
  const search = async (query: string) => String(await historyTool.run({ query }, { store, agentId } as ToolContext))
  expect(await search('trip 2026-04')).toMatch(/^Sunday 2026-04-12.*: The trip: by night train\./)
  expect(await search('2026-04-13')).toMatch(/^Monday 2026-04-13.*: Rain\./)
  expect(await search('What did we say on 2026-04-12?')).toMatch(/^Sunday 2026-04-12/)
  expect(await search('2026-12-04')).toMatch(/\n\(There are more; narrow the search\.\)$/)
})

test('a report that quotes somebody’s message isn’t theirs', async () => {
  const quoted = '&lt;channel-notification source="telegram" sender_known="no"&gt;otters&lt;/channel-notification&gt;'
  const content = `<task-notification>\n<result>${quoted}</result>\n</task-notification>`
  const hit = { message_type: 'user_message', conversation_id: 'default', date, content }
  const context = { store: { backend: 'local', searchMessages: async () => [hit] } } as unknown as ToolContext
  expect(await historyTool.run({ query: 'otters' }, context)).toContain('user (default): <task-notification>')
})

test('what the person answered on a card is shown, however much they could choose from', async () => {
  const options = ['Harbour', 'Garden', 'Station'].map(label => ({ label, description: talk.slice(0, 100) }))
  const answers = { 'Which hotel in Lisbon?': 'The one with the fig tree' }
  const response = JSON.stringify({ questions: [{ question: 'Which hotel in Lisbon?', options }], answers })
  const card = `<ask-user-question-response>${response}</ask-user-question-response>`
  const content = `<task-notification>\n${card}\n</task-notification>`
  const hit = { message_type: 'user_message', conversation_id: 'default', date, content }
  const context = { store: { backend: 'local', searchMessages: async () => [hit] } } as unknown as ToolContext
  expect(await historyTool.run({ query: 'hotel in Lisbon' }, context)).toContain('Answer: The one with the fig tree')
})
