// The channel gateway: runs the Telegram and Discord bots, takes commands on its standard input, and is one more client
// of the runtime.
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as wait } from 'node:timers/promises'
import { fieldsOf } from '../../../ground/is-record.ts'
import { unlessAborted } from '../../../ground/unless-aborted.ts'
import type { CommandLine } from '../command-line.ts'
import { Faults } from '../faults.ts'
import { stateFolder } from '../open-store.ts'
import type { Json } from '../protocol/frames.ts'
import type { ChannelOffer, Guest } from '../protocol/requests.ts'
import { failureText } from '../system/failure-text.ts'
import { CHANNEL_IDS, Channel } from './channel.ts'
import { commands, summaryOf } from './commands.ts'
import { isStillHeard } from './destination.ts'
import { spoil } from './faults.ts'
import { Intake } from './intake.ts'
import { nameOf } from './kept/accounts.ts'
import { modeIn } from './listening.ts'
import type { Origin } from './platforms/platform.ts'
import { RuntimeLink } from './runtime-link.ts'
import { carryOut } from './sending.ts'
import { Unanswered } from './unanswered.ts'

/** The application takes approvals back in their file, and then asks for the list of requests. */
const ONLY_LOOKS = new Set(['channels_list', 'channel_accounts_list', 'channel_routes_list', 'channel_get_config'])

/** A command is answered within 30 s. */
const LAST_ANSWERS_MS = 20_000

export function runGateway({ options }: CommandLine, env: NodeJS.ProcessEnv): void {
  const url = options['app-server-url']
  if (!url) throw new Error('--app-server-url is missing: where the runtime is found.')
  const faults = new Faults(env.CHANNEL_GATEWAY_FAULT)
  const runtime = new RuntimeLink(url)
  const intake = new Intake(runtime, stateFolder())
  const channels = CHANNEL_IDS.map(id => new Channel(id, join(stateFolder(), 'channels'), env, intake.deliver))
  const warn = (error: unknown) => console.error(withoutTokens(channels, failureText(error)))

  const unanswered = new Unanswered(channels)
  let offered = ''
  function offerBots(): void {
    const bots = botsOf(channels)
    if (!runtime.isOpen || JSON.stringify(bots) === offered) return
    offered = JSON.stringify(bots)
    runtime.request('channel_offer', { bots }).catch(warn)
  }

  const settleLeft = () =>
    answered(runtime)
      .then(held => unanswered.settleLeft(held.map(({ origin }) => origin)))
      .catch(warn)

  async function answer(line: string): Promise<void> {
    const { requestId, command } = fieldsOf(JSON.parse(line))
    const asked = fieldsOf(fieldsOf(command).command)
    if (asked.type === 'channel_account_stop' && asked.lets_answer === true)
      await letAnswer(runtime, channels, asked).catch(warn)
    const reply = await replyTo(channels, faults, asked)
    if (asked.type === 'channel_account_start' && runtime.isOpen) void settleLeft()
    offerBots()
    if (!ONLY_LOOKS.has(String(asked.type))) {
      changeModes(runtime, channels).catch(warn)
      dismissShutOut(runtime, channels).catch(warn)
    }
    console.log(`CHANNEL_GATEWAY_RESPONSE ${JSON.stringify({ requestId, response: { messages: [reply] } })}`)
  }

  function end(): void {
    for (const channel of channels) channel.stopAll()
    process.exit(0)
  }

  // A library's mishap with one bot mustn't take the others along.
  for (const event of ['uncaughtException', 'unhandledRejection'] as const) process.on(event, warn)
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) {
    process.on(signal, () => faults.take('stop', 'ignore') === undefined && end())
  }
  // The application is gone. An orphan would go on answering people, and keep the next gateway from starting.
  for (const output of [process.stdout, process.stderr]) output.on('error', end)
  createInterface({ input: process.stdin })
    .on('line', line => void answer(line).catch(() => warn('A line on the input is no command.')))
    .on('close', end)

  runtime.connect({
    opened() {
      offered = ''
      offerBots()
      changeModes(runtime, channels).catch(warn)
      void settleLeft()
    },
    async called(call, stopped) {
      // Noted first: one that is cut off may have arrived.
      const tellWhetherLeft = call.only_look ? null : unanswered.answers(call)
      const result = await carryOut(channels, call, stopped)
      tellWhetherLeft?.(result.outcome !== 'refused')
      return result
    },
    noted: state => unanswered.note(state),
  })
  // Nobody waits for a slow platform: whoever asks to start a bot that is starting gets the end of that start.
  for (const channel of channels) {
    for (const { accountId, enabled } of channel.accounts.all) {
      if (enabled !== true) continue
      // Once it has started, a bot knows its own name, and is offered by it.
      channel.start(accountId).then(offerBots, error => warn(`A bot didn't start: ${failureText(error)}`))
    }
  }
  if (faults.take('start', 'silent') === undefined) console.log('CHANNEL_GATEWAY_READY')
  const later = faults.take('start', 'exit-after')?.split(/\s+/).map(Number)
  if (later) setTimeout(() => process.exit(later[1] ?? 1), later[0])
}

