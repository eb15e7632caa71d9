// What the sidebar's panels have in common.
import type { ReactNode } from 'react'

export const Eyebrow = ({ children }: { children: ReactNode }) => (
  <p className="font-semibold text-[0.72rem] text-accent uppercase tracking-[0.08em]">{children}</p>
)

interface PanelHeadingProps {
  eyebrow: string
  title: string
  children?: ReactNode
}

export const PanelHeading = ({ eyebrow, title, children }: PanelHeadingProps) => (
  <header className="flex flex-col gap-1">
    <Eyebrow>{eyebrow}</Eyebrow>
    <h3 className="wrap-anywhere font-semibold text-xl leading-tight">{title}</h3>
    <div className="wrap-anywhere flex flex-col gap-1 text-quiet">{children}</div>
  </header>
)
