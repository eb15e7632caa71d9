// The connectors' tools as a reply gets them.
import { isAbsolute } from 'node:path'
import { type ClientToolResult, type ToolServer, type ToolServerTool, UndoneCallError } from '#letta-client'
import type { MissingTools } from '../../../bridge/records/chat.ts'
import { messageOf } from '../../../ground/message-of.ts'
import type { StoredConnector } from '../../settings/connector-settings.ts'
import { withoutKnownSecrets } from '../../system/without-secrets.ts'
import { type AgentTool, errorResult, textResult } from '../../tools/agent-tool.ts'
import { friendlyConnectorError } from '../connections/connector-failure.ts'
import { keysOf } from '../connections/connector-keys.ts'
import type { ConnectorList } from '../stored/connector-list.ts'
import { SPEAK_TOOL, speakDescription, usesVoice, withVoice } from '../voice/speak-tool.ts'
import { speak, type VoiceNeeds } from '../voice/voice-message.ts'
import { enabledNames, type Offer, offeredTools } from './tool-choice.ts'
import { toContent } from './tool-content.ts'
import { nameTools, showsInTools } from './tool-names.ts'

/** A message goes without a server whose connect takes longer than this. */
const REPLY_WAIT_MS = 5000
/** What begins by itself, as a schedule does, has nobody who would ask again. The runtime waits a little longer. */
const UNATTENDED_WAIT_MS = 15_000

const ALL_RENAMED = 'It has other tools now, and they are switched off. Choose them under Connectors.'

/** Never fails or waits long because of one connector: `onMissing` hears of it, and the others' tools are given. */
export async function connectorToolsFor(
  needs: VoiceNeeds,
  agentId: string,
  onMissing?: (missing: MissingTools) => void,
  isUnattended = false,
): Promise<AgentTool[]> {
  const { list, pool } = needs
  const chosen: { offer: Offer; tool: ToolServerTool }[] = []

  async function gather(connector: StoredConnector, limit: number): Promise<void> {
    const server = await pool.connectionSoon(connector, limit, isUnattended)
    // The person may have changed it while it connected.
    const stored = list.find(connector.id)
    if (!stored?.agentIds.includes(agentId)) return
    const offer = { connector, tools: offeredTools(connector, server.tools) }
    const enabled = new Set(enabledNames(list, stored, offer))
    const tools = offer.tools.filter(({ name }) => enabled.has(name))
    // An update of the server may rename them all, and those that come later are off.
    if (tools.length === 0 && enabled.size > 0 && offer.tools.length > 0) throw new Error(ALL_RENAMED)
    chosen.push(...tools.map(tool => ({ offer, tool })))
  }

  const missing = new Map<string, MissingTools>()
  const switchedOn = () => list.all().filter(({ agentIds }) => agentIds.includes(agentId))
  const gatherFrom = (connectors: StoredConnector[], limit: number) =>
    Promise.all(
      connectors.map(one =>
        gather(one, limit).then(
          () => missing.delete(one.id),
          error => missing.set(one.id, { connector: one.name, reason: messageOf(error) }),
        ),
      ),
    )
  await gatherFrom(switchedOn(), isUnattended ? UNATTENDED_WAIT_MS : REPLY_WAIT_MS)
  // A computer that has just woken may have found its network while the slower ones started.
  const again = isUnattended ? switchedOn().filter(({ id }) => missing.has(id)) : []
  await gatherFrom(again, REPLY_WAIT_MS)
  for (const one of missing.values()) onMissing?.(one)
  const names = nameTools(
    chosen.map(({ offer: { connector }, tool }) => ({
      connector,
      serverName: tool.name,
      insteadOf: list.insteadOfFormer(connector),
    })),
  )
  for (const [index, { offer, tool }] of chosen.entries()) {
    list.toolTitles.set(names[index]!, `${offer.connector.name}: ${tool.name.replaceAll('_', ' ')}`)
  }
  return chosen.map(({ offer, tool }, index) => ({
    name: names[index]!,
    ...presented(offer.connector, tool),
    parameters: tool.inputSchema,
    changesFiles: changesFiles(offer.connector, tool),
    folders: foldersOf(offer.connector),
    ...(changesNothingMore(tool) && { leaves: 'nothing' }),
    async execute(_toolCallId, args, signal) {
      const allowed = () => stillAllowed(list, agentId, offer, tool)
      const stored = allowed()
      if (!stored) return notAllowed(offer.connector)
      if (tool !== SPEAK_TOOL) return call(needs, { stored, allowed, tool }, args ?? {}, signal)
      return speak(needs, stored, args ?? {}, signal).then(textResult, error => errorResult(messageOf(error)))
    },
  }))
}

