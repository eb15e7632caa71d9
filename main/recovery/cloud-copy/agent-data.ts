// Everything that Ruror Oviva tells of a companion, its repositories' contents aside.
import type { RestClient } from '#letta-client'
import { captureRequestError, comparableExport } from '../../backup/cloud/agent-file-export.ts'
import { inThreadWhenLarge } from '../../backup/cloud/agent-file-thread.ts'
import { cloudAgents } from '../../backup/cloud/cloud-rest.ts'
import { agentAddress } from './cloud-service.ts'

/**
 * Also tells the end of a list: a page with fewer entries is the last.
 */
const PAGE = 100
const MAX_MESSAGES = 100_000
const MAX_CONVERSATIONS = 5000

type Listed = { id: string }

/**
 * Reads one thing after the other, so a change in between can give a mixed picture. The main chat
 * comes first because its length sets the limit for the others.
 */
export async function readAgentData(rest: RestClient, agentId: string) {
  const address = agentAddress(agentId)
  const configuration = await rest.request('GET', address)
  const attachments = await rest.request('GET', `${address}/repositories`)
  const messages = await everyMessage(rest, `${address}/messages`, MAX_MESSAGES)
  const conversations: object[] = []
  for await (const chat of everyConversation(rest, agentId)) {
    const path = `/v1/conversations/${encodeURIComponent(chat.id)}/messages`
    // The main chat's records are taken off the limit: after 40,000 of them each further
    // conversation may have 60,000.
    const own = await everyMessage(rest, path, MAX_MESSAGES - messages.length)
    conversations.push({ configuration: chat, context: await exportedContext(rest, agentId, chat.id), messages: own })
  }
  return { configuration, attachments, context: await exportedContext(rest, agentId), messages, conversations }
}

/**
 * One message is several records with one id, and `after` leaves out all of them. A full page may end inside a
 * message, so its last one is asked for again.
 */
async function everyMessage(rest: RestClient, path: string, limit: number): Promise<Listed[]> {
  const records: Listed[] = []
  for (;;) {
    // The first request has no `after`, as nothing has been kept yet.
    const query = { limit: PAGE, order: 'asc', after: records.at(-1)?.id }
    const page = await rest.request<Listed[]>('GET', path, { query })
    if (page.length === 0) return records
    // If records 98 to 100 of a full page share an id, the first 97 are kept. The next page starts
    // after the 97th and brings that message whole.
    const whole = page.length < PAGE ? page : page.slice(0, page.findLastIndex(({ id }) => id !== page.at(-1)!.id) + 1)
    // All 100 records have one id, so nothing can be kept. Going on would ask for the same page
    // again without end.
    if (whole.length === 0) throw new Error('Recovery readback met a message with more parts than a page holds')
    // `push` returns the new length, so exactly `limit` records still pass.
    if (records.push(...whole) > limit) throw new Error('Recovery readback exceeds message limit')
  }
}

async function* everyConversation(rest: RestClient, agent_id: string): AsyncGenerator<Listed> {
  // An id that comes twice means that the cursor does not advance. The set's size also serves as
  // the count.
  const seen = new Set<string>()
  for (let after: string | undefined; ; ) {
    const query = { agent_id, archive_status: 'all', order: 'asc', order_by: 'created_at', limit: PAGE, after }
    const page = await rest.request<Listed[]>('GET', '/v1/conversations', { query })
    for (const chat of page) {
      if (seen.has(chat.id) || seen.add(chat.id).size > MAX_CONVERSATIONS) {
        throw new Error('Recovery readback conversation pagination is incomplete')
      }
      yield chat
    }
    // After exactly 100 conversations one more request follows. Its empty page ends here, before
    // `at(-1)` would find nothing.
    if (page.length < PAGE) return
    after = page.at(-1)!.id
  }
}

/** As the bytes of its canonical JSON; null from a service that has no exports. */
async function exportedContext(rest: RestClient, agentId: string, conversationId?: string): Promise<Uint8Array | null> {
  let answer: unknown
  try {
    answer = await cloudAgents(rest).exportFile(agentId, conversationId, { unparsed: true })
  } catch (error) {
    // Just a missing export feature becomes null. An unknown companion or a failing service still
    // ends the reading.
    if (captureRequestError(error).category === 'unsupported') return null
    throw error
  }
  return (await inThreadWhenLarge('comparableExport', comparableExport, answer)).bytes
}
