import { Spinner } from './spinner.tsx'

interface LoadingProps {
  /** What is being read, for screen readers. */
  label?: string
  /** Takes a whole pane, and stands in its middle. */
  fills?: boolean
  /** Said to everybody, where the wait needs a reason. */
  children?: string
}

/** Stands where something will be once it has been read. */
export const Loading = ({ label = 'Loading', fills, children }: LoadingProps) => (
  <div
    role="status"
    aria-label={children ? undefined : label}
    className={`flex items-center justify-center gap-2 p-4 text-quiet ${fills ? 'h-full flex-1' : ''}`}
  >
    <Spinner size={children ? 16 : 20} />
    {children}
  </div>
)
