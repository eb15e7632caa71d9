// What a running tool is doing, as the end of "Still …".
import type { ToolInput } from './tool-input.ts'
import { knownTool } from './tool-table.ts'

/** Any name with one of these words has to do with sound. */
export const SOUND = /voice|speech|tts|elevenlabs/i

/** For tools that no list can name: the first that fits decides. */
const BY_WORD: [RegExp, string][] = [
  [/^memory_|_memory$|^memfs/, 'rummaging through memory'],
  [SOUND, 'finding its voice'],
  [/spotify|music|play/i, 'sorting out the music'],
]
const SERVICES = /notion|todoist|linear|jira|asana|trello|github/i

export function toolVerb(name: string, input: ToolInput): string {
  const doing = knownTool(name)?.doing ?? BY_WORD.find(([words]) => words.test(name))?.[1]
  if (doing) return typeof doing === 'string' ? doing : doing(input)
  if (SERVICES.test(name)) return `talking to ${name.replace(/^mcp__/, '').split(/[_-]/)[0]}`
  const words = name
    .replace(/([a-z])([A-Z])/g, '$1 $2')
    .replace(/[_-]+/g, ' ')
    .toLowerCase()
    .trim()
  return words ? `using ${words}` : 'working on it'
}
