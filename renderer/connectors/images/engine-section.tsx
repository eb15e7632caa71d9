/*
 * Lays out one image engine: its icon and name, a line on how far it is set up, a mark when it is
 * ready, and below them whatever the caller passes in.
 */
import type { ReactNode } from 'react'
import { CheckIcon } from '../../ui/icons.tsx'
import { Emblem } from '../../ui/pictures/emblem.tsx'

interface EngineSectionProps {
  name: string
  icon: ReactNode
  /** How far it is set up. */
  line: string
  /**
   * Decided by the caller and not read from `line`, so the two have to be kept in step there.
   */
  isReady: boolean
  children: ReactNode
}

export const EngineSection = ({ name, icon, line, isReady, children }: EngineSectionProps) => (
  <section aria-label={name} className="flex gap-3">
    <Emblem px={28}>{icon}</Emblem>
    <div className="flex min-w-0 flex-1 flex-col items-start gap-2">
      <div className="flex w-full items-center gap-3">
        <div className="min-w-0 flex-1 leading-snug">
          <h4 className="font-medium">{name}</h4>
          <p role="status" className="text-quiet">
            {line}
          </p>
        </div>
        {isReady && (
          <span className="flex shrink-0 items-center gap-1 text-good">
            <CheckIcon size={14} /> Ready
          </span>
        )}
      </div>
      {children}
    </div>
  </section>
)
