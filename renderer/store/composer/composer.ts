// What belongs to the composer of a chat, or of a companion's new chat, is kept under its composer key.
import type { Attachment } from '../../../bridge/records/chat.ts'
import type { ExecutionView } from '../../../bridge/records/execution.ts'
import type { SettingsView } from '../../../bridge/records/settings.ts'
import { pickedModel } from '../model-choice.ts'
import type { UnsentMessage } from '../rows/rows.ts'
import { type AppState, EMPTY_CHAT } from '../state.ts'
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

export const clearComposer = (state: AppState, ...keys: string[]) => ({
  drafts: without(state.drafts, keys),
  draftIds: without(state.draftIds, keys),
  attachments: without(state.attachments, keys),
  cwdOverrides: without(state.cwdOverrides, keys),
  modelOverrides: without(state.modelOverrides, keys),
})

/** Puts a message back into the composer that it came from, before what was written since; what was picked since holds. */
export function backToComposer(state: AppState, key: string, message: UnsentMessage): Partial<AppState> {
  const { drafts, attachments, cwdOverrides, modelOverrides } = state
  const { text, cwd } = message
  const model = pickedModel(state, key, message)
  return {
    drafts: { ...drafts, [key]: [text, drafts[key]].filter(Boolean).join('\n\n') },
    attachments: { ...attachments, [key]: [...message.attachments, ...(attachments[key] ?? [])] },
    ...(cwd !== undefined && { cwdOverrides: { [key]: cwd, ...cwdOverrides } }),
    ...(model && { modelOverrides: { [key]: model, ...modelOverrides } }),
  }
}

/** What was written and picked while a new chat was being made goes along into it, unless something stands there already. */
export function carryNewChatComposer(state: AppState, from: string, to: string): Partial<AppState> {
  const carried = <Value extends { length: number }>(record: Record<string, Value>) => {
    const value = record[from]
    return value?.length && !record[to]?.length ? { ...without(record, [from]), [to]: value } : record
  }
  return {
    drafts: carried(state.drafts),
    attachments: carried(state.attachments),
    cwdOverrides: carried(state.cwdOverrides),
    modelOverrides: carried(state.modelOverrides),
  }
}
