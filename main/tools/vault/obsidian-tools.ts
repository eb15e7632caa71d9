// A companion's way into the person's Obsidian vault, a folder of Markdown files.
import { stat } from 'node:fs/promises'
import { OneAtATime } from '../../../ground/one-at-a-time.ts'
import { type AgentTool, answered, type ToolCall, textArgument } from '../agent-tool.ts'
import { askInThread } from './ask-in-thread.ts'
import { readNote, writeNote } from './note-files.ts'
import type { SeenNotes } from './seen-notes.ts'

export const OBSIDIAN_READ_TOOLS = ['obsidian_search', 'obsidian_read', 'obsidian_recent']

const NO_VAULT =
  "The Obsidian vault folder isn't set or can't be found. Ask the user to choose it on the Connectors page."

const text = (description: string) => ({ type: 'string', description })
const allRequired = (properties: Record<string, object>) => ({
  type: 'object',
  properties,
  required: Object.keys(properties),
  // A companion then hears which names they have.
  additionalProperties: false,
})

/**
 * Each reads the note and then writes it, and two chats at once would lose each other's words. What is added first stands
 * first.
 */
const writes = new OneAtATime()

/** `seen`: a note is replaced only by who knows it as it is. */
export function createObsidianTools(readVault: () => string, seen: SeenNotes): AgentTool[] {
  type Work = (
    vault: string,
    args: Record<string, unknown>,
    signal: AbortSignal | undefined,
    call: ToolCall,
  ) => Promise<string>
  const inVault = (work: Work) =>
    answered(async (args, signal, call) => {
      const vault = readVault()
      const found = vault === '' ? undefined : await stat(vault).catch(() => undefined)
      if (!found?.isDirectory()) throw new Error(NO_VAULT)
      return work(vault, args, signal, call)
    })

  const write = inVault(async (vault, { path, content, mode, old_string: piece }, _signal, call) => {
    // Models call it "text", as for their memory, or give a list. The note would be replaced by nothing, or by signs.
    if (typeof content !== 'string') throw new Error('Nothing was written: "content" must be the text.')
    const note = { path: textArgument(path), content, mode: textArgument(mode), piece: textArgument(piece) }
    return await writeNote(vault, note, seen, call)
  })

  return [
    {
      name: 'obsidian_search',
      label: 'Search notes',
      description:
        "Search the user's Obsidian notes by words in their name or text. Returns matching notes with a short snippet.",
      parameters: allRequired({ query: text('Words to look for.') }),
      execute: inVault((vault, { query }, signal) => askInThread({ vault, query: textArgument(query) }, signal)),
    },
    {
      name: 'obsidian_read',
      label: 'Read a note',
      description:
        "Read one note from the user's Obsidian vault by its path, e.g. 'Journal/2026-10-11' (.md is optional).",
      parameters: allRequired({ path: text("The note's path inside the vault.") }),
      execute: inVault((vault, { path }, _signal, call) => readNote(vault, textArgument(path), seen, call)),
    },
    {
      name: 'obsidian_recent',
      label: 'Recent notes',
      description: 'List the notes the user changed most recently in their Obsidian vault.',
      parameters: { type: 'object', properties: {} },
      execute: inVault((vault, _args, signal) => askInThread({ vault }, signal)),
    },
    {
      name: 'obsidian_write',
      label: 'Write a note',
      description:
        "Create a new note in the user's Obsidian vault, add to its end, or replace all of it, or only its old_string. The user approves each write. Use Markdown, and [[links]] to other notes.",
      parameters: {
        type: 'object',
        properties: {
          path: text("The note's path inside the vault, e.g. 'Ideas/Garden'."),
          content: text('Markdown text.'),
          mode: {
            ...text('create a new note, append to the end, or replace it.'),
            enum: ['create', 'append', 'replace'],
          },
          old_string: text(
            'To replace only a piece of the note, such as one line: that piece as it stands. The content takes its place; an empty one takes it out.',
          ),
        },
        required: ['path', 'content', 'mode'],
        additionalProperties: false,
      },
      leaves: 'text',
      execute: (...call) => writes.run(() => write(...call)),
    },
  ]
}
