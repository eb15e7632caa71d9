// What a tool server answers. Many keep to the protocol only roughly, and newer ones know more than we do: one item that
// can't be read must not cost the others.
import { z } from 'zod'
import { isRecord } from '../../ground/is-record.ts'
import type { ToolServerResult, ToolServerTool } from './contract.ts'

const record = z.record(z.string(), z.unknown())
const words = z.string().optional().catch(undefined)
const hint = z.boolean().optional().catch(undefined)

const tool = z.object({
  name: z.string().min(1),
  title: words,
  description: words,
  inputSchema: record.catch({}),
  annotations: z.object({ readOnlyHint: hint, idempotentHint: hint }).optional().catch(undefined),
})

export const toolPage = z.object({ tools: z.array(z.unknown()), nextCursor: z.string().nullish() })

export const readableTools = (tools: unknown[]): ToolServerTool[] =>
  tools.flatMap(listed => {
    const { data } = tool.safeParse(listed)
    return data ? [{ ...data, inputSchema: { type: 'object', ...data.inputSchema } } as ToolServerTool] : []
  })

export const callAnswer = z.object({
  content: z.array(z.unknown()).nullish(),
  isError: z.boolean().nullish(),
  structuredContent: z.unknown().optional(),
})

/** An error that names its request; one of the connection itself names none. */
export const errorAnswer = z.object({
  id: z.union([z.string(), z.number()]),
  error: z.object({ code: z.number(), message: z.string() }),
})

export function resultOf({ content, isError, structuredContent }: z.output<typeof callAnswer>): ToolServerResult {
  const items = (content ?? []).filter(
    (item): item is ToolServerResult['content'][number] => isRecord(item) && typeof item.type === 'string',
  )
  // Some servers leave out the text that should stand beside a structured answer.
  if (items.length === 0 && structuredContent != null)
    items.push({ type: 'text', text: JSON.stringify(structuredContent) })
  return { content: items, ...(isError != null && { isError }) }
}
