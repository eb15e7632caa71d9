/*
 * Draws the turning ring through the shared `Icon`, whose other props a caller can override,
 * stroke width included.
 */
import type { LucideProps } from 'lucide-react'
import { Icon } from '../icons.tsx'

export const Spinner = ({ className = '', ...props }: LucideProps) => (
  <Icon strokeWidth={2.5} className={`shrink-0 animate-spin ${className}`} {...props}>
    <circle cx="12" cy="12" r="9" opacity={0.2} />
    <path d="M21 12a9 9 0 0 0-9-9" />
  </Icon>
)
