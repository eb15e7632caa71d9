// "messages search": everything that was ever said in an agent's chats, as one JSON list.
import { matchFor } from '../../../ground/search-words.ts'
import type { CommandLine } from '../command-line.ts'
import { accountAccess, connectionOf, openStore } from '../open-store.ts'
import { isSaid } from '../store/message-records.ts'
import { searchedText } from '../store/message-search.ts'
import type { SearchHit } from '../store/store.ts'

export async function searchMessages({ backend, options }: CommandLine, env: NodeJS.ProcessEnv): Promise<void> {
  const { agent, query } = options
  if (!agent || !query)
    throw new Error('Usage: letta.js messages search --query <text> --agent <id> [--limit <number>]')
  const log = (line: string) => console.error(line)
  const store = openStore({
    account: accountAccess(backend, env),
    env,
    owner: false,
    connection: connectionOf(env),
    log,
  })
  const hits = await store.searchMessages(agent, query, Number(options.limit) || 30)
  // A person who sees what was said has found it; what only comes near would be in the way. A thought of it isn't enough:
  // they may not see those.
  const { isWhole } = matchFor(query)
  const whole = hits.filter(hit => isWhole(searchedText(hit)))
  const found = (whole.some(isSaid) ? whole : hits).map(withoutPictures)
  await new Promise(written => process.stdout.write(`${JSON.stringify(found)}\n`, written))
  await store.close()
}

/** Whoever reads the list takes only so much of it, and shows the words. */
const withoutPictures = (hit: SearchHit): SearchHit =>
  Array.isArray(hit.content) ? { ...hit, content: hit.content.filter(({ type }) => type === 'text') } : hit
