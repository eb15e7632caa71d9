// Which tools a turn offers: those of the chat's toolset, of mods, and of the client.
import type { Runtime } from '../runtime.ts'
import type { ChatLoop } from '../turns/chat-loop.ts'
import { fileTools } from './files.ts'
import { memoryTools } from './memory.ts'
import { historyTool } from './question.ts'
import { shellTool } from './shell.ts'
import { skillTool } from './skill.ts'
import type { Tool } from './tool.ts'

const work = [...fileTools, shellTool]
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

export async function toolsFor(runtime: Runtime, loop: ChatLoop, further: Tool[]): Promise<Tool[]> {
  const set = TOOLSETS.find(({ id }) => id === runtime.toolsetOf(loop.scope)) ?? TOOLSETS[0]!
  const own = [
    ...(set.work ? work : []),
    ...(set.mind ? [...mind, skillTool(runtime.skills)] : []),
    ...(set.work || set.mind ? further : []),
  ]
  const all = [...loop.clientTools.tools(), ...(await runtime.mods.tools(loop.scope.agent_id)), ...own]
  // The client's tool wins over one of the runtime's with the same name.
  const named = new Map<string, Tool>()
  for (const tool of all) if (!named.has(tool.name)) named.set(tool.name, tool)
  return [...named.values()].filter(({ name }) => loop.allowedTools?.has(name) ?? true)
}
