// What a running tool is doing, as the end of "Still …".
import { isChannelTool } from '../../store/rows/channel-calls.ts'
import { type ToolInput, textOf } from './tool-input.ts'

const VERBS: Record<string, string[]> = {
  'making an image': ['generate_image'],
  'changing its picture': ['set_my_picture'],
  'checking the weather': ['get_weather'],
  'hunting for the perfect GIF': ['send_gif'],
  'checking the calendar': ['calendar_list'],
  'updating the calendar': ['calendar_add', 'calendar_update', 'calendar_delete'],
  'reading your notes': ['obsidian_search', 'obsidian_read', 'obsidian_recent'],
  'writing in your notes': ['obsidian_write'],
  'running a command': ['Bash', 'exec_command', 'shell', 'shell_command', 'run_shell_command', 'write_stdin'],
  'reading a file': ['Read', 'read_file', 'read_artifact_file'],
  'editing a file': [
    ...['Write', 'write_file', 'write_artifact_file'],
    ...['Edit', 'MultiEdit', 'ApplyPatch', 'apply_patch', 'replace'],
  ],
  'searching files': ['Glob', 'LS', 'list_dir', 'Grep', 'grep_files', 'search_file_content'],
  'looking online': ['WebFetch', 'WebSearch', 'web_search', 'web_fetch', 'fetch'],
  remembering: ['conversation_search', 'recall', 'recall_memory'],
  'sending a helper off to look': ['Agent'],
  'setting itself a reminder': ['Monitor', 'Wake'],
  'tidying up': ['TaskStop'],
}

const BY_NAME = new Map(Object.entries(VERBS).flatMap(([verb, names]) => names.map(name => [name, verb] as const)))

/** For tools that no list can name: the first that fits decides. */
const BY_WORD: [RegExp, string][] = [
  [/^memory_|_memory$|^memfs/, 'rummaging through memory'],
  [/voice|speech|tts|elevenlabs/i, 'finding its voice'],
  [/spotify|music|play/i, 'sorting out the music'],
]
const SERVICES = /notion|todoist|linear|jira|asana|trello|github/i

export function toolVerb(name: string, input: ToolInput): string {
  if (isChannelTool(name)) {
    const channel = textOf(input, 'channel') || textOf(input, 'channel_id')
    return channel ? `sending a message on ${channel}` : 'sending a message'
  }
  const known = BY_NAME.get(name) ?? BY_WORD.find(([words]) => words.test(name))?.[1]
  if (known) return known
  if (SERVICES.test(name)) return `talking to ${name.replace(/^mcp__/, '').split(/[_-]/)[0]}`
  const words = name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .toLowerCase()
    .trim()
  return words ? `using ${words}` : 'working on it'
}
