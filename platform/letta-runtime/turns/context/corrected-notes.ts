// A person corrects their companion's notes, and other chats add to them. A chat in which such a note was read or written
// still has it as it was, and of a note in a folder the prompt shows no more than the description.
import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { textOf } from '../../store/message-records.ts'
import type { Memory, StoredMessage, ToolCallPart } from '../../store/store.ts'
import { fileIn, look, memoryTools } from '../../tools/memory.ts'
import { isInside, withoutVariables } from '../../tools/places.ts'

const MOST_NAMED = 10

/** Those that have changed since they were last read, found or written here. */
export function correctedNotes(messages: StoredMessage[], memory: Memory): string[] {
  const calls = new Map<string, ToolCallPart>()
  const known = new Map<string, number>()
  for (const message of messages) {
    if (message.role === 'assistant')
      for (const part of message.content) if (part.type === 'toolCall') calls.set(part.id, part)
    // A change that was refused has shown nothing of the note.
    if (message.role !== 'toolResult' || message.isError) continue
    const found = message.toolName === look.name ? [...textOf(message.content).matchAll(HIT)].map(hit => hit[1]!) : []
    for (const path of [...notesIn(calls.get(message.toolCallId), memory), ...found]) known.set(path, message.timestamp)
  }
  const changed = new Map<string, boolean>()
  // The newest first: a note may have been named in several ways.
  for (const [path, knownAt] of [...known].sort(([, a], [, b]) => b - a)) {
    try {
      // Most are named as they are, which is quickly seen.
      const isExact = path.endsWith('.md') && existsSync(join(memory.folder, path))
      const file = isExact ? path : fileIn({ path }, { memory })
      if (changed.has(file) || !file.includes('/')) continue
      changed.set(file, statSync(join(memory.folder, file)).mtimeMs > knownAt)
    } catch {
      // It's gone, or a model made up a path that no disk takes.
    }
  }
  return [...changed.keys()].filter(file => changed.get(file)).slice(0, MOST_NAMED)
}

/** A line that a search found in a note. Imported conversations stay as they are. */
const HIT = /^(?!history\/)(\S.*?\.md):\d+: /gm

/** Prompts say where the memory lies, so notes are read and changed as files, too. */
const AS_FILE = /^(?:Read|Write|Edit)$/

function notesIn(call: ToolCallPart | undefined, memory: Memory): string[] {
  if (!call) return []
  const { name, arguments: input } = call
  if (name === 'Skill') return [`skills/${input.skill}/SKILL.md`]
  if (AS_FILE.test(name)) {
    const file = withoutVariables(String(input.file_path), { memory })
    return isInside(memory.folder, file) ? [file] : []
  }
  return memoryTools.some(tool => tool.name === name) && typeof input.path === 'string' ? [input.path] : []
}
