// What every tool of the runtime has: a description for the model, the kind of thing it does, and the doing.
import type { ExternalTool } from '../protocol/requests.ts'
import type { ImagePart, Memory, Store, TextPart } from '../store/store.ts'
import type { Room } from '../stranger-mark.ts'
import type { HiddenSecrets } from './hidden-secrets.ts'
import type { SeenFiles } from './seen-files.ts'

export interface ToolResult {
  content: (TextPart | ImagePart)[]
  isError?: boolean
}

/** What a call may touch; the permission mode goes by it. */
export type ToolKind = 'look' | 'memory' | 'edit' | 'run' | 'client'

export interface ToolContext {
  agentId: string
  conversationId: string
  store: Store
  memory: Memory
  /** The chat's working folder. */
  cwd: string
  /** The runtime's own state, with the keys of providers in it. */
  stateFolder: string
  /** Of the skills that the person has given to all companions. */
  skillFolders: string[]
  /** The work began with a message from Telegram or Discord, which anybody may have written. */
  forGuest?: boolean
  /**
   * Set when somebody wrote it whom the person neither allowed nor approved: the one conversation that this work may
   * search and whose files it may read. The memory is closed to it.
   */
  onlyConversation?: string | undefined
  /** Where that is the person's main chat: the chat on Telegram or Discord of which alone it may learn. */
  onlyRoom?: Room | undefined
  secrets(): Promise<HiddenSecrets>
  /** Nothing that strangers said is found. */
  withoutStrangers?: boolean | undefined
  /** This work has read what strangers wrote. */
  heardStrangers?: boolean
  /** The files that the companion has read in this chat. */
  seen: SeenFiles
  /**
   * Whether the whole note stands in what its model is always told, and nothing of it among the messages: that may be older,
   * and models go by what they read last.
   */
  isOnlyInPrompt(path: string, text: string): Promise<boolean>
  /** The notes that somebody has changed since its model was told of them. */
  changedNotes(): Promise<string[]>
  /** How much its model reads at most, in tokens. */
  window: number
  callId: string
  signal: AbortSignal
  /** Set by a tool that takes long: what is to be kept of its result when it is stopped. */
  soFar?: () => Promise<string>
  /** Begins the messages of memory commits; mostly empty. */
  commitPrefix: string
}

export type Input = Record<string, unknown>

export interface Tool {
  name: string
  description: string
  parameters: Record<string, unknown>
  kind: ToolKind
  /** Of somebody else's tool. */
  changesFiles?: ExternalTool['changesFiles'] | undefined
  folders?: string[] | undefined
  /** Its owner would allow every call by itself. */
  needsNoPermission?: boolean | undefined
  /** The client on whose computer it runs. Others who use the server may not allow it. */
  lentBy?: string | undefined
  leaves?: ExternalTool['leaves'] | undefined
  /** Its results are what a model says. */
  asksModel?: boolean
  /** Arguments that don't change what it does. */
  besides?: string[]
  /**
   * The one file or folder that a call is about, from the working folder. Whether it may go there unasked is judged by this
   * alone: without it, "look" and "edit" pass for work in the companion's own places. A tool that reaches two places, as one
   * that moves files, is of the kind "run" and has none.
   */
  path?(input: Input): string
  /** What the person is asked about, where the tool's name and its input wouldn't tell them. */
  titleFor?(input: Input, context: ToolContext): Promise<string | undefined>
  /** What may be allowed for good when it asks: calls of this tool with the same key. */
  permissionKey?(input: Input): { key: string; text: string }
  /** Of a message: the chat that gets it, however the call names it; undefined when that isn't known. */
  leadsTo?(input: Input, context: ToolContext): Promise<string | undefined>
  run(input: Input, context: ToolContext): Promise<ToolResult | string>
}

export const record = (properties: Record<string, unknown>, required: string[] = []) => ({
  type: 'object',
  properties,
  required,
})

export const string = (description: string) => ({ type: 'string', description })

/** A text argument; a missing one fails with a sentence that the model can act on. */
export function text(input: Input, ...keys: string[]): string {
  for (const key of keys) if (typeof input[key] === 'string') return input[key]
  throw new Error(`The argument "${keys[0]}" is missing or no text.`)
}

export const optional = (input: Input, key: string) => (typeof input[key] === 'string' ? input[key] : undefined)

/** Some models write the word in place of the value. */
export const flag = (input: Input, key: string) => input[key] === true || input[key] === 'true'
