// The runtime's own tools, in the sets that a chat can choose from.
import { fileTools } from './files.ts'
import { historyTool } from './history.ts'
import { memoryTools } from './memory.ts'
import { searchTools } from './search.ts'
import { shellTool } from './shell.ts'
import type { Tool } from './tool.ts'

const work = [...fileTools, ...searchTools, shellTool]
const mind = [...memoryTools, historyTool]

/** The first is the one that counts until another is chosen. */
export const TOOLSETS = [
  {
    id: 'auto',
    display_name: 'Automatic',
    description: 'The tools that suit the chosen model',
    work: true,
    mind: true,
  },
  { id: 'default', display_name: 'Default', description: 'Files, commands, memory and skills', work: true, mind: true },
  { id: 'codex', display_name: 'Codex', description: 'Files and commands alone', work: true, mind: false },
  { id: 'letta', display_name: 'Letta', description: 'Memory, skills and past conversations', work: false, mind: true },
  { id: 'none', display_name: 'None', description: 'No tools of the runtime’s own', work: false, mind: false },
]

/** The tools of a toolset; one that doesn't work with tools of its own has none of the `further` ones either. */
export function toolsOf(toolset: string, skillTool: Tool, further: Tool[]): Tool[] {
  const set = TOOLSETS.find(({ id }) => id === toolset) ?? TOOLSETS[0]!
  return [
    ...(set.work ? work : []),
    ...(set.mind ? [...mind, skillTool] : []),
    ...(set.work || set.mind ? further : []),
  ]
}
