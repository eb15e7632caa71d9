// The built-in model on Telegram and Discord: it reads the words of a message, and its answer goes back the same way. That to
// a schedule goes where the schedule says.
import { FROM_SCHEDULE, readDelivery } from '../../../../ground/marks/schedule-message.ts'
import { sentWords } from '../../../../ground/marks/sent-words.ts'
import type { StoredMessage } from '../../store/store.ts'
import { type ModelEvent, type ModelRequest, plainText } from '../model.ts'

const NOTIFICATION = /<channel-notification source="(\w+)"[^<>]*>([\s\S]*?)<\/channel-notification>/
const TOOL = 'MessageChannel'

/** What an answer sent through its channel. */
export const sentIn = ({ content }: StoredMessage) =>
  Array.isArray(content)
    ? content.map(part => (part.type === 'toolCall' && sentWords(part.name, part.arguments)?.text) || '').join('')
    : ''

export const isFromSchedule = (asked?: StoredMessage) =>
  asked?.role === 'user' && !!asked.otid?.startsWith(FROM_SCHEDULE)

type Converse = (request: ModelRequest, from: number) => AsyncGenerator<ModelEvent>

/** What `converse` answers to the message at `from`, sent through its channel when it came from one. */
export async function* answerWhereAsked(converse: Converse, request: ModelRequest, from: number) {
  const { messages, tools } = request
  const asked = messages[from]
  const said = asked ? plainText(asked) : ''
  const delivery = isFromSchedule(asked) ? readDelivery(said) : undefined
  const [, channel = delivery?.channel, body = delivery?.before ?? ''] = NOTIFICATION.exec(said) ?? []
  if (!channel) return yield* converse(request, from)
  if (messages.slice(from).some(message => message.role === 'toolResult' && message.toolName === TOOL)) return

  const words = body
    .replace(/<attachment\b[^<>]*>/g, '<attached-image name="" />')
    .replaceAll('&lt;', '<')
    .replaceAll('&amp;', '&')
    .trim()
    // In groups a message for it begins with its name.
    .replace(/^@\S+\s*/, '')
  const plain = { ...asked, content: words || 'What can you do?' } as StoredMessage
  const events = converse({ ...request, messages: messages.with(from, plain) }, from)
  if (!tools.some(({ name }) => name === TOOL)) return yield* events
  let message = ''
  for await (const event of events) {
    if (event.type === 'text') message += event.text
    else yield event
  }
  const id = `call-${crypto.randomUUID()}`
  const to = { channel, ...(delivery && { account_id: delivery.name }) }
  if (message) yield { type: 'toolCall', id, name: TOOL, arguments: { ...to, message } } as const
}
