// Tallowmere's own tool for voice messages, and the voice that a connector's other tools speak with.
import type { ToolServerTool } from '#letta-client'
import { DEFAULT_VOICE_MODEL } from '../../../bridge/services/voice-model.ts'
import { isRecord } from '../../../ground/is-record.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'

/** A server that offers this one gets `voice_message` beside it. */
export const GENERATE_SPEECH = 'creative_generate_speech'

/**
 * Other modules recognise this tool by identity, not by name, so this very object has to be passed
 * along. With a copy, the call would go to the server instead of to `speak`.
 */
export const SPEAK_TOOL: ToolServerTool = {
  name: 'voice_message',
  description:
    'Send the user a voice message: speaks the text aloud with ElevenLabs and plays it in the chat. Use it when the user asks to hear you, or when a spoken message suits the moment.',
  inputSchema: {
    type: 'object',
    properties: {
      text: { type: 'string', description: 'What to say, exactly as it should be spoken.' },
      voice_id: { type: 'string', description: 'Only to use a different voice than the usual one.' },
    },
    required: ['text'],
  },
}

const SPEAK_TAGS = ' You can add audio tags for expression, e.g. [whispers], [laughs softly], [sighs].'

/**
 * A connector without a model of its own counts as having the default one. The hint about tags is
 * added for one model only.
 */
export function speakDescription({ voiceModel = DEFAULT_VOICE_MODEL, defaultVoice }: StoredConnector): string {
  const tags = voiceModel === 'eleven_v3' ? SPEAK_TAGS : ''
  return `${SPEAK_TOOL.description}${tags}${defaultVoice ? ` Your usual voice: ${defaultVoice.name}.` : ''}`
}

/**
 * The schema comes from a server and may have no properties; `in` would throw on undefined, so the
 * record check has to come first.
 */
const takes = ({ inputSchema: { properties } }: ToolServerTool, name: string) =>
  isRecord(properties) && name in properties

export const usesVoice = (tool: ToolServerTool) => takes(tool, 'voice_id') || takes(tool, 'voice_name')

/** The arguments with the connector's voice, unless they name one. */
export function withVoice({ defaultVoice }: StoredConnector, tool: ToolServerTool, args: Record<string, unknown>) {
  // An empty voice in the arguments counts as none, so the default one replaces it.
  if (!defaultVoice || args.voice_id || args.voice_name) return args
  // The id goes before the name. A tool that takes both gets only `voice_id`; the name is used if
  // the default voice has no id or the tool doesn't take one. The arguments are copied, so the
  // caller's object stays as it was.
  if (defaultVoice.id && takes(tool, 'voice_id')) return { ...args, voice_id: defaultVoice.id }
  return takes(tool, 'voice_name') ? { ...args, voice_name: defaultVoice.name } : args
}
