// Finds what was said in any of a companion's chats, with the search of the Letta command-line program.
import { execFile } from 'node:child_process'
import { mainChatId } from '../../../bridge/chat/main-chat.ts'
import { messageWords, withChannelWords } from '../../../bridge/chat/message-markup.ts'
import type { MessageSearchResult } from '../../../bridge/requests/chat.ts'
import { withoutDelivery } from '../../../ground/marks/schedule-message.ts'
import { withoutReminders } from '../../../ground/marks/system-reminders.ts'
import type { Live } from '../../live/live.ts'
import type { LettaProgram } from '../../runtime/letta-program.ts'
import type { Settings } from '../../settings/settings-store.ts'
import type { LettaSignIn } from '../../settings/sign-in/letta-sign-in.ts'
import { contentText } from './message-pages.ts'

const RESULTS = '30'
const LIMIT_MS = 60_000
const MAX_OUTPUT = 20 * 1024 * 1024

export interface SearchServices {
  live: Live
  settings: Settings
  lettaSignIn: Pick<LettaSignIn, 'cloudAuth'>
  program: LettaProgram
}

type Hit = Record<string, unknown>

export async function searchMessages(
  services: SearchServices,
  agentId: string,
  query: string,
): Promise<MessageSearchResult[]> {
  if (services.settings.getConnectionConfig().backend !== 'remote') return search(services, agentId, query)
  // The program reads this computer's store, which seldom knows the companions of that server.
  const results = await search(services, agentId, query).catch(() => [])
  if (results.length === 0) throw new Error("Messages on your own server can't be searched from here.")
  return results
}

async function search(services: SearchServices, agentId: string, query: string): Promise<MessageSearchResult[]> {
  const command = ['messages', 'search', '--query', query, '--agent', agentId, '--limit', RESULTS]
  const output = await runCli(services, command)
  const start = output.indexOf('[')
  const hits: Hit[] = start === -1 ? [] : JSON.parse(output.slice(start))
  // A thought that the chat doesn't show can't be led to.
  const { showReasoning } = services.settings.getSettings()
  return hits
    .map(hit => resultOf(hit, agentId))
    .filter(({ text, role }) => text !== '' && (showReasoning || role !== 'reasoning'))
}

function resultOf(hit: Hit, agentId: string): MessageSearchResult {
  const { conversation_id: chat, message_type: type } = hit
  const text = withoutReminders(contentText(hit.content ?? hit.reasoning ?? hit.text)).trim()
  return {
    messageId: String(hit.message_id ?? hit.id ?? ''),
    conversationId: typeof chat === 'string' && chat !== '' && chat !== 'default' ? chat : mainChatId(agentId),
    role: String(type ?? '').replace(/_message$/, ''),
    text: type === 'user_message' ? messageWords(withoutDelivery(text)) : withChannelWords(text),
    date: [hit.created_at, hit.date].find(date => typeof date === 'string') ?? null,
  }
}

/** Gives what the program prints; fails with its last words. */
async function runCli({ live, settings, lettaSignIn, program }: SearchServices, args: string[]): Promise<string> {
  // The program goes with the connection, so that it doesn't outlive a quit.
  const { signal } = live.connectionLifetime(live.control.controlGeneration())
  const isCloud = settings.getConnectionConfig().backend === 'cloud'
  const access: Record<string, string> = {}
  if (isCloud) {
    const { baseUrl, token } = await lettaSignIn.cloudAuth()
    Object.assign(access, { LETTA_API_KEY: token, LETTA_BASE_URL: baseUrl })
  }
  const command = [program.resolveLettaCli(), '--backend', isCloud ? 'api' : 'local', ...args]
  const options = {
    env: program.runtimeChildEnv(access),
    timeout: LIMIT_MS,
    signal,
    // It only reads, so nothing is lost, and it can't refuse.
    killSignal: 'SIGKILL',
    maxBuffer: MAX_OUTPUT,
    windowsHide: true,
  } as const
  return new Promise((resolve, reject) => {
    execFile(program.executable, command, options, (failure, stdout, stderr) => {
      if (!failure) resolve(stdout)
      else if (signal.aborted) reject(new Error('The connection ended during the search. Try again.'))
      else reject(new Error(stderr.trim().split('\n').at(-1) || failure.message))
    })
  })
}
