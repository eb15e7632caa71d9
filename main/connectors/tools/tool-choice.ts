// Which of a server's tools a companion gets, and how they are listed for the person who chooses.
import type { ToolServerTool } from '#letta-client'
import type { ConnectorTool } from '../../../bridge/requests/connectors.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import type { ConnectorList } from '../stored/connector-list.ts'
import { isSameTarget } from '../stored/connector-target.ts'
import { GENERATE_SPEECH, SPEAK_TOOL } from '../voice/speak-tool.ts'

/** They only serve the server's own web page. */
const HIDDEN = ['creative_get_view_state', 'creative_save_view_state']
/** In estimated tokens: every tool's definition rides along on every message. */
const DEFAULT_BUDGET = 25_000
/** A choice that was made under older rules is replaced once. */
export const DEFAULTS_VERSION = 2
const ELEVENLABS_KEY_DEFAULTS = [
  'text_to_speech',
  'search_voices',
  'list_voices',
  'get_voice',
  'get_voices',
  'text_to_sound_effects',
  'speech_to_text',
]

const ELEVENLABS_GROUPS: [RegExp, string][] = [
  [/^voice_message$/, 'Voice messages'],
  [/^creative_transcribe_audio$/, 'Transcribe audio'],
  [/^creative_(list_voices|design_voice|save_designed_voice|get_voice_design_previews)$/, 'Find and design voices'],
  [/brand_kit/, 'Brand kits'],
  [/^agents_/, 'Build ElevenLabs voice agents (advanced)'],
  [/^creative_/, 'Images, video and the creative canvas (advanced)'],
]

const isElevenLabs = ({ preset }: StoredConnector) => preset?.startsWith('elevenlabs') ?? false

export function offeredTools(stored: StoredConnector, tools: ToolServerTool[]): ToolServerTool[] {
  const offered = tools.filter(({ name }) => !HIDDEN.includes(name))
  const speaks = stored.preset === 'elevenlabs' && tools.some(({ name }) => name === GENERATE_SPEECH)
  return speaks ? [SPEAK_TOOL, ...offered] : offered
}

export const estimatedTokens = (definition: object) => Math.ceil(JSON.stringify(definition).length / 4)

const toolTokens = ({ name, description = '', inputSchema }: ToolServerTool) =>
  estimatedTokens({ name, description, schema: inputSchema })

const prefixOf = (name: string) => name.split(/[_.-]/, 1)[0]!

function groupOf(stored: StoredConnector, name: string, tools: ToolServerTool[]): string {
  if (isElevenLabs(stored)) return ELEVENLABS_GROUPS.find(([names]) => names.test(name))?.[1] ?? 'Other'
  const prefix = prefixOf(name)
  if (prefix === '' || tools.filter(tool => prefixOf(tool.name) === prefix).length < 3) return 'Tools'
  return prefix.charAt(0).toUpperCase() + prefix.slice(1).replace(/([a-z])([A-Z])/g, '$1 $2')
}

function defaultTools(stored: StoredConnector, offered: ToolServerTool[]): string[] {
  if (offered.includes(SPEAK_TOOL)) return [SPEAK_TOOL.name]
  const forVoice = offered.map(({ name }) => name).filter(name => ELEVENLABS_KEY_DEFAULTS.includes(name))
  if (isElevenLabs(stored) && forVoice.length > 0) return forVoice
  const chosen: string[] = []
  let total = 0
  for (const tool of offered) {
    const tokens = toolTokens(tool)
    if (total + tokens > DEFAULT_BUDGET) continue
    total += tokens
    chosen.push(tool.name)
  }
  return chosen
}

/** What a server offered, and the connector as it was when that was asked. */
export interface Offer {
  connector: StoredConnector
  tools: ToolServerTool[]
}

/** The choice of the connector as it is stored now. The first who asks for it settles the default one. */
export function enabledNames(list: ConnectorList, stored: StoredConnector, offer: Offer): string[] {
  if (stored.enabledTools && (stored.defaultsVersion ?? 1) >= DEFAULTS_VERSION) return stored.enabledTools
  const enabledTools = defaultTools(stored, offer.tools)
  // What one server offered is no choice for the next, and many have no tools before they are signed in or have loaded them.
  if (offer.tools.length > 0 && isSameTarget(stored, offer.connector)) {
    list.updateStored(stored.id, now => ({ ...now, enabledTools, defaultsVersion: DEFAULTS_VERSION }))
  }
  return enabledTools
}

export const listedTool = (tool: ToolServerTool): ConnectorTool => ({
  id: tool.name,
  name: tool.name,
  description: tool.description ?? '',
  enabled: true,
  tokens: toolTokens(tool),
  group: 'Tools',
})

/** `connector` is the one that was connected to; the person may have chosen meanwhile. */
export function describeTools(
  list: ConnectorList,
  connector: StoredConnector,
  serverTools: ToolServerTool[],
): ConnectorTool[] {
  const tools = offeredTools(connector, serverTools)
  const enabled = new Set(enabledNames(list, list.find(connector.id) ?? connector, { connector, tools }))
  return tools.map(tool => ({
    ...listedTool(tool),
    enabled: enabled.has(tool.name),
    group: groupOf(connector, tool.name, tools),
  }))
}
