import { useCallback, useState } from 'react'
import { ConfirmDialog } from './overlays/confirm-dialog.tsx'
import type { KeptForm } from './use-kept-form.ts'

/** Opens a form for another thing; what is typed in it gives way only when the person agrees. */
export function useAskedOpening<Draft extends object>({ open: openForm, touched }: KeptForm<Draft>) {
  const [wanted, setWanted] = useState<Draft | null>(null)
  const open = useCallback((draft: Draft) => (touched ? setWanted(draft) : openForm(draft)), [openForm, touched])
  function answer(yes: boolean) {
    if (yes && wanted) openForm(wanted)
    setWanted(null)
  }
  const question = (
    <ConfirmDialog open={wanted !== null} onAnswer={answer} yes="Discard" danger>
      Discard your changes? What you typed has not been saved.
    </ConfirmDialog>
  )
  return { open, question }
}
