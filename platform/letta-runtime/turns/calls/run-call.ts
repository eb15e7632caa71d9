// One tool call of a turn, from its permission to the result that is stored.
import { unlessAborted } from '../../../../ground/unless-aborted.ts'
import type { ModelEvent } from '../../models/model.ts'
import type { ToolCallPart } from '../../store/store.ts'
import { failureText } from '../../system/failure-text.ts'
import { withSmallerPictures } from '../../tools/smaller-pictures.ts'
import type { ToolResult } from '../../tools/tool.ts'
import { append, type Exchange, toolResult } from '../exchange.ts'
import type { PlaceInOrder } from './call-order.ts'
import { failed, hidesSecrets, type ReadyCall, type Refusal, readyCall } from './ready-call.ts'
import type { Repeats } from './repeats.ts'

export const NOT_ENDED = 'The turn was stopped before this tool had finished.'
export const NOT_BEGUN = 'Nothing was done: the turn was stopped before this call began.'

/**
 * Stores one result for the call on the paths that return; an abort may throw with nothing stored
 * here. A refusal or failure becomes a result the model can read, while a rejection from readyCall
 * or the turn's stop is thrown on to the caller.
 */
export async function runCall(
  exchange: Exchange,
  call: ToolCallPart,
  given: Extract<ModelEvent, { type: 'toolCall' }> | undefined,
  repeats: Repeats,
  place: PlaceInOrder,
): Promise<void> {
  const asked = exchange.tools.find(({ name }) => name === call.name)
  const ownContext = exchange.contextFor(call)
  // A call that arrives with its result already made has nothing left to refuse, so the check is
  // skipped.
  const refusal = given?.result ? undefined : repeats.refusal(call, asked, ownContext)
  if (refusal) return append(exchange, [toolResult(exchange.store, call, failed(refusal))])
  const finish = async (result: ToolResult, ms?: number) => {
    const isHidden = asked && hidesSecrets(asked, call, result)
    // Secrets are hidden before repeats.note sees the content, so neither that record nor the
    // store gets the plain text.
    const content = isHidden ? (await ownContext.secrets()).hideIn(result.content) : result.content
    const noted = repeats.note(call, asked, { ...result, content }, ms)
    await append(exchange, [toolResult(exchange.store, call, noted)])
  }
  let ready: ReadyCall | Refusal
  try {
    ready = await readyCall(exchange, call, given, place)
  } catch (error) {
    // Said here, since whoever closes open calls can't know that this one never began.
    await append(exchange, [toolResult(exchange.store, call, failed(NOT_BEGUN))])
    throw error
  }
  if ('content' in ready) {
    // Here the call was settled without running a tool. It counts as 0 ms, but when endsTurn is
    // set, even to false, no time is given.
    await finish(ready, ready.endsTurn === undefined ? 0 : undefined)
    if (ready.endsTurn) exchange.interrupt()
    return
  }
  const { tool, input, context, note } = ready
  // Asked again because this check needs the tool and context that only readyCall yields.
  const late = repeats.lateRefusal(call, tool, context)
  if (late) return append(exchange, [toolResult(exchange.store, call, failed(late))])
  let result: ToolResult
  const began = performance.now()
  exchange.executing(call.id, call.name, true)
  try {
    // One that doesn't listen to the signal must not hold up the end of its turn.
    const output = await unlessAborted(tool.run(input, context), exchange.signal)
    result = typeof output === 'string' ? { content: [{ type: 'text', text: output }] } : output
  } catch (error) {
    // Partial output is asked for only after an abort; a tool that failed by itself goes straight
    // to failureText.
    const soFar = exchange.signal.aborted && (await context.soFar?.())
    // Whoever stops a command has mostly seen why, and speaks of it next.
    if (soFar) await finish(failed(`${soFar}\n${NOT_ENDED}`))
    // After an abort this throws whether or not partial output was stored, so no second result
    // follows.
    exchange.signal.throwIfAborted()
    result = failed(failureText(error))
  } finally {
    exchange.executing(call.id, call.name, false)
  }
  // Taken before the pictures are shrunk, so the time covers the tool alone.
  const ms = performance.now() - began
  result = { ...result, content: await withSmallerPictures(result.content, exchange.signal) }
  exchange.signal.throwIfAborted()
  await finish(note ? { ...result, content: [...result.content, { type: 'text', text: note }] } : result, ms)
}
