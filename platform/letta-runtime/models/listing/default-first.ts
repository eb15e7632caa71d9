// The first model of a list goes to a companion that has none, so it should be one that most people would choose.
import type { ModelFacts } from './model-facts.ts'

/** Dollars for a million written tokens. */
const MIDDLING_PRICE = 10
const SPECIAL = /\b(?:mini|nano|lite|pro|codex|coder?|cyber|healthcare|chat|auto|free|exp|\d{4}-?\d\d-?\d\d)\b/i
const WIDELY_USED = /(?:^|\/)(?:gpt-\d|claude-|gemini-)/

/** "gpt-6.2-sol" is 6.2, "claude-sonnet-5-5" 5.5. */
function versionOf(name: string): number {
  const [, major = 0, minor = 0] = /\bv?(\d{1,2})(?:[.-](\d)(?!\d))?(?![\db])/.exec(name.replace(/^.*\//, '')) ?? []
  return Number(`${major}.${minor}`)
}

/** What counts, the weightiest first; more is better. */
function merits({ name, tools, price }: ModelFacts): number[] {
  const takesTools = Number(tools !== false)
  // Of a server's own models nothing more is known, and its order stays.
  if (!price) return [takesTools, 0]
  const distance = Math.abs(Math.log2(price / MIDDLING_PRICE))
  const isGeneral = !SPECIAL.test(name)
  return [takesTools, 1, isGeneral, distance <= 1, WIDELY_USED.test(name), versionOf(name), -distance].map(Number)
}

export function defaultFirst(models: ModelFacts[]): ModelFacts[] {
  const weighed = models.map(model => ({ model, merits: merits(model) }))
  weighed.sort((a, b) => a.merits.map((merit, index) => (b.merits[index] ?? 0) - merit).find(Boolean) ?? 0)
  return weighed.map(({ model }) => model)
}
