import { z } from 'zod'
import { read, request } from '../request.ts'
import { agentId, text, whole } from '../rules.ts'

export interface ToolsetView {
  preference: string
  /** What the runtime really uses. */
  current: string | null
  options: { id: string; name: string; description: string }[]
}

/** When a companion reflects on recent chats, and who looks at what it changes in its memory. */
const dreamSettings = z.strictObject({
  trigger: z.enum(['off', 'step-count', 'compaction-event']),
  stepCount: whole(1, 10_000),
  merge: z.enum(['auto', 'explicit']),
  mergeInstructions: text(10_000),
})

export type DreamSettings = z.output<typeof dreamSettings>

const toolset = z.enum(['auto', 'default', 'codex', 'letta', 'none'])

export const agentSettingsRequests = {
  getToolset: read<ToolsetView>().with(agentId),
  setToolset: request<ToolsetView>().with(agentId, toolset),
  getDreamSettings: read<DreamSettings>().with(agentId),
  setDreamSettings: request<DreamSettings>().with(agentId, dreamSettings),
}
