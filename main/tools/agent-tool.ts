import type { ClientTool, ClientToolResult } from '#letta-client'

/** A tool that the application gives to a companion for a reply. It runs here, not on the runtime's computer. */
export type AgentTool = ClientTool

export const textResult = (text: string): ClientToolResult => ({ content: [{ type: 'text', text }] })

/** A failure is told to the companion, so that it can go on. */
export const errorResult = (text: string): ClientToolResult => ({ ...textResult(text), isError: true })

/** `known`: the earlier ones that the companion had before it, with their whole results. Absent: nobody knows. */
export interface ToolCall {
  id: string
  known?: string[] | undefined
}

/** For a tool whose work gives a text or fails with a sentence. */
export const answered =
  (
    work: (args: Record<string, unknown>, signal: AbortSignal | undefined, call: ToolCall) => Promise<string>,
  ): AgentTool['execute'] =>
  (id, args, signal, known) =>
    work(args ?? {}, signal, { id, known }).then(textResult, error => errorResult(error.message))

/** A model may leave an argument out, or send a number or a record for a text. */
export function textArgument(value: unknown): string {
  if (value === undefined || value === null) return ''
  return typeof value === 'string' ? value : JSON.stringify(value)
}

/** The reply for which tools are made. */
export interface ToolOccasion {
  agentId: string
  conversationId: string
  /** True until the reply's session is closed, or its runtime is gone. */
  isLive(): boolean
}

/** How a room gives its tools to replies. */
export interface ToolLender {
  /** Asked anew for each reply, so that it follows the settings. */
  toolsFor(occasion: ToolOccasion): AgentTool[]
  /** The names of those that run without asking the person. */
  alwaysAllowed?: readonly string[]
  /** What the person is asked about, where what the tool is given wouldn't tell them. */
  titleOf?(toolName: string, input: Record<string, unknown>): string | undefined
}
