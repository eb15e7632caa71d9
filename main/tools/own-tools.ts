// Tallowmere's own tools, as far as the person has switched them on. Each reads its settings again at every call.
import type { Emit } from '../live/live.ts'
import type { Settings } from '../settings/settings-store.ts'
import type { ToolLender } from './agent-tool.ts'
import { createAvatarTool } from './avatar-tool.ts'
import { createGifTool, GIF_TOOL_NAME } from './gif-tool.ts'
import type { LooksFolder } from './looks.ts'
import { createObsidianTools, OBSIDIAN_READ_TOOLS } from './vault/obsidian-tools.ts'
import { SeenNotes } from './vault/seen-notes.ts'
import { createWeatherTool, WEATHER_TOOL_NAME } from './weather-tool.ts'

/** GIFs, the weather and the person's notes. */
export function everydayTools({ getSettings, gifCustomerId }: Settings): ToolLender {
  /** By chat. */
  const seenNotes = new Map<string, SeenNotes>()
  return {
    alwaysAllowed: [GIF_TOOL_NAME, WEATHER_TOOL_NAME, ...OBSIDIAN_READ_TOOLS],
    // The new text alone reads as if it were added.
    titleOf: (toolName, { mode, path, old_string: piece }) =>
      toolName === 'obsidian_write' && mode === 'replace' && !piece
        ? `Obsidian write: replace all of ${path}`
        : undefined,
    toolsFor({ conversationId }) {
      const { gifsAvailable, gifs, weather, obsidianVault } = getSettings()
      const gifSettings = { filter: () => getSettings().gifFilter, customerId: gifCustomerId }
      const seen = seenNotes.get(conversationId) ?? new SeenNotes()
      seenNotes.set(conversationId, seen)
      return [
        ...(gifsAvailable && gifs ? [createGifTool(gifSettings)] : []),
        ...(weather ? [createWeatherTool({ home: () => getSettings().homeTown })] : []),
        ...(obsidianVault ? createObsidianTools(() => getSettings().obsidianVault, seen) : []),
      ]
    },
  }
}

export const pictureTool = (folder: LooksFolder, emit: Emit): ToolLender => ({
  toolsFor: ({ agentId }) => [createAvatarTool(folder, agentId, looks => emit({ type: 'looks.changed', looks }))],
})
