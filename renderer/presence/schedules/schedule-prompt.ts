// What a schedule says to its companion: a heartbeat's nudge, and the last line that asks for an answer through a bot.
import { INSTRUCTIONS, MAY_STAY_QUIET, readDelivery, withoutDelivery } from '../../../ground/marks/schedule-message.ts'

export const HEARTBEAT_NAME = 'Heartbeat'

export type ScheduleDelivery = { kind: 'chat' } | { kind: 'channel'; channelId: 'telegram' | 'discord'; name: string }

const HEARTBEAT = [
  'This is a scheduled check-in, not a message from the person you talk to.',
  "Take a moment to look at what's going on: your memory, recent chats, the time of day, anything you were waiting on.",
  'If something is worth doing or saying, do it: reply in the chat, or reach out through a connected channel such as Telegram or Discord.',
  MAY_STAY_QUIET,
].join('\n')

export function heartbeatPrompt(instructions: string): string {
  const extra = instructions.trim()
  return extra ? `${HEARTBEAT}\n\n${INSTRUCTIONS}\n${extra}` : HEARTBEAT
}

export const channelDisplayName = (id: string) => (id === 'telegram' ? 'Telegram' : id === 'discord' ? 'Discord' : id)

/** A prompt never has two trailers: the new one takes the place of the old. */
export function withDelivery(prompt: string, delivery: ScheduleDelivery): string {
  const bare = withoutDelivery(prompt)
  if (delivery.kind === 'chat') return bare
  const { channelId } = delivery
  // The trailer is one line.
  const name = delivery.name.replace(/[\r\n]+/g, ' ')
  const instruction = `When you're done, send what you have to say to the person on ${channelDisplayName(channelId)} (your "${name}" bot) with the MessageChannel tool, not only here. This run was started by a schedule, not by the person.`
  return `${bare}\n\n[Deliver via ${channelId}: "${name.replace(/["\\]/g, '\\$&')}"] ${instruction}`
}

export function parseDelivery(prompt: string): ScheduleDelivery {
  const found = readDelivery(prompt)
  return found ? { kind: 'channel', channelId: found.channel, name: found.name } : { kind: 'chat' }
}
