import type { ComponentProps, ReactNode } from 'react'

interface SidebarEntryProps extends ComponentProps<'button'> {
  icon: ReactNode
  /** It leads to what the window shows now. */
  current?: boolean
  /** What stands quietly at the end: a shortcut, a chevron. */
  end?: ReactNode
}

export const SidebarEntry = ({ icon, current, end, children, ...props }: SidebarEntryProps) => (
  <button
    type="button"
    aria-current={current ? 'page' : undefined}
    className={`flex min-h-[34px] w-full short:min-h-7 shrink-0 items-center gap-2.5 rounded-control -outline-offset-2 px-2 text-left transition-colors disabled:opacity-50 ${current ? 'bg-chosen font-medium' : 'enabled:hover:bg-hover'}`}
    {...props}
  >
    <span className={current ? 'text-accent' : 'text-quiet'}>{icon}</span>
    <span className="min-w-0 flex-1 truncate">{children}</span>
    {end && (
      <span aria-hidden className="shrink-0 text-hint text-xs">
        {end}
      </span>
    )}
  </button>
)
