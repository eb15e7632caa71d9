// What belongs to the composer of a chat, or of a companion's new chat, is kept under its composer key.
import type { Attachment } from '../../../bridge/records/chat.ts'
import type { ExecutionView } from '../../../bridge/records/execution.ts'
import type { SettingsView } from '../../../bridge/records/settings.ts'
import { type AppState, EMPTY_CHAT, type QueuedMessage } from '../state.ts'
import { without } from '../unread.ts'

const NEW_CHAT = 'new'

export const newChatKey = (agentId: string | null) => `${NEW_CHAT}:${agentId ?? ''}`

export const composerKey = ({ activeId, agentId }: Pick<AppState, 'activeId' | 'agentId'>) =>
  activeId ?? newChatKey(agentId)

export const isNewChatKey = (key: string) => key === NEW_CHAT || key.startsWith(`${NEW_CHAT}:`)

/** The computer that a Ruror Oviva connection runs its turns on, when one is chosen. */
export const executionDeviceId = (settings: SettingsView | null) =>
  settings?.backend === 'cloud' ? (settings.executionComputer?.deviceId ?? null) : null

/** Two equal texts mean that a message would run in the same place. */
const executionIdentity = (execution: ExecutionView | undefined) =>
  JSON.stringify([
    execution?.selected ?? null,
    execution?.observed?.kind ?? null,
    execution?.observed?.deviceId ?? null,
    execution?.status === 'blocked',
    execution?.followsOwner === true,
    execution?.requiresDestination === true,
  ])

export interface ComposerSnapshot {
  epoch: number
  agentId: string | null
  activeId: string | null
  deviceId: string | null
  execution: string
  draft: string | undefined
  attachments: Attachment[] | undefined
  cwd: string | undefined
  model: string | undefined
}

export function composerSnapshot(state: AppState): ComposerSnapshot {
  const key = composerKey(state)
  return {
    epoch: state.backendEpoch,
    agentId: state.agentId,
    activeId: state.activeId,
    deviceId: executionDeviceId(state.settings),
    execution: executionIdentity(state.chats[key]?.execution),
    draft: state.drafts[key],
    attachments: state.attachments[key],
    cwd: state.cwdOverrides[key],
    model: state.modelOverrides[key],
  }
}

/** Whether a message would still be the one, and go where it would have gone, when the snapshot was taken. */
export function composerMatches(state: AppState, snapshot: ComposerSnapshot): boolean {
  const chat = state.chats[composerKey(state)] ?? EMPTY_CHAT
  if (state.connection?.status !== 'ready' || chat.executionSaving) return false
  const now = composerSnapshot(state)
  return (Object.keys(now) as (keyof ComposerSnapshot)[]).every(part => now[part] === snapshot[part])
}

/** The folder of a chat, or of a companion's new one; empty while a server of the person's own hasn't told its own. */
export function folderOf({ conversations, settings }: AppState, key: string): string {
  const known = conversations.find(({ id }) => id === key)?.cwd
  if (settings?.backend === 'remote') return known ?? ''
  return known ?? settings?.recentCwds[0] ?? settings?.defaultCwd ?? ''
}

/** The folder in which a composer's next message works. */
export const selectCwd = (state: AppState, key: string): string =>
  (state.settings?.backend !== 'remote' && state.cwdOverrides[key]) || folderOf(state, key)

export const clearComposer = (state: AppState, key: string): Partial<AppState> => ({
  drafts: without(state.drafts, [key]),
  draftIds: without(state.draftIds, [key]),
  attachments: without(state.attachments, [key]),
  cwdOverrides: without(state.cwdOverrides, [key]),
  modelOverrides: without(state.modelOverrides, [key]),
})

/** Puts a message back into the composer that it came from, before what was written since. */
export const backToComposer = (
  { drafts, attachments }: Pick<AppState, 'drafts' | 'attachments'>,
  key: string,
  message: Pick<QueuedMessage, 'text' | 'attachments'>,
): Pick<AppState, 'drafts' | 'attachments'> => ({
  drafts: { ...drafts, [key]: [message.text, drafts[key]].filter(Boolean).join('\n\n') },
  attachments: { ...attachments, [key]: [...message.attachments, ...(attachments[key] ?? [])] },
})

/** What was written while a new chat was being made goes along into it, unless something stands there already. */
export function carryNewChatComposer(state: AppState, from: string, to: string): Partial<AppState> {
  const { drafts, attachments } = state
  const draft = drafts[to] ? undefined : drafts[from]
  const files = attachments[to]?.length ? undefined : attachments[from]
  return {
    ...(draft && { drafts: { ...without(drafts, [from]), [to]: draft } }),
    ...(files?.length && { attachments: { ...without(attachments, [from]), [to]: files } }),
  }
}
