import { type ReactNode, useEffect, useRef } from 'react'
import { Button } from '../../ui/button.tsx'
import { FormButtons, FormSheet } from '../../ui/forms/form-sheet.tsx'
import { Failure } from '../../ui/states/failure.tsx'

/** What each form that adds connectors is given. */
export interface FormProps {
  agentId: string
  onDone: () => void
  onCancel: () => void
}

interface FormCardProps {
  title: string
  beside?: ReactNode
  error: string | null
  busy: boolean
  /** What the main button says. */
  action: string
  ready: boolean
  onSubmit: () => void
  onCancel: () => void
  /** The work that runs ends with "Cancel". */
  canGiveUp?: boolean
  /** A further button. */
  extra?: ReactNode
  children: ReactNode
}

export function FormCard({
  title,
  beside,
  error,
  busy,
  action,
  ready,
  onSubmit,
  onCancel,
  canGiveUp = false,
  extra,
  children,
}: FormCardProps) {
  const heading = useRef<HTMLHeadingElement>(null)
  // The tile that opened it is gone, and may have stood far below.
  useEffect(() => heading.current?.focus(), [])
  return (
    <FormSheet label={title} onSubmit={() => ready && !busy && onSubmit()}>
      <header className="flex flex-wrap items-center justify-between gap-3">
        <h2 ref={heading} tabIndex={-1} className="scroll-mt-32 font-semibold text-lg outline-none">
          {title}
        </h2>
        {beside}
      </header>
      {children}
      <Failure>{error}</Failure>
      <FormButtons apart={extra}>
        <Button look="plain" disabled={busy && !canGiveUp} onClick={onCancel}>
          Cancel
        </Button>
        <Button type="submit" look="first" disabled={!ready || busy}>
          {action}
        </Button>
      </FormButtons>
    </FormSheet>
  )
}
