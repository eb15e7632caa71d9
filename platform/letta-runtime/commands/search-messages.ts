// "messages search": everything that was ever said in an agent's chats, as one JSON list.
import type { CommandLine } from '../command-line.ts'
import { accountAccess, connectionOf, openStore } from '../open-store.ts'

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
  await new Promise(written => process.stdout.write(`${JSON.stringify(hits)}\n`, written))
  await store.close()
}
