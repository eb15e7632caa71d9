import type { ReactNode } from 'react'

interface ScreenHeaderProps {
  /** The way back, before the title. */
  back?: ReactNode
  title: ReactNode
  children?: ReactNode
}

/**
 * The bar at the top of a main screen. Where the window has no title bar, it's what moves the window.
 * Its sides share the room, so the title stands over the middle of the column.
 */
export const ScreenHeader = ({ back, title, children }: ScreenHeaderProps) => (
  <header className="drags-window flex h-[52px] shrink-0 items-center gap-2 border-line border-b px-3">
    <div className="flex min-w-[34px] flex-1">{back}</div>
    <h1 className="min-w-0 truncate font-semibold">{title}</h1>
    <div className="flex min-w-fit flex-1 items-center justify-end gap-2">{children}</div>
  </header>
)
