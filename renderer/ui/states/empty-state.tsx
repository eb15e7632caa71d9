import type { ReactNode } from 'react'

interface EmptyStateProps {
  icon?: ReactNode
  title: string
  /** What to do next. */
  children?: ReactNode
  actions?: ReactNode
}

/** A whole screen that has nothing to show yet. */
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

/** Holds the place of a list that has nothing in it. */
export const EmptyList = ({ children }: { children: ReactNode }) => (
  <p className="wrap-anywhere rounded-box border border-line-strong border-dashed p-4 text-center text-quiet leading-normal">
    {children}
  </p>
)

/** Stands in the middle of a pane that has nothing to show. */
export const EmptyPane = ({ children }: { children: ReactNode }) => (
  <p className="grid h-full flex-1 place-items-center text-balance p-8 text-center text-quiet leading-normal">
    {children}
  </p>
)