type Answered = Guest & { agent_id: string; origin: Origin }

const answered = async (runtime: RuntimeLink) =>
  runtime.isOpen ? ((await runtime.request('guests_list', {})).guests as Answered[]) : []

/** Before a stop: whoever was heard gets their answer, as far as there is time for it. */
async function letAnswer(runtime: RuntimeLink, channels: Channel[], { channel_id, account_id }: Json): Promise<void> {
  const bot = channels.find(({ id }) => id === channel_id)?.bot(String(account_id))
  if (!bot?.running || !runtime.isOpen) return
  const late = AbortSignal.timeout(LAST_ANSWERS_MS)
  await unlessAborted(bot.finish(), late)
  const isAnswering = async () => (await answered(runtime)).some(({ origin }) => origin.accountId === account_id)
  while (await isAnswering()) await wait(100, undefined, { signal: late })
}

/** After a stop, a mute or a removal: their questions would be worked off, and no answer could reach them. */
async function dismissShutOut(runtime: RuntimeLink, channels: Channel[]): Promise<void> {
  const origins = (await answered(runtime))
    .filter(({ agent_id, origin }) => !isStillHeard(channels, agent_id, origin))
    .map(({ origin }) => origin)
  if (origins.length > 0) await runtime.request('guests_dismiss', { origins })
}

/** The permission mode that the person chooses holds for whoever is being answered too. */
async function changeModes(runtime: RuntimeLink, channels: Channel[]): Promise<void> {
  for (const { origin, known, mode: before } of await answered(runtime)) {
    const account = channels.find(({ id }) => id === origin.channel)?.accounts.find(origin.accountId)
    const mode = modeIn(origin.channel, account?.settings, origin, known)
    if (mode !== before) await runtime.request('guests_change_mode', { origins: [origin], mode })
  }
}

async function replyTo(channels: Channel[], faults: Faults, asked: Json): Promise<object> {
  const type = String(asked.type)
  const about = { type: `${type}_response`, request_id: asked.request_id }
  try {
    const channel = channels.find(({ id }) => id === asked.channel_id)
    await spoil(faults, channel, asked)
    if (type === 'channels_list') return { ...about, success: true, channels: channels.map(summaryOf) }
    if (!Object.hasOwn(commands, type)) throw new Error(`The channel service doesn't know the command "${type}".`)
    if (!channel) throw new Error('There is no such channel.')
    return { ...about, success: true, ...(await commands[type]!(channel, asked)) }
  } catch (error) {
    return { ...about, success: false, error: withoutTokens(channels, failureText(error)) }
  }
}

const botsOf = (channels: Channel[]): ChannelOffer['bots'] =>
  channels.flatMap(({ id, accounts }) =>
    accounts.all.flatMap(account => {
      const { accountId, agentId } = account
      return agentId
        ? [{ agent_id: agentId, channel: id, account_id: accountId, name: nameOf(account) ?? accountId }]
        : []
    }),
  )

/** A very short one is no token, and would be found in ordinary words. */
function withoutTokens(channels: Channel[], text: string): string {
  const tokens = channels.flatMap(({ accounts }) => accounts.all.map(({ token = '' }) => token.trim()))
  return tokens.filter(token => token.length >= 16).reduce((rest, token) => rest.replaceAll(token, '[token]'), text)
}
