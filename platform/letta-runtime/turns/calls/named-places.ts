// The files and folders that a call is about, as far as that is known, and where they really are.
import { leadsElsewhere, pathFrom, realPath, shownPath } from '../../tools/places.ts'
import { type Input, optional, type Tool, type ToolContext } from '../../tools/tool.ts'
import { CHANNEL_TOOL } from './channel-tool.ts'
import { pathsIn } from './foreign-calls.ts'

function placesNamed(tool: Tool, input: Input, { cwd }: ToolContext): string[] {
  if (tool.path) return [pathFrom(cwd, tool.path(input))]
  const media = tool.name === CHANNEL_TOOL && optional(input, 'media')
  if (media) return [pathFrom(cwd, media)]
  return tool.kind === 'client' || tool.changesFiles ? pathsIn(input) : []
}

/** Where they really are: a link may be changed while the person thinks. */
export const placesMeant = (tool: Tool, input: Input, context: ToolContext): string =>
  placesNamed(tool, input, context).map(realPath).join('\n')

/** A repository may bring links, and nobody can see one by its name. */
export function placesBehindLinks(tool: Tool, input: Input, context: ToolContext): { leads_to?: string[] } {
  const places = placesNamed(tool, input, context).flatMap(path => leadsElsewhere(path) ?? [])
  return places.length > 0 ? { leads_to: [...new Set(places)].map(shownPath) } : {}
}
