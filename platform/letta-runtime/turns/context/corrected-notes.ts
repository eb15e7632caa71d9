// A person corrects their companion's notes, and other chats add to them. A chat in which such a note was read or written
// still has it as it was, and of a note in a folder the prompt shows no more than the description.
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { textOf, writtenAt } from '../../store/message-records.ts'
import type { Memory, StoredMessage, UserMessage } from '../../store/store.ts'
import { isFromStranger } from '../../stranger-mark.ts'
import { fileIn, look, memoryTools } from '../../tools/memory.ts'
import { isReport } from '../strangers-words.ts'

const MOST_NAMED = 10

/** Names those that have changed since the last message here. Strangers aren't told of them, and change none. */
export function tellingOfNotes(message: UserMessage, before: StoredMessage[], memory: Memory): UserMessage {
  const last = withoutTheirs(before).at(-1)
  if (!last) return message
  const changed = new Set<string>()
  for (const path of new Set(before.flatMap(notesIn))) {
    try {
      // Most are named as they are, which is quickly seen.
      const isExact = path.endsWith('.md') && existsSync(join(memory.folder, path))
      const file = isExact ? path : fileIn({ path }, { memory })
      if (file.includes('/') && statSync(join(memory.folder, file)).mtimeMs > writtenAt(last)) changed.add(file)
    } catch {
      // It's gone, or a model made up a path that no disk takes.
    }
  }
  if (changed.size === 0) return message
  const names = [...changed].slice(-MOST_NAMED).join(', ')
  const text = `<system-reminder>Changed since the last message here, by your person or in another chat: ${names}. Look at it again before you go by what it said.</system-reminder>`
  const parts =
    typeof message.content === 'string' ? [{ type: 'text' as const, text: message.content }] : message.content
  return { ...message, content: [...parts, { type: 'text', text }] }
}

/** Without what strangers wrote and what it was answered. */
function withoutTheirs(messages: StoredMessage[]): StoredMessage[] {
  let isTheirs = false
  return messages.filter(message => {
    if (message.role === 'user' && !isReport(message)) isTheirs = isFromStranger(textOf(message.content))
    return !isTheirs
  })
}

/** A line that a search found in a note. Imported conversations stay as they are. */
const HIT = /^(?!history\/)(\S.*?\.md):\d+: /gm

/** What its calls name, or what a search has found. */
function notesIn(message: StoredMessage): string[] {
  if (message.role === 'toolResult' && message.toolName === look.name)
    return [...textOf(message.content).matchAll(HIT)].map(([, path]) => path!)
  if (message.role !== 'assistant') return []
  return message.content.flatMap(part => {
    if (part.type !== 'toolCall') return []
    if (part.name === 'Skill') return `skills/${part.arguments.skill}/SKILL.md`
    const isNote = memoryTools.some(({ name }) => name === part.name)
    return isNote && typeof part.arguments.path === 'string' ? part.arguments.path : []
  })
}
