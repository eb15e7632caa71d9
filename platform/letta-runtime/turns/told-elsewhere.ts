// Whether people on Telegram or Discord have got what their companion has to say to them.
import { SENT_IN_PART } from '../channel-reminder.ts'
import { ModelFailure, plainText } from '../models/model.ts'
import type { StoredMessage, ToolCallPart } from '../store/store.ts'
import type { Tool, ToolKind } from '../tools/tool.ts'
import { CHANNEL_TOOL, UNCONFIRMED } from './calls/channel-tool.ts'
import { type Exchange, remark, type Told } from './exchange.ts'

/** After these a model mostly says no more than that it is done. */
const WRITES: ToolKind[] = ['memory', 'edit']

export function looksFurther(call: ToolCallPart, tools: Tool[]): boolean {
  const tool = tools.find(({ name }) => name === call.name)
  return tool !== undefined && tool.name !== CHANNEL_TOOL && !WRITES.includes(tool.kind)
}

/** Which of the calls have reached people, at least in part. */
export function sentBy(calls: ToolCallPart[], results: StoredMessage[]): ToolCallPart[] {
  const left = results.flatMap(result => {
    if (result.role !== 'toolResult' || result.toolName !== CHANNEL_TOOL) return []
    const hasLeft = !result.isError || [UNCONFIRMED, SENT_IN_PART].some(sent => plainText(result).includes(sent))
    return hasLeft ? result.toolCallId : []
  })
  return calls.filter(({ id }) => left.includes(id))
}

/**
 * What somebody elsewhere waits for and hasn't got. Many a model just answers, gives up after a refused send, or sends "One
 * moment", looks something up, and then only says what it has found.
 */
export function unsentOf({ awaitedBy, model }: Exchange, said: string, told: Told): 'all' | 'rest' | undefined {
  // A script says what it means to.
  if (!model.limits || !awaitedBy()) return undefined
  if (told === 'nothing') return 'all'
  return said !== '' && told !== 'all' ? 'rest' : undefined
}

/** The sender is told that no answer comes; what a schedule has done stands in its history. */
export async function endUnsent(exchange: Exchange): Promise<void> {
  if (exchange.awaitedBy() !== 'sender') return
  const why = `${exchange.model.title} didn’t send its answer, so whoever asked has none.`
  await remark(exchange, why, true)
  throw new ModelFailure(why)
}
