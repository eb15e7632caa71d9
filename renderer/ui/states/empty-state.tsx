import type { ReactNode } from 'react'

interface EmptyStateProps {
  icon?: ReactNode
  title: string
  /** What to do next. */
  children?: ReactNode
  actions?: ReactNode
}

export function EmptyState({ icon, title, children, actions }: EmptyStateProps) {
  return (
    <div className="grid h-full place-items-center p-8">
      <div className="flex max-w-md flex-col items-center gap-2 text-center">
        {icon && <div className="mb-2 text-hint">{icon}</div>}
        <h2 className="font-semibold text-lg">{title}</h2>
        {children && <div className="text-quiet leading-normal">{children}</div>}
        {actions && <div className="mt-3 flex gap-2">{actions}</div>}
      </div>
    </div>
  )
}