function presented(connector: StoredConnector, tool: ToolServerTool): Pick<AgentTool, 'label' | 'description'> {
  const { name, defaultVoice } = connector
  // Of two accounts at one service the companion would else take either.
  const whose = showsInTools(name) ? '' : ` Connector: ${name}.`
  if (tool === SPEAK_TOOL) return { label: 'Voice message', description: speakDescription(connector) + whose }
  const voice =
    defaultVoice && usesVoice(tool) ? ` Default voice: ${defaultVoice.name} (used unless you choose another).` : ''
  return { label: tool.title || tool.name, description: `${tool.description || tool.name}${voice}${whose}` }
}

/** The name of a server on the internet; the others may lead to this computer. */
const FAR_AWAY = /\.(?!(?:local|localhost|localdomain|lan|home|internal)$)[a-z][a-z\d-]*$/

/**
 * A server far away can't. One that runs here is the person's own program: it is believed that a tool only reads, but some
 * of these save what they read to a file.
 */
function changesFiles({ kind, url = '' }: StoredConnector, { annotations }: ToolServerTool): AgentTool['changesFiles'] {
  const address = kind === 'url' ? URL.parse(url) : null
  const isFarAway = address?.protocol === 'https:' && FAR_AWAY.test(address.hostname)
  if (isFarAway) return false
  return annotations?.readOnlyHint === true ? 'if told' : true
}

/** Those that a program is started for, as "/home/ana/notes" or "--vault=/home/ana/notes". */
function foldersOf(connector: StoredConnector): string[] {
  // Its variables would be looked up on the disk, at each reply.
  const keys = keysOf({ ...connector, env: {} })
  const values = (connector.args ?? []).map(arg => arg.slice(arg.indexOf('=') + 1))
  return values.filter(value => isAbsolute(value) && !keys.includes(value))
}

const changesNothingMore = ({ annotations }: ToolServerTool) =>
  annotations?.readOnlyHint === true || annotations?.idempotentHint === true

/** The connector as it is stored now: what the person changes during a reply holds for its next call. */
function stillAllowed(list: ConnectorList, agentId: string, offer: Offer, tool: ToolServerTool) {
  const stored = list.find(offer.connector.id)
  return stored?.agentIds.includes(agentId) && enabledNames(list, stored, offer).includes(tool.name)
    ? stored
    : undefined
}

const notAllowed = ({ name }: StoredConnector) =>
  errorResult(`${name} isn't available to you any more: it was removed, detached, or this tool was switched off.`)

interface Callee {
  stored: StoredConnector
  /** The connector as it is stored now, while the tool may be called. */
  allowed(): StoredConnector | undefined
  tool: ToolServerTool
}

async function call(
  { pool, voiceFolder }: VoiceNeeds,
  { stored, allowed, tool }: Callee,
  args: Record<string, unknown>,
  signal: AbortSignal | undefined,
): Promise<ClientToolResult> {
  let connected: StoredConnector | undefined
  let server: ToolServer | undefined
  try {
    server = await pool.connection(stored)
    // A connect can take minutes, in which the person may think again; and it may have renewed the sign-in.
    connected = allowed()
    if (!connected) return notAllowed(stored)
    const result = await pool.callTool(stored.id, server, tool.name, withVoice(connected, tool, args), signal)
    const content = await toContent(result.content, voiceFolder)
    return result.isError ? refusal(content, keysOf(connected)) : { content }
  } catch (error) {
    const reason = friendlyConnectorError(error, connected ?? stored)
    const isUndone = !server || error instanceof UndoneCallError
    const outcome = isUndone ? 'nothing was done.' : 'its outcome may be unknown. It was not retried.'
    return errorResult(`The call failed; ${outcome} ${reason}`)
  }
}

/** It goes to the model's provider and stays in the chat. Only the keys are taken out: the companion needs the rest. */
const refusal = (content: ClientToolResult['content'], keys: string[]): ClientToolResult => ({
  content: content.map(item => (item.type === 'text' ? { ...item, text: withoutKnownSecrets(item.text, keys) } : item)),
  isError: true,
})
