// What the sidebar's panels have in common.

import type { ReactNode } from 'react'
import { Eyebrow } from '../../ui/layout/prose.tsx'

interface PanelHeadingProps {
  eyebrow: string
  title: string
  children?: ReactNode
}

/**
 * A title without spaces breaks anywhere instead of widening the panel. The quiet block is drawn
 * even without children, so it then stands empty below the title.
 */
export const PanelHeading = ({ eyebrow, title, children }: PanelHeadingProps) => (
  <header className="flex flex-col gap-1">
    <Eyebrow>{eyebrow}</Eyebrow>
    <h3 className="wrap-anywhere font-semibold text-lg leading-tight">{title}</h3>
    <div className="wrap-anywhere flex flex-col gap-1 text-quiet">{children}</div>
  </header>
)
