// What tools cost: their definitions ride along on every message.
import type { ConnectorTool } from '../../../bridge/requests/connectors.ts'
import { counted } from '../../ui/counted.ts'

const BIG_CATALOG_TOOLS = 10
const BIG_CATALOG_TOKENS = 8000

type Sized = Pick<ConnectorTool, 'tokens'>

/**
 * Zero, negative, infinite and NaN sizes all count as unknown.
 */
export const hasSize = ({ tokens }: Sized) => Number.isFinite(tokens) && tokens > 0

/**
 * Unknown sizes add nothing, so 5 and NaN give 5, and the sum may be too low.
 */
export const tokensOf = (tools: Sized[]) => tools.filter(hasSize).reduce((sum, { tokens }) => sum + tokens, 0)

/**
 * The count matters on its own: eleven tools of unknown size are big although their sum is 0.
 */
export const isBigCatalog = (tools: Sized[]) => tools.length > BIG_CATALOG_TOOLS || tokensOf(tools) > BIG_CATALOG_TOKENS

/**
 * The decimals are chosen before rounding, so 9,999 becomes "10.0k", but 12,345 becomes "12k".
 */
export const sizeLabel = (tokens: number) =>
  tokens < 1000 ? `${Math.round(tokens)}` : `${(tokens / 1000).toFixed(tokens < 10_000 ? 1 : 0)}k`

export function schemaSizeLabel(tools: Sized[]): string {
  const known = tokensOf(tools)
  const unknown = tools.filter(tool => !hasSize(tool)).length
  // An empty list has nothing unknown and goes on to "About 0".
  if (known === 0 && unknown > 0) return `Schema size unavailable for ${counted(unknown, 'tool')}`
  const rest = unknown > 0 ? `, plus ${counted(unknown, 'tool')} with unknown schema size` : ''
  return `About ${sizeLabel(known)} estimated schema tokens${rest}`
}
