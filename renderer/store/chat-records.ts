import { type AppState, type ChatState, EMPTY_CHAT } from './state.ts'

type Patch = Partial<ChatState> | ((chat: ChatState) => Partial<ChatState>)

/** The change that lays a patch over one chat's record; nothing when it changes nothing. */
export function patchChat(state: AppState, key: string, patch: Patch): Partial<AppState> {
  const known = state.chats[key]
  const chat = known ?? EMPTY_CHAT
  const fields = typeof patch === 'function' ? patch(chat) : patch
  if (known && sameFields(known, fields)) return {}
  return { chats: { ...state.chats, [key]: { ...chat, ...fields } } }
}

/** Lays a patch over every chat that has a record. */
export const patchChats = (state: AppState, patch: (chat: ChatState, key: string) => Partial<ChatState>) =>
  Object.fromEntries(Object.entries(state.chats).map(([key, chat]) => [key, { ...chat, ...patch(chat, key) }]))

const sameFields = (chat: ChatState, fields: Partial<ChatState>) =>
  (Object.keys(fields) as (keyof ChatState)[]).every(field => Object.is(chat[field], fields[field]))
