// All that the window knows of single tools, a record for those that it speaks of alike. A tool without a record is
// told of by the words in its name.
import { CHANNEL_TOOLS } from '../../../ground/marks/sent-words.ts'
import { describeChannel, sendingByChannel } from './channel-wording.ts'
import { type ToolInput, textOf, toolSummary } from './tool-input.ts'

export interface ToolDescription {
  /** What was done: "Read a file". */
  label: string
  detail: string
  /** Of a channel tool: the app's key, empty when the call names no channel. */
  channel?: string
  /** The bot of a channel, or the server that a connector's tool belongs to. */
  account?: string
  message?: string
}

export interface Told extends ToolDescription {
  /** The verb of the label, for a call that isn't done: "Tried to read a file". Without one the label always holds. */
  verb?: string
}

interface KnownTool {
  names: readonly string[]
  describe?: (input: ToolInput) => Told
  /** Several calls that are folded into one line. */
  several?: (count: number) => string
  /** What it does while it runs, as the end of "Still …". */
  doing?: string | ((input: ToolInput) => string)
  /** What it gives is worth seeing by itself, so that its calls are never folded. */
  shows?: 'gif' | 'made-image' | 'viewed-image' | 'own-picture' | 'question'
}

/** The detail is the first of these arguments with a text. */
const told =
  (label: string, verb: string | undefined, ...detailKeys: string[]) =>
  (input: ToolInput): Told => ({
    label,
    verb,
    detail: detailKeys.map(key => textOf(input, key)).find(Boolean) ?? '',
  })

const FILE = ['file_path', 'path']

function describeNote(input: ToolInput): Told {
  const mode = textOf(input, 'mode')
  const detail = textOf(input, 'path')
  if (mode === 'append') return { label: 'Added to a note', verb: 'add', detail }
  if (mode === 'replace' && textOf(input, 'old_string')) return { label: 'Changed a note', verb: 'change', detail }
  if (mode === 'replace') return { label: 'Rewrote a note', verb: 'rewrite', detail }
  return { label: 'Wrote a note', verb: 'write', detail }
}

