import type { ReactNode } from 'react'

interface ScreenHeaderProps {
  /** The way back, before the title. */
  back?: ReactNode
  title: ReactNode
  children?: ReactNode
}

/** The bar at the top of a main screen. Where the window has no title bar, it's what moves the window. */
export const ScreenHeader = ({ back, title, children }: ScreenHeaderProps) => (
  <header className="drags-window flex h-[52px] shrink-0 items-center gap-2 border-line border-b px-5">
    {back}
    <h1 className="min-w-0 flex-1 truncate font-semibold">{title}</h1>
    {children}
  </header>
)
