// A person who writes in a chat, for tests of what becomes of their messages.
import type { NotSubmittedReply } from '../../bridge/records/chat.ts'
import type { SendMessageInput } from '../../bridge/requests/chat.ts'
import { type Replies, sampleAgent, sampleChat, sampleExecution } from './scripted-bridge.ts'
import { settled, startedStore } from './scripted-store.ts'
import type { ChatState } from './state.ts'

/**
 * Also the state that connection('back') announces below, so tests can compare with the same
 * value.
 */
export const ready = { status: 'ready', backend: 'local', detail: 'This computer', providers: false } as const

/** The reply for a message that provably never left. */
export const refusal =
  (reason?: NotSubmittedReply['reason'], change: Partial<NotSubmittedReply> = {}) =>
  ({ otid, conversationId }: SendMessageInput): NotSubmittedReply => ({
    kind: 'not-submitted',
    clientMessageId: otid,
    conversationId,
    error: 'Not now.',
    ...(reason && { reason }),
    ...change,
  })

/** Anna's chat "c1" is open, and takes what it is sent; a new chat is called "c2". */
export async function chatting(replies: Replies = {}) {
  // The given replies are spread last, so a test can replace any default. A message without a
  // conversation id is answered with a new chat "c2", and only "anna" has chats.
  const scripted = await startedStore({
    listAgents: () => [sampleAgent('anna'), sampleAgent('bert')],
    listConversations: agentId =>
      agentId === 'anna' ? [sampleChat('main:anna', { main: true }), sampleChat('c1')] : [],
    sendMessage: ({ agentId, conversationId }) => sampleChat(conversationId ?? 'c2', { agentId }),
    stopTurn: () => undefined,
    ...replies,
  })
  const { get, store, emit, calls } = scripted
  // Opening starts loads that aren't awaited, so they are left to settle before the test takes
  // over.
  get().openChat('c1')
  await settled()
  // Reads the store at each call, so the record is the present one and not a copy from the start.
  const chat = (id = 'c1') => get().chats[id]!
  return {
    ...scripted,
    chat,
    // Lays fields over a record directly, for states that would be long to reach through events.
    change: (fields: Partial<ChatState>, id = 'c1') =>
      store.setState(({ chats }) => ({ chats: { ...chats, [id]: { ...chats[id]!, ...fields } } })),
    async write(...texts: string[]) {
      // No text waits for the one before it, so with several texts the later ones are sent while
      // the first may still be under way.
      for (const text of texts) {
        get().setDraft(text)
        void get().send(text)
      }
      await settled()
    },
    async finish(error?: string, id = 'c1') {
      // The error field is left out altogether when none is given, as in a turn that ended well.
      emit({ type: 'turn.finished', conversationId: id, ...(error && { error }) })
      await settled()
    },
    async execution(change: Parameters<typeof sampleExecution>[1], id = 'c1') {
      // Revision 9 is only the default; a change that names its own revision overrides it.
      emit({ type: 'conversation.execution', state: sampleExecution(id, { revision: 9, ...change }) })
      await settled()
    },
    async connection(status: 'lost' | 'back') {
      // A lost connection is announced as "connecting", since that is the state in which the store
      // has to wait.
      emit({ type: 'connection', state: status === 'back' ? ready : { status: 'connecting', backend: 'local' } })
      await settled()
    },
    /** The texts that went out, and where to. */
    sent: () => calls('sendMessage').map(([{ conversationId, text }]) => `${conversationId}: ${text}`),
    // A chat without a record counts as having nothing waiting.
    waiting: (id = 'c1') => (get().chats[id]?.queue ?? []).map(({ text }) => text),
  }
}
