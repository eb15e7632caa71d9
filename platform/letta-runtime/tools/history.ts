// Searches what was said, in all chats of the companion.
import { comparable, wordsOf } from '../../../ground/search-words.ts'
import { searchedText } from '../store/message-search.ts'
import { record, string, type Tool, text } from './tool.ts'

const SHOWN = 500

export const historyTool: Tool = {
  name: 'conversation_search',
  description:
    'Searches everything that was ever said in your conversations. What has most of the words comes first, and the newest of it.',
  parameters: record({ query: string('Words to look for, or a question') }, ['query']),
  kind: 'look',
  async run(input, { store, agentId, onlyConversation }) {
    const query = text(input, 'query')
    const words = [...wordsOf(query), ...comparable(query).split(/\s+/)].filter(Boolean)
    const lines = (await store.searchMessages(agentId, query, 20, onlyConversation)).map(
      hit =>
        `${hit.date} ${hit.message_type.replace('_message', '')} (${hit.conversation_id}): ${excerpt(searchedText(hit), words)}`,
    )
    return lines.join('\n') || 'Nothing was found.'
  },
}

/** Of a long message, what stands around the first of the words. */
function excerpt(said: string, words: string[]): string {
  if (said.length <= SHOWN) return said
  const plain = comparable(said)
  const places = words.map(word => plain.indexOf(word)).filter(place => place >= 0)
  const start = Math.max(0, Math.min(...places, said.length - SHOWN) - SHOWN / 4)
  return `${start > 0 ? '…' : ''}${said.slice(start, start + SHOWN).toWellFormed()}${start + SHOWN < said.length ? '…' : ''}`
}
