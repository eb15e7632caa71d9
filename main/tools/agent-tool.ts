import type { ClientTool, ClientToolResult } from '#letta-client'

/** A tool that the application gives to a companion for a reply. It runs here, not on the runtime's computer. */
export type AgentTool = ClientTool

export const textResult = (text: string): ClientToolResult => ({ content: [{ type: 'text', text }] })

/** A failure is told to the companion, so that it can go on. */
export const errorResult = (text: string): ClientToolResult => ({ ...textResult(text), isError: true })
