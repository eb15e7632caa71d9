import type { ComponentProps, ReactNode } from 'react'
import { PRESSABLE_CARD } from '../ui/layout/card.tsx'
import { Badge } from '../ui/states/badge.tsx'

/** As many side by side as there is room for. */
export const Tiles = ({ children }: { children: ReactNode }) => (
  <div className="grid grid-cols-[repeat(auto-fill,minmax(min(13.8rem,100%),1fr))] gap-3">{children}</div>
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
    className={`${PRESSABLE_CARD} flex items-start gap-3 p-3 disabled:bg-transparent disabled:text-quiet`}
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
