// The grammars that colour code are the largest part of a chat, so they come when the first code is shown.
import { useSyncExternalStore } from 'react'
import type { Options } from 'react-markdown'

type Plugins = Options['rehypePlugins']

let plugins: Plugins
let asked = false
const waiting = new Set<() => void>()

async function load() {
  const { default: rehypeHighlight } = await import('rehype-highlight')
  // Made once: it reads the grammars of all its languages.
  const colour = rehypeHighlight()
  plugins = [() => colour]
  for (const tell of waiting) tell()
}

function subscribe(tell: () => void) {
  waiting.add(tell)
  if (!asked) void load()
  asked = true
  return () => waiting.delete(tell)
}

const nothing = () => () => {}

/** What colours the code of a text; a text without code waits for nothing. */
export const useCodeColours = (hasCode: boolean): Plugins =>
  useSyncExternalStore(hasCode ? subscribe : nothing, () => (hasCode ? plugins : undefined))
