// `MessageChannel`, with which a companion reaches people on Telegram and Discord. The channel gateway carries its calls
// out; the tool is there in every turn of a companion that has a bot, whoever began the turn.
import { randomUUID } from 'node:crypto'
import type { Connection } from '../../audience.ts'
import type { ChannelCallCancelFrame, ChannelCallFrame, GuestStateFrame } from '../../protocol/pushed-frames.ts'
import type { ChannelCallResult, ChannelOffer, Guest } from '../../protocol/requests.ts'
import type { StateFile } from '../../system/state-file.ts'
import { pathFrom } from '../../tools/places.ts'
import { type Input, optional, record, string, type Tool, type ToolContext } from '../../tools/tool.ts'
import { Partner } from './partner.ts'

export const CHANNEL_TOOL = 'MessageChannel'

/** The result of a send that was cut off. Clients know it by its first two words. */
export const UNCONFIRMED =
  'Delivery unconfirmed: the send was cut off before the channel answered, so the message may or may not have arrived. Don’t send it again unless the person asks for it.'

/** Begins the result of a send that would only say the same again. */
export const SENT_ALREADY =
  'You have sent this very message to this chat already, so it wasn’t sent again. If you have nothing else to say or do, end your turn.'

/** The result of a send that would be one too many. */
export const SENT_ENOUGH =
  'This wasn’t sent: you have sent as many messages to this chat as one turn may. End your turn now. What is still to be said can wait until somebody writes again.'

/** A gateway that has ended is back after 5 s, and at a start it comes a moment after the runtime. */
const GATEWAY_PATIENCE_MS = 30_000

type Answer = Pick<ChannelCallResult, 'outcome' | 'text' | 'chat' | 'name'>
type Question = Omit<ChannelCallFrame, 'type' | 'request_id'>

const parameters = record(
  {
    channel: { type: 'string', enum: ['telegram', 'discord'] },
    action: { type: 'string', enum: ['send', 'react', 'upload-file'], description: '"send" when absent' },
    message: string(
      'The text to send, or the caption of a file. Telegram shows it as it is, so write no Markdown there',
    ),
    account_id: string('The id or the name of the bot, when you have several on that channel'),
    chat_id: string('The chat. When absent: the one that you are answering, else the person’s direct chat'),
    thread_id: string('The topic or thread'),
    message_id: string('"react": the message; when absent, the one that you are answering'),
    emoji: string('"react": the emoji'),
    remove: { type: 'boolean', description: '"react": true takes the reaction back' },
    media: string('"upload-file": path of the file'),
    filename: string('"upload-file": the name that people see'),
  },
  ['channel'],
)

export class ChannelTool {
  /** Kept over a restart: a schedule that is due at the start mustn't find its companion without the tool. */
  readonly #file: StateFile<ChannelOffer['bots']>
  #bots: ChannelOffer['bots']
  readonly #gateway = new Partner()
  readonly #open = new Map<string, { gateway: Connection; settle(answer: Answer): void }>()

  constructor(file: StateFile<ChannelOffer['bots']>) {
    this.#file = file
    this.#bots = file.read()
  }

