// Tool calls in the words of a person: what was done, and one short detail.
import { capitalized } from '../../store/capitalized.ts'
import { isChannelTool } from '../../store/rows/channel-calls.ts'
import { describeChannel } from './channel-wording.ts'
import { asToolInput, type ToolInput, textOf } from './tool-input.ts'

export interface ToolDescription {
  label: string
  detail: string
  /** Of a channel tool: the app's key, empty when the call names no channel. */
  channel?: string
  /** The bot of a channel, or the server that a connector's tool belongs to. */
  account?: string
  message?: string
}

type Wording = [label: string | ((input: ToolInput) => string), ...detailKeys: string[]]

const wroteNote = (input: ToolInput) => {
  const mode = textOf(input, 'mode')
  if (mode === 'append') return 'Added to a note'
  return mode === 'replace' ? 'Rewrote a note' : 'Wrote a note'
}

const FILE = ['file_path', 'path']

/** The names of tools that do the same, and how it is said; the detail is the first of its arguments with a text. */
const WORDINGS: [names: string[], ...Wording][] = [
  [['obsidian_search'], 'Searched your notes', 'query'],
  [['obsidian_read'], 'Read a note', 'path'],
  [['obsidian_recent'], 'Looked at recent notes'],
  [['obsidian_write'], wroteNote, 'path'],
  [['calendar_list'], 'Checked the calendar'],
  [['calendar_add'], 'Added to the calendar', 'title'],
  [['calendar_update'], 'Changed an event', 'title'],
  [['calendar_delete'], 'Deleted an event'],
  [['generate_image'], 'Made an image', 'prompt'],
  [['set_my_picture'], 'Changed its picture'],
  [['get_weather'], 'Checked the weather', 'place'],
  [['send_gif'], 'Sent a GIF', 'query'],
  [['AskUserQuestion', 'AskUserQuestionAsync', 'ask_user_question'], 'Asked you a question'],
  [['write_stdin'], 'Typed into a running command'],
  [['Read', 'read_file', 'read_artifact_file'], 'Read a file', ...FILE],
  [['Write', 'write_file', 'write_artifact_file'], 'Wrote a file', ...FILE],
  [['Edit', 'MultiEdit', 'ApplyPatch', 'apply_patch', 'replace'], 'Edited a file', ...FILE],
  [['Glob', 'LS', 'list_dir'], 'Looked through folders', 'pattern', ...FILE],
  [['Grep', 'grep_files', 'search_file_content'], 'Searched inside files', 'pattern'],
  [['WebFetch', 'fetch_webpage', 'web_fetch'], 'Opened a web page', 'url'],
  [['WebSearch', 'web_search'], 'Searched the web', 'query'],
  [['conversation_search'], 'Searched past conversations', 'query'],
  [['archival_memory_search'], 'Searched long-term memory', 'query'],
  [['archival_memory_insert'], 'Saved to long-term memory'],
  [['ViewImage', 'view_image'], 'Looked at an image', ...FILE],
  [['Task', 'Agent', 'SendAgentMessage'], 'Asked a helper agent', 'description'],
  [['Skill'], 'Used a skill', 'skill', 'name'],
  [['UpdatePlan', 'TodoWrite', 'TaskCreate', 'TaskUpdate'], 'Updated the to-do list'],
  [['TaskGet', 'TaskList'], 'Checked the to-do list'],
  [['Wake'], 'Set a reminder to check back', 'reason', 'message'],
  [['Monitor'], 'Started watching', 'description'],
  [['Memory'], 'Looked at memory', ...FILE],
  [['SetWorkingDirectory'], 'Changed folder', ...FILE],
  [
    [
      'memory',
      'memory_apply_patch',
      'memory_rethink',
      'memory_replace',
      'memory_insert',
      'core_memory_append',
      'core_memory_replace',
    ],
    'Updated memory',
    ...FILE,
    'label',
    'reason',
  ],
]

const BY_NAME = new Map(WORDINGS.flatMap(([names, ...wording]) => names.map(name => [name, wording] as const)))
const COMMANDS = ['Bash', 'exec_command', 'shell', 'shell_command', 'run_shell_command']
const SUMMARY_KEYS = ['command', 'cmd', 'file_path', 'path', 'pattern', 'query', 'url', 'description', 'prompt']
const SPEAKS = /text_to_speech|speak|voice_message|generate_speech|^tts$/i

export function describeTool(toolName: string, toolInput: unknown): ToolDescription {
  const input = asToolInput(toolInput)
  if (isChannelTool(toolName)) return describeChannel(input)
  if (COMMANDS.includes(toolName)) {
    return { label: 'Ran a command', detail: textOf(input, 'description') || toolSummary(input) }
  }
  const wording = BY_NAME.get(toolName)
  if (wording) {
    const [label, ...keys] = wording
    const detail = keys.map(key => textOf(input, key)).find(Boolean) ?? ''
    return { label: typeof label === 'string' ? label : label(input), detail }
  }
  if (toolName === '?' || !toolName.trim()) return { label: 'Result of an earlier step', detail: '' }
  const [, server, tool] = /^mcp__(.+?)__(.+)$/s.exec(toolName) ?? []
  if (!server || !tool) return { label: toolLabel(toolName), detail: toolSummary(input) }
  return {
    label: SPEAKS.test(tool) ? 'Made a voice message' : toolLabel(tool),
    detail: textOf(input, 'text') || toolSummary(input),
    account: server.replaceAll('_', ' '),
  }
}

/** The one argument that says most about a call. */
export function toolSummary(toolInput: unknown): string {
  const input = asToolInput(toolInput)
  for (const key of SUMMARY_KEYS) {
    const value = input[key]
    if (typeof value === 'string' && value.trim()) return value.trim()
    if (Array.isArray(value) && value.every(item => typeof item === 'string')) return value.join(' ')
  }
  return ''
}

/** A tool's raw name as words: "create_issue" reads "Create issue". */
export function toolLabel(name: string): string {
  const words = name
    .replace(/^mcp__/, '')
    .replaceAll('__', ': ')
    .replaceAll('_', ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
  return capitalized(words)
}

/** Paths below the working folder lose its part. */
export function relativeToFolder(text: string, folder: string): string {
  const root = folder.replace(/[/\\]+$/, '')
  if (!root) return text
  const literal = root.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  return text.replace(new RegExp(`${literal}(?:([/\\\\])|(?=$|[\\s"']))`, 'g'), (_, separator) =>
    separator ? '' : '.',
  )
}
