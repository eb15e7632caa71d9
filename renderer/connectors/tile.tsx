import type { ComponentProps, ReactNode } from 'react'

/** As many side by side as there is room for. */
export const Tiles = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-[repeat(auto-fill,minmax(min(240px,100%),1fr))] gap-2">{children}</div>
)

interface TileProps extends ComponentProps<'button'> {
  logo: ReactNode
  name: string
  badge?: string
}

/** Something that can be added; the children say what it is. */
export const Tile = ({ logo, name, badge, children, ...props }: TileProps) => (
  <button
    type="button"
    className="flex items-start gap-3 rounded-box border border-line bg-card p-3 text-left transition-colors enabled:hover:border-line-hover enabled:hover:bg-hover disabled:bg-transparent disabled:text-quiet"
    {...props}
  >
    {logo}
    <span className="min-w-0 flex-1">
      <span className="flex flex-wrap items-center gap-x-2">
        <span className="font-medium">{name}</span> {badge && <Badge>{badge}</Badge>}
      </span>{' '}
      <span className="wrap-anywhere mt-0.5 block text-quiet text-sm leading-snug">{children}</span>
    </span>
  </button>
)

export const Badge = ({ children }: { children: string }) => (
  <span className="whitespace-nowrap rounded-full border border-line px-2 text-quiet text-xs leading-5">
    {children}
  </span>
)

/** In place of a brand's logo. */
export const Emblem = ({ children }: { children: ReactNode }) => (
  <span
    aria-hidden
    className="grid size-8 shrink-0 place-items-center rounded-control bg-well font-semibold text-[11px] text-quiet"
  >
    {children}
  </span>
)