const TOOLS: KnownTool[] = [
  { names: CHANNEL_TOOLS, describe: describeChannel, doing: sendingByChannel },

  // The application's own.
  {
    names: ['generate_image'],
    describe: told('Made an image', 'make', 'prompt'),
    doing: 'making an image',
    shows: 'made-image',
  },
  {
    names: ['set_my_picture'],
    describe: told('Changed its picture', 'change'),
    doing: 'changing its picture',
    shows: 'own-picture',
  },
  {
    names: ['send_gif'],
    describe: told('Sent a GIF', 'send', 'query'),
    doing: 'hunting for the perfect GIF',
    shows: 'gif',
  },
  { names: ['get_weather'], describe: told('Checked the weather', 'check', 'place'), doing: 'checking the weather' },
  { names: ['calendar_list'], describe: told('Checked the calendar', 'check'), doing: 'checking the calendar' },
  {
    names: ['calendar_add'],
    describe: told('Added to the calendar', 'add', 'title'),
    doing: 'updating the calendar',
  },
  { names: ['calendar_update'], describe: told('Changed an event', 'change', 'title'), doing: 'updating the calendar' },
  { names: ['calendar_delete'], describe: told('Deleted an event', 'delete'), doing: 'updating the calendar' },
  {
    names: ['obsidian_search'],
    describe: told('Searched your notes', 'search', 'query'),
    doing: 'reading your notes',
  },
  {
    names: ['obsidian_read'],
    describe: told('Read a note', 'read', 'path'),
    several: n => `read ${n} notes`,
    doing: 'reading your notes',
  },
  { names: ['obsidian_recent'], describe: told('Looked at recent notes', 'look'), doing: 'reading your notes' },
  {
    names: ['obsidian_write'],
    describe: describeNote,
    doing: 'writing in your notes',
  },

  // The runtime's, some of which it names differently for different models.
  {
    names: ['AskUserQuestion', 'AskUserQuestionAsync', 'ask_user_question'],
    // It is asked as soon as it waits for its answer.
    describe: told('Asked you a question', undefined),
    shows: 'question',
  },
  {
    names: ['Bash', 'exec_command', 'shell', 'shell_command', 'run_shell_command'],
    describe: input => ({
      label: 'Ran a command',
      verb: 'run',
      detail: textOf(input, 'description') || toolSummary(input),
    }),
    several: n => `ran ${n} commands`,
    doing: 'running a command',
  },
  { names: ['write_stdin'], describe: told('Typed into a running command', 'type'), doing: 'running a command' },
  {
    names: ['Read', 'read_file', 'read_artifact_file'],
    describe: told('Read a file', 'read', ...FILE),
    several: n => `read ${n} files`,
    doing: 'reading a file',
  },
  {
    names: ['Write', 'write_file', 'write_artifact_file'],
    describe: told('Wrote a file', 'write', ...FILE),
    several: n => `wrote ${n} files`,
    doing: 'editing a file',
  },
  {
    names: ['Edit', 'MultiEdit', 'ApplyPatch', 'apply_patch', 'replace'],
    describe: told('Edited a file', 'edit', ...FILE),
    several: n => `edited ${n} files`,
    doing: 'editing a file',
  },
  {
    names: ['Glob', 'LS', 'list_dir'],
    describe: told('Looked through folders', 'look', 'pattern', ...FILE),
    several: n => `looked through folders ${n} times`,
    doing: 'searching files',
  },
  {
    names: ['Grep', 'grep_files', 'search_file_content'],
    describe: told('Searched inside files', 'search', 'pattern'),
    several: n => `searched files ${n} times`,
    doing: 'searching files',
  },
  { names: ['SetWorkingDirectory'], describe: told('Changed folder', 'change', ...FILE) },
  {
    names: ['ViewImage', 'view_image'],
    describe: told('Looked at an image', 'look', ...FILE),
    shows: 'viewed-image',
  },
  {
    names: ['WebFetch', 'web_fetch'],
    describe: told('Opened a web page', 'open', 'url'),
    several: n => `opened ${n} web pages`,
    doing: 'looking online',
  },
  {
    names: ['fetch_webpage'],
    describe: told('Opened a web page', 'open', 'url'),
    several: n => `opened ${n} web pages`,
  },
  { names: ['fetch'], doing: 'looking online' },
  {
    names: ['WebSearch', 'web_search'],
    describe: told('Searched the web', 'search', 'query'),
    several: n => `searched the web ${n} times`,
    doing: 'looking online',
  },
  {
    names: ['conversation_search'],
    describe: told('Searched past conversations', 'search', 'query'),
    doing: 'remembering',
  },
  { names: ['recall', 'recall_memory'], doing: 'remembering' },
  { names: ['archival_memory_search'], describe: told('Searched long-term memory', 'search', 'query') },
  { names: ['archival_memory_insert'], describe: told('Saved to long-term memory', 'save') },
  {
    names: ['Memory'],
    describe: told('Looked at memory', 'look', ...FILE),
    several: n => `looked at memory ${n} times`,
  },
  {
    names: [
      ...['memory', 'memory_apply_patch', 'memory_rethink', 'memory_replace', 'memory_insert'],
      ...['core_memory_append', 'core_memory_replace'],
    ],
    describe: told('Updated memory', 'update', ...FILE, 'label', 'reason'),
    several: n => `updated memory ${n} times`,
  },
  { names: ['Skill'], describe: told('Used a skill', 'use', 'skill', 'name') },
  {
    names: ['Agent'],
    describe: told('Asked a helper agent', 'ask', 'description'),
    doing: 'sending a helper off to look',
  },
  { names: ['Task', 'SendAgentMessage'], describe: told('Asked a helper agent', 'ask', 'description') },
  {
    names: ['UpdatePlan', 'TodoWrite', 'TaskCreate', 'TaskUpdate'],
    describe: told('Updated the to-do list', 'update'),
  },
  { names: ['TaskGet', 'TaskList'], describe: told('Checked the to-do list', 'check') },
  { names: ['TaskStop'], doing: 'tidying up' },
  {
    names: ['Wake'],
    describe: told('Set a reminder to check back', 'set', 'reason', 'message'),
    doing: 'setting itself a reminder',
  },
  {
    names: ['Monitor'],
    describe: told('Started watching', 'start', 'description'),
    doing: 'setting itself a reminder',
  },
]

const BY_NAME = new Map(TOOLS.flatMap(tool => tool.names.map(name => [name, tool] as const)))

export const knownTool = (name: string): KnownTool | undefined => BY_NAME.get(name)