  offer(gateway: Connection, bots: ChannelOffer['bots']): void {
    const changed = JSON.stringify(bots) !== JSON.stringify(this.#bots)
    this.#bots = bots
    this.#gateway.arrive(gateway)
    if (changed) this.#file.write(bots)
  }

  settle({ request_id, ...answer }: ChannelCallResult): void {
    this.#open.get(request_id)?.settle(answer)
  }

  forget(connection: Connection): void {
    this.#gateway.leave(connection)
    for (const { gateway, settle } of this.#open.values()) {
      if (gateway === connection) settle({ outcome: 'unknown', text: '' })
    }
  }

  /** A gateway that comes later looks for itself what has ended. */
  tellOf(guest: Omit<GuestStateFrame, 'type'>): void {
    this.#gateway.here?.send({ type: 'guest_state', ...guest } satisfies GuestStateFrame)
  }

  /** `account_id` may also be the bot's name, which is all that a schedule gives; the only one is always meant. */
  hasBot(agentId: string, { channel, account_id = '' }: { channel: string; account_id?: string }): boolean {
    const wanted = account_id.trim().toLowerCase()
    const own = this.#bots.filter(bot => bot.agent_id === agentId && bot.channel === channel)
    return (
      own.length === 1 || own.some(bot => [bot.name, bot.account_id].some(name => name.trim().toLowerCase() === wanted))
    )
  }

  /** The tool for one turn; none for a companion without a bot. */
  tools(agentId: string, guest: Guest | undefined): Tool[] {
    const bots = this.#bots.filter(bot => bot.agent_id === agentId)
    if (bots.length === 0) return []
    const named = bots.map(({ channel, account_id, name }) => `${channel} ${JSON.stringify(name)} (${account_id})`)
    const questionOf = (input: Input, context: ToolContext) => ({
      agent_id: agentId,
      input: withWholePath(input, context),
      ...(context.heardStrangers && { heard_strangers: true }),
      ...(guest && { origin: guest.origin, origin_only: !guest.known || guest.mode !== 'unrestricted' }),
    })
    const look = async (input: Input, context: ToolContext) =>
      this.#gateway.here && (await this.#ask({ ...questionOf(input, context), only_look: {} }, context.signal))
    const leadsTo: Tool['leadsTo'] = async (...call) => (await look(...call))?.chat
    const titleFor: Tool['titleFor'] = async (...call) => {
      const name = (await look(...call))?.name
      return name && `Message Channel: ${name}`
    }
    const run: Tool['run'] = async (input, context) => {
      const { outcome, text } = await this.#ask(questionOf(input, context), context.signal)
      const said = outcome === 'unknown' ? `${UNCONFIRMED} ${text}`.trim() : text
      return { content: [{ type: 'text', text: said }], isError: outcome !== 'done' }
    }
    const description = `Sends a message, a file or a reaction to people on Telegram or Discord. Only what you send with this tool reaches them: answer a <channel-notification> with it, since your ordinary text stays in this chat. Your bots: ${named.join(', ')}.`
    return [{ name: CHANNEL_TOOL, description, parameters, kind: 'client', leadsTo, titleFor, run }]
  }

  /** Whether what a schedule began may write there unasked. A call that leads nowhere fails by itself. */
  async mayReport(schedule: string, input: Input, { agentId, signal }: ToolContext): Promise<boolean> {
    const { outcome } = await this.#ask({ agent_id: agentId, input, only_look: { schedule } }, signal)
    return outcome === 'done'
  }

  async #ask(question: Question, signal: AbortSignal): Promise<Answer> {
    const gateway = await this.#gateway.whenHere(signal, GATEWAY_PATIENCE_MS)
    if (!gateway) throw new Error('The channel service isn’t running on this computer, so nothing was sent.')
    const request_id = `channel-${randomUUID()}`
    const { promise, resolve: settle, reject } = Promise.withResolvers<Answer>()
    const stopped = () => {
      gateway.send({ type: 'channel_call_cancel', request_id } satisfies ChannelCallCancelFrame)
      reject(signal.reason)
    }
    signal.addEventListener('abort', stopped)
    this.#open.set(request_id, { gateway, settle })
    gateway.send({ type: 'channel_call', request_id, ...question } satisfies ChannelCallFrame)
    return await promise.finally(() => {
      signal.removeEventListener('abort', stopped)
      this.#open.delete(request_id)
    })
  }
}

/** The gateway has no working folder, and must read the very file that the permission was about. */
function withWholePath(input: Input, { cwd }: ToolContext): Input {
  const media = optional(input, 'media')
  return media ? { ...input, media: pathFrom(cwd, media) } : input
}
