// The runtime's own tools, in the sets that a chat can choose from.
import { fileTools } from './files.ts'
import { historyTool } from './history.ts'
import { memoryTools } from './memory.ts'
import { searchTools } from './search.ts'
import { shellTool } from './shell.ts'
import type { Tool } from './tool.ts'

const work = [...fileTools, ...searchTools, shellTool]
const mind = [...memoryTools, historyTool]

const EVERYTHING = 'Files, commands, memory, skills and past conversations'

/** The first is the one that counts until another is chosen. */
export const TOOLSETS = [
  { id: 'auto', display_name: 'Automatic', description: 'The tools that suit the chosen model' },
  { id: 'default', display_name: 'Default', description: EVERYTHING },
  { id: 'codex', display_name: 'Codex', description: EVERYTHING },
  { id: 'letta', display_name: 'Letta', description: EVERYTHING },
  { id: 'none', display_name: 'None', description: 'Skills, and the tools of connectors' },
]

/** Which set "auto" stands for. */
export const suitedTo = (model: string) => (/(?:^|\/)(?:gpt-|o\d|codex)/i.test(model) ? 'codex' : 'default')

/** The tools of a toolset, or of a work beside the chat: reflecting, which needs the memory alone, or only reads it. */
export function toolsOf(toolset: string, skillTool: Tool, further: Tool[]): Tool[] {
  if (toolset === 'none') return [skillTool]
  if (toolset === 'mind') return [...mind, skillTool]
  if (toolset === 'reading') return [...mind.filter(({ kind }) => kind === 'look'), skillTool]
  return [...work, ...mind, skillTool, ...further]
}
