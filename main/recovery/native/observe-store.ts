// Asks a runtime what it finds of one companion.
import type { ExpectedConversation } from '../../backup/native/inspect-archive.ts'
import { NATIVE_RUNTIME_VERSION } from '../../backup/native/native-archive.ts'
import { type Fields, filledText, recordOf, refuse, textList } from '../../backup/native/native-rules.ts'
import type { NativeObservation, ObservedConversation } from './compare-observation.ts'

const CHATS_A_PAGE = 100
/**
 * Large enough to bring a usual chat in one reply; the loop over pages is for when the runtime
 * gives less.
 */
const READBACK_PAGE = 1_000_000
const MAX_PAGES = 1000

/** Gives the reply to a request that succeeded. */
export type Ask = (type: string, body: Fields) => Promise<Fields>

type Written = Pick<ExpectedConversation, 'id' | 'messageIds'>

interface Subject {
  agentId: string
  expectedConversations: Written[]
}

/** What the thread that does it is given. */
export interface ObservationOrder {
  url: string
  authToken: string
  /** For each request. */
  timeoutMs: number
  subject: Subject
}

/**
 * Asks for the agent, then its chats, then the messages of one chat after another. Replies that
 * are malformed or belong to another companion are refused here; whether the content agrees is
 * left to `compareObservation`.
 */
export async function observeStore(ask: Ask, input: Subject): Promise<NativeObservation> {
  const { agentId } = input
  const expected = new Map(input.expectedConversations.map(chat => [chat.id, chat]))
  const agent = recordOf((await ask('agent_retrieve', { agent_id: agentId })).agent, 'native agent')
  if (agent.id !== agentId) refuse('native agent identity mismatch')
  const listed = await listConversations(ask, agentId)
  // The main chat gets no record from the listing. One is made up for it here from the agent's own
  // active ids, so that the loop below can treat it like the others.
  if (expected.has('default')) {
    const in_context_message_ids = agent.in_context_message_ids ?? agent.message_ids
    listed.push({ id: 'default', agent_id: agentId, in_context_message_ids })
  }
  const conversations: ObservedConversation[] = []
  for (const record of listed) {
    const id = filledText(record.id, 'native conversation ID')
    if (record.agent_id !== agentId) refuse('native runtime returned foreign conversation')
    // Only a chat too many is refused here. One too few is simply absent from the result, and the
    // comparison reports it.
    const written = expected.get(id) ?? refuse('native runtime returned unexpected conversation')
    conversations.push(observed(written, record, await listMessages(ask, agentId, id)))
  }
  return { runtimeVersion: NATIVE_RUNTIME_VERSION, agentId, conversations }
}

async function listConversations(ask: Ask, agent_id: string): Promise<Fields[]> {
  const listed: Fields[] = []
  const earlier = new Set<unknown>()
  for (let after: string | undefined; ; ) {
    const query = { agent_id, include_hidden: true, archive_status: 'all', limit: CHATS_A_PAGE, after }
    const { conversations } = await ask('conversation_list', { query })
    if (!Array.isArray(conversations)) refuse('invalid native conversation page')
    const page = conversations.map(item => recordOf(item, 'native conversation'))
    listed.push(...page)
    // A short page is the last: 250 chats take pages of 100, 100 and 50, while 200 take a third,
    // empty one. Past this line the page is full, so it has a last item.
    if (page.length < CHATS_A_PAGE) return listed
    after = filledText(page.at(-1)!.id, 'conversation cursor')
    // Must come before this page's ids are added, since the cursor is one of them and would always
    // be found.
    if (earlier.has(after)) refuse('native conversation pagination stalled')
    for (const { id } of page) earlier.add(id)
  }
}

/** By their ids, each once. */
async function listMessages(ask: Ask, agent_id: string, conversation_id: string): Promise<Map<string, Fields>> {
  const found = new Map<string, Fields>()
  let before: string | undefined
  for (let page = 0; page < MAX_PAGES; page++) {
    const query = { agent_id, order: 'desc', limit: READBACK_PAGE, before }
    const { messages, has_more, next_before } = await ask('conversation_messages_list', { conversation_id, query })
    if (!Array.isArray(messages)) refuse('invalid native messages page')
    const known = found.size
    for (const item of messages) {
      const message = recordOf(item, 'native projected message')
      const id = filledText(message.id, 'native message ID')
      if (!found.has(id)) found.set(id, message)
    }
    // A page that brought nothing new ends the search whatever `has_more` says. A short page ends
    // it too, unless the runtime says that there is more.
    if (found.size === known || (messages.length < READBACK_PAGE && has_more !== true)) break
    const next = filledText(next_before, 'message cursor')
    // The same cursor again would fetch the same page.
    if (next === before) break
    before = next
  }
  return found
}

function observed(written: Written, record: Fields, messages: Map<string, Fields>): ObservedConversation {
  const storedId = storedIds(written.messageIds)
  // A set, because several listed parts can lead back to one stored message, which must count
  // once.
  const messageIds = new Set<string>()
  const compactions: ObservedConversation['compactions'] = []
  for (const [id, { message_type, summary }] of messages) {
    const messageId = storedId(id)
    messageIds.add(messageId)
    if (message_type !== 'summary_message') continue
    if (typeof summary !== 'string') refuse('invalid native summary')
    compactions.push({ messageId: filledText(messageId, 'summary ID'), summary })
  }
  const inContextMessageIds = textList(record.in_context_message_ids, 'native active IDs')
  return { id: written.id, inContextMessageIds, messageIds: [...messageIds], compactions }
}

/** A message of several parts is listed as several: under its id, or that with ":" and more. The first that fits counts. */
function storedIds(written: string[]): (listedId: string) => string {
  const positions = new Map(written.map((id, position) => [id, position]))
  return listedId => {
    // `written.length` means that nothing fits: no entry is there, so the listed id is returned as
    // it is and shows up as unknown in the comparison.
    let first = positions.get(listedId) ?? written.length
    // Tries every beginning that ends before a colon. With `a` and `a:b` written, `a:b:1` first
    // finds `a` at 0 and then `a:b` at 1; the smaller position wins, so it counts as `a`.
    for (let colon = listedId.indexOf(':'); colon >= 0; colon = listedId.indexOf(':', colon + 1)) {
      first = Math.min(first, positions.get(listedId.slice(0, colon)) ?? first)
    }
    return written[first] ?? listedId
  }
}
