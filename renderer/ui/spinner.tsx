/*
 * Draws a faint ring with a quarter arc turning on it, in the surrounding text colour; props are
 * spread last, so a caller's `strokeWidth` wins.
 */
import type { SVGProps } from 'react'

export function Spinner({ size = 16, className = '', ...props }: SVGProps<SVGSVGElement> & { size?: number }) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke="currentColor"
      strokeWidth={2.5}
      aria-hidden
      className={`shrink-0 animate-spin ${className}`}
      {...props}
    >
      <circle cx="12" cy="12" r="9" opacity={0.2} />
      <path d="M21 12a9 9 0 0 0-9-9" strokeLinecap="round" />
    </svg>
  )
}
