// Tool calls in the words of a person: what was done, and one short detail.
import { capitalized } from '../../store/capitalized.ts'
import { type CallState, labelByNow } from './call-progress.ts'
import { asToolInput, type ToolInput, textOf, toolSummary } from './tool-input.ts'
import { knownTool, type Told, type ToolDescription } from './tool-table.ts'

/** In words that are true by now: "Ran a command" may be "Running a command" or "Tried to run a command". */
export function describeTool(toolName: string, toolInput: unknown, state: CallState = 'done'): ToolDescription {
  const input = asToolInput(toolInput)
  const { verb, ...description } = knownTool(toolName)?.describe?.(input) ?? describeForeignTool(toolName, input)
  return { ...description, label: labelByNow(description.label, verb, state) }
}

function describeForeignTool(toolName: string, input: ToolInput): Told {
  if (toolName === '?' || !toolName.trim()) return { label: 'Result of an earlier step', detail: '' }
  const tool = connectorTool(toolName)
  if (!tool) return { ...labelOfName(toolName), detail: toolSummary(input) }
  return {
    ...(makesSpeech(toolName) ? { label: 'Made a voice message', verb: 'make' } : labelOfName(tool.name)),
    detail: textOf(input, 'text') || toolSummary(input),
    account: tool.server.replaceAll('_', ' '),
  }
}

/** Tells the tools of two connectors with one name apart, and nothing to the person. */
const withoutDigest = (toolName: string) => toolName.replace(/^(mcp__.+)_[0-9a-f]{16}$/s, '$1')

function connectorTool(toolName: string) {
  const [, server, name] = /^mcp__(.+?)__(.+)$/s.exec(withoutDigest(toolName)) ?? []
  return server && name ? { server, name } : undefined
}

const SPEAKS = /text_to_speech|speak|voice_message|generate_speech|^tts$/i

/** A connector's tool that gives what it was told to say as sound. */
export const makesSpeech = (toolName: string) => SPEAKS.test(connectorTool(toolName)?.name ?? '')

/** "Create issue" says what a call is for; "Read issue" could be taken for what was done. */
function labelOfName(name: string) {
  const label = toolLabel(name)
  return { label, verb: /^(Read|Set)\b/.exec(label)?.[0].toLowerCase() }
}

/** A tool's raw name as words: "create_issue" reads "Create issue". */
export function toolLabel(name: string): string {
  const words = withoutDigest(name)
    .replace(/^mcp__/, '')
    .replaceAll('__', ': ')
    .replaceAll('_', ' ')
    .replace(/([a-z])([A-Z])/g, '$1 $2')
  return capitalized(words)
}

/**
 * Paths below the working folder lose its part. Only where a path begins: in "/srv/home/ada" the folder "/home/ada" is
 * the end of another one.
 */
export function relativeToFolder(text: string, folder: string): string {
  const root = folder.replace(/[/\\]+$/, '')
  if (!root) return text
  const literal = root.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  const begins = `(?<=^|(?<!\\\\)[\\s=<>]|(?:^|(?<!\\\\)[\\s=<>])["'])`
  return text.replace(new RegExp(`${begins}${literal}(?:([/\\\\])|(?=$|[\\s"']))`, 'g'), (_, separator) =>
    separator ? '' : '.',
  )
}
