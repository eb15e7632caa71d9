import type { FormEvent, ReactNode } from 'react'
import { CARD } from '../layout/card.tsx'

interface FormSheetProps {
  label: string
  onSubmit: () => void
  /** It tells of its faults itself, and the browser of none. */
  noValidate?: boolean
  children: ReactNode
}

/** A form that lies on the page. */
export function FormSheet({ label, onSubmit, noValidate, children }: FormSheetProps) {
  function submit(event: FormEvent) {
    event.preventDefault()
    onSubmit()
  }
  return (
    <form aria-label={label} noValidate={noValidate} onSubmit={submit} className={`${CARD} flex flex-col gap-4 p-4`}>
      {children}
    </form>
  )
}

/** The end of a form. The last button is the step proposed; one that has nothing to do with it stands `apart`. */
export const FormButtons = ({ apart, children }: { apart?: ReactNode; children: ReactNode }) => (
  <div className="flex flex-wrap items-center justify-end gap-2">
    {apart && <div className="mr-auto">{apart}</div>}
    {children}
  </div>
)
