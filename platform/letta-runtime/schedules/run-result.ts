// What came of a scheduled run that has ended, read from its answer.
import { sentWords } from '../../../ground/marks/sent-words.ts'
import { saysNothing } from '../channel-reminder.ts'
import { plainText } from '../models/model.ts'
import type { StoredMessage } from '../store/store.ts'
import { CHANNEL_TOOL } from '../turns/calls/channel-tool.ts'
import { addresseeOf } from '../turns/plain-answers.ts'
import type { Run } from './schedule-file.ts'

export type RunResult = Omit<Run, 'ts'>

type Addressee = NonNullable<ReturnType<typeof addresseeOf>>

const MOST_SHOWN = 500

/** `otid`: of the run's message. One that was to reach somebody and reached nobody is no success. */
export function resultOfRun(messages: StoredMessage[], otid: string, hasBot: (to: Addressee) => boolean): RunResult {
  const start = messages.findIndex(message => message.role === 'user' && message.otid === otid)
  const turn = start < 0 ? [] : messages.slice(start + 1)
  const said = turn.flatMap(message => (message.role === 'assistant' ? plainText(message).trim() : []))
  const summary = said.findLast(text => text !== '' && !saysNothing(text))?.slice(0, MOST_SHOWN) ?? null
  const failure = (error: string): RunResult => ({ status: 'error', error, summary })

  const sends = turn.flatMap(message =>
    message.role === 'toolResult' && message.toolName === CHANNEL_TOOL ? [message] : [],
  )
  const arrived = sends.filter(send => !send.isError).map(({ toolCallId }) => toolCallId)
  if (arrived.length > 0) {
    const calls = turn.flatMap(message => (message.role === 'assistant' ? message.content : []))
    const sent = calls.flatMap(part =>
      part.type === 'toolCall' && arrived.includes(part.id) ? (sentWords(part.name, part.arguments)?.text ?? []) : [],
    )
    return { status: 'success', error: null, summary: sent.join('\n').slice(0, MOST_SHOWN) || summary }
  }
  const to = addresseeOf(messages[start], undefined, true)
  if (to && !hasBot(to)) return failure(`Its bot “${to.account_id}” isn’t this companion’s any more. Nothing was sent.`)
  if (sends.length > 0) return failure(plainText(sends.at(-1)!).trim())
  if (!to) return { status: 'success', error: null, summary }
  // In a very long run what was sent may stand in its summary by now.
  const { timestamp } = messages[start]!
  const isWhole = !messages.some(message => message.metadata?.compaction && message.timestamp >= timestamp)
  return { status: isWhole ? 'nothing sent' : 'success', error: null, summary }
}
