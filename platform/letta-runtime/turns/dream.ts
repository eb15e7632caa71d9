// Dreaming: a helper reads what was said lately and keeps in the memory what will matter. It works beside the chat,
// which stays idle.

import type { Connection } from '../audience.ts'
import { plainText } from '../models/model.ts'
import type { Guest } from '../protocol/requests.ts'
import type { ReflectionSettings, Runtime } from '../runtime.ts'
import { withoutReminders } from '../store/message-records.ts'
import type { ChatLoop } from './chat-loop.ts'
import { sendHelper } from './subagents.ts'

const MAX_TEXT = 60_000

export async function dream({
  runtime,
  loop,
  from,
  guest,
  args,
}: {
  runtime: Runtime
  loop: ChatLoop
  from: Connection | null
  /** Whose message set it off: it may do no more than their turn. */
  guest?: Guest | undefined
  args: string
}): Promise<string> {
  const { store } = runtime
  const { scope } = loop
  const focus = args.replace(/^(?:--instructions?(?:=|\s+)|-i\s+|--\s+)/, '').replace(/^(["'])(.*)\1$/s, '$2')
  const settings = runtime.reflection.read()[scope.agent_id]
  const agent = await store.retrieveAgent(scope.agent_id)
  const conversation = await store.retrieveConversation(scope)
  const said = (await store.activeMessages(scope, MAX_TEXT))
    .filter(message => message.role !== 'toolResult')
    .map(message => ({ who: message.role === 'user' ? 'Person' : 'You', text: withoutReminders(plainText(message)) }))
    .flatMap(({ who, text }) => (text === '' ? [] : [`${who}: ${text}`]))
    .join('\n\n')
    .slice(-MAX_TEXT)
  if (said === '') return 'There is nothing to reflect on yet.'
  const prompt = [
    '<system-reminder>',
    'Reflect on the conversation below. Compare it with your memory; keep what will matter later, correct what has turned out wrong, leave out what passes. Then say in one or two sentences what you changed.',
    ...(focus ? ['Look at this above all:', focus] : []),
    ...(settings?.merge_instructions ? [settings.merge_instructions] : []),
    '',
    said.replace(/^/gm, '> '),
    '</system-reminder>',
  ].join('\n')
  await runtime.models.refresh()
  const task = { type: 'reflection', description: 'Reflection', prompt, background: true }
  const { signal } = loop.closing
  const place = { agent, conversation, from, guest, unseen: true, signal, commitPrefix: 'merge(reflection): ' }
  return await sendHelper(runtime, loop, place, task)
}

/** After a reply: whether the settings ask for a reflection now. */
export function isDue(settings: ReflectionSettings | undefined, steps: number, compacted: boolean): boolean {
  if (settings?.trigger === 'compaction-event') return compacted
  return settings?.trigger === 'step-count' && steps >= settings.step_count
}
