import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'

interface SaveRowProps {
  busy: boolean
  canSave: boolean
  saved: boolean
  error: string | null
  children: ReactNode
}

/** The end of a form: how the last save went, and the button for the next. */
export const SaveRow = ({ busy, canSave, saved, error, children }: SaveRowProps) => (
  <div className="flex items-center justify-end gap-4">
    <p role="status" className={`wrap-anywhere min-w-0 leading-normal ${error ? 'text-bad' : 'text-good'}`}>
      {error ?? (saved && 'Saved')}
    </p>
    <Button type="submit" look="first" busy={busy} disabled={!canSave}>
      {children}
    </Button>
  </div>
)
