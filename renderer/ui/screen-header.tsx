import type { ReactNode } from 'react'

/** The bar at the top of a main screen. Where the window has no title bar, it's what moves the window. */
export const ScreenHeader = ({ title, children }: { title: ReactNode; children?: ReactNode }) => (
  <header className="drags-window flex h-[52px] shrink-0 items-center gap-2 border-line border-b px-5">
    <h1 className="min-w-0 flex-1 truncate font-semibold">{title}</h1>
    {children}
  </header>
)
