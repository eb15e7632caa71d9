// What a companion sends through a channel app, in words that claim no more than the tool's result proves.
import { MESSAGE_ACTIONS, sentWords, UPLOAD_ACTIONS } from '../../../ground/marks/sent-words.ts'
import { capitalized } from '../../store/capitalized.ts'
import type { ToolRow } from '../../store/rows/rows.ts'
import { type ToolInput, textOf } from './tool-input.ts'

const CHANNEL_NAMES = new Map([
  ['telegram', 'Telegram'],
  ['discord', 'Discord'],
  ['slack', 'Slack'],
  ['whatsapp', 'WhatsApp'],
  ['signal', 'Signal'],
  ['imessage', 'iMessage'],
  ['email', 'email'],
])

const actionOf = (input: ToolInput) => textOf(input, 'action').toLowerCase()

/** The app behind a channel's text, which may also name one of several bots, as "discord-work" does. */
export function channelApp(channel: string): { key: string; name: string } {
  const key = channel.toLowerCase()
  const pieces = [key, ...key.split(/[^a-z0-9]+/)]
  for (const [known, name] of CHANNEL_NAMES) if (pieces.includes(known)) return { key: known, name }
  return { key, name: channel ? capitalized(channel) : 'a channel' }
}

export const channelName = (channel: string) => channelApp(channel).name

/** Without the marks for bold and code, on one line. */
const plain = (text: string) =>
  text
    .replace(/\*\*|__|`/g, '')
    .replace(/\s+/g, ' ')
    .trim()

export function describeChannel(input: ToolInput) {
  const named = textOf(input, 'channel')
  const { key: channel, name } = channelApp(named)
  const about = { channel, ...(named && named.toLowerCase() !== channel && { account: named }) }
  const action = actionOf(input)
  if (action === 'react') {
    const removes = input.remove === true
    return {
      label: removes ? `Removed a reaction on ${name}` : `Reacted on ${name}`,
      verb: removes ? 'remove' : 'react',
      detail: textOf(input, 'emoji'),
      ...about,
    }
  }
  if (UPLOAD_ACTIONS.includes(action)) {
    const detail = textOf(input, 'filename') || textOf(input, 'media').split(/[/\\]/).pop()!
    return { label: `Sent a file to ${name}`, verb: 'send', detail, ...about }
  }
  const message = textOf(input, 'message')
  return { label: `Sent to ${name}`, verb: 'send', detail: plain(message), ...about, message }
}

export function sendingByChannel(input: ToolInput): string {
  const channel = textOf(input, 'channel') || textOf(input, 'channel_id')
  return channel ? `sending a message on ${channel}` : 'sending a message'
}

/** The message that a companion sent through a channel with this call, when there is one. */
export function channelReply(toolName: string, input: unknown): { text: string; channel: string } | null {
  const sent = sentWords(toolName, input)
  if (!sent || UPLOAD_ACTIONS.includes(actionOf(input as ToolInput))) return null
  return { text: sent.text, channel: channelApp(sent.channel).key }
}

const TARGET_LABELS = {
  account_id: 'Account',
  accountId: 'Account (accountId)',
  chat_id: 'Chat',
  target: 'Target',
  thread_id: 'Thread',
  threadId: 'Thread (threadId)',
}

const isName = (value: unknown) =>
  typeof value === 'string' ? value.trim() !== '' : typeof value === 'number' && Number.isFinite(value)

/** Where a call asked its message to go, with what was wrong with that. */
export function channelTarget(input: ToolInput): string {
  const parts: string[] = []
  const problems: string[] = []
  const { channel, action } = input
  if (typeof channel === 'string' && channel.trim()) {
    parts.push(`Platform: ${channelName(channel)}`, `Channel: ${channel}`)
  } else problems.push(channel === undefined || channel === '' ? 'missing channel' : 'invalid channel')
  for (const [key, label] of Object.entries(TARGET_LABELS)) {
    const value = input[key]
    if (value === undefined) continue
    if (isName(value)) parts.push(`${label}: ${value}`)
    else problems.push(`invalid ${key}`)
  }
  if (action !== undefined && typeof action !== 'string') problems.push('invalid action')
  const start = problems.length === 0 ? 'Requested destination' : `Destination unconfirmed · ${problems.join(', ')}`
  return [start, ...parts].join(' · ')
}

export function channelOperation(input: ToolInput): string {
  const action = actionOf(input)
  if (action === 'react') return input.remove === true ? 'Reaction removal attempt' : 'Reaction attempt'
  if (UPLOAD_ACTIONS.includes(action)) return 'File upload attempt'
  return MESSAGE_ACTIONS.includes(action) ? 'Message attempt' : 'Channel attempt'
}

const UNCONFIRMED = 'Delivery unconfirmed'

/** The runtime closes a send that was cut off with a result that says so: it may have arrived all the same. */
export const wasCutOff = ({ result }: ToolRow) => result?.isError === true && result.content.startsWith(UNCONFIRMED)

/** A result shows that the channel took the message, never that anyone received it. */
export function channelOutcome(row: ToolRow, pending: boolean): string {
  const { result, status } = row
  if (wasCutOff(row)) return UNCONFIRMED
  if (result) return result.isError ? 'Channel attempt failed' : 'Accepted by channel'
  return pending && status !== 'complete' ? 'Sending…' : UNCONFIRMED
}
