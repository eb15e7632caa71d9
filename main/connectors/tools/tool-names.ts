// A model calls a tool by a short, plain name that no other tool has, and that is the same in the next reply.
import { sha256 } from '../../system/sha256.ts'

const LONGEST_NAME = 64
const KEPT_START = 47
const DIGEST_DIGITS = 16

interface NamedTool {
  connector: { id: string; name: string }
  /** As the server lists it. */
  serverName: string
  /** What the connector points at, when the plain names of its tools were another server's before. */
  insteadOf?: string | undefined
}

/** What the names of a connector's tools have in common. */
export const connectorKey = (name: string) =>
  name
    .toLowerCase()
    .replace(/[^a-z0-9_-]+/g, '_')
    .replace(/^_+|(?<!_)_+$/g, '') || 'connector'

/** Models take plain letters alone, so the name of a connector in any other script doesn't show in those of its tools. */
export const showsInTools = (connectorName: string) => /^[ -~]*$/.test(connectorName)

/** The names, in the order of the entries. */
export function nameTools(entries: NamedTool[]): string[] {
  const tools = entries.map(({ connector, serverName, insteadOf }) => ({
    name: `mcp__${connectorKey(connector.name)}__${serverName.replace(/[^\w-]/g, '_')}`,
    identity: JSON.stringify([connector.id, serverName, ...(insteadOf ? [insteadOf] : [])]),
    insteadOf,
  }))
  const candidates = Map.groupBy(tools, ({ name }) => name)
  const taken = new Set(candidates.keys())
  const unfit = tools.filter(
    ({ name, insteadOf }) => insteadOf || name.length > LONGEST_NAME || candidates.get(name)!.length > 1,
  )
  for (const tool of unfit.sort((a, b) => a.identity.localeCompare(b.identity))) {
    const start = tool.name.slice(0, KEPT_START)
    for (let attempt = 0; taken.has(tool.name); attempt++) {
      tool.name = `${start}_${sha256(`${tool.identity}:${attempt}`).slice(0, DIGEST_DIGITS)}`
    }
    taken.add(tool.name)
  }
  return tools.map(({ name }) => name)
}
