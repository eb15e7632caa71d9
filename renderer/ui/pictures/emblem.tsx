import type { ReactNode } from 'react'

/** The tile of what has no logo: an icon or a letter. */
export const Emblem = ({ px = 32, children }: { px?: number; children: ReactNode }) => (
  <span
    aria-hidden
    style={{ width: px, height: px, fontSize: px * 0.45 }}
    className="grid shrink-0 select-none place-items-center rounded-control bg-well font-semibold text-quiet"
  >
    {children}
  </span>
)
