import type { CSSProperties } from 'react'
import type { AgentLook } from '../../../bridge/records/agents.ts'

export const MAX_BLUR = 40

/** The style of the layer behind the chat for a companion with a background picture. */
export function backgroundStyle(look: AgentLook | undefined): CSSProperties | undefined {
  if (!look?.background) return undefined
  const blur = Math.min(MAX_BLUR, Math.max(0, look.blur))
  const veil = 'color-mix(in oklab, var(--surface) 55%, transparent)'
  return {
    backgroundImage: `linear-gradient(${veil}, ${veil}), url("${look.background}")`,
    backgroundSize: 'cover',
    backgroundPosition: 'center',
    ...(blur > 0 && { filter: `blur(${blur}px)`, transform: `scale(${1 + blur / 150})` }),
  }
}
