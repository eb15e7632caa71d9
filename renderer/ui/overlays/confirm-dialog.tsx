// A question with two answers. The web view's own `confirm()` leaves text fields dead afterwards on Windows.
import { AlertDialog } from '@base-ui/react/alert-dialog'
import { type ReactNode, useRef } from 'react'
import { Button } from '../button.tsx'
import { SHEET } from './dialog.tsx'
import { useGivingWay } from './use-giving-way.ts'

interface ConfirmDialogProps {
  open: boolean
  /** Told once; Escape is a no. Whoever asked closes the dialog. */
  onAnswer: (yes: boolean) => void
  /** What the button for yes says. */
  yes?: string
  /** A yes destroys something. */
  danger?: boolean
  /** The question. */
  children: ReactNode
}

export function ConfirmDialog({ open, onAnswer, yes = 'OK', danger, children }: ConfirmDialogProps) {
  // A key that was still down from what led here mustn't say yes.
  const cancel = useRef<HTMLButtonElement>(null)
  // The buttons are still there while it fades.
  const answer = (isYes: boolean) => open && onAnswer(isYes)
  useGivingWay(open, () => onAnswer(false))
  return (
    <AlertDialog.Root open={open} onOpenChange={next => !next && answer(false)}>
      <AlertDialog.Portal>
        <AlertDialog.Backdrop forceRender className={SHEET.backdrop} />
        <AlertDialog.Viewport className={SHEET.viewport}>
          <AlertDialog.Popup initialFocus={cancel} className={`${SHEET.popup} max-w-md`}>
            <AlertDialog.Title render={<p />} className="overflow-y-auto break-words p-5 leading-normal">
              {children}
            </AlertDialog.Title>
            <footer className={SHEET.footer}>
              <Button ref={cancel} look="plain" onClick={() => answer(false)}>
                Cancel
              </Button>
              <Button look={danger ? 'danger' : 'first'} onClick={() => answer(true)}>
                {yes}
              </Button>
            </footer>
          </AlertDialog.Popup>
        </AlertDialog.Viewport>
      </AlertDialog.Portal>
    </AlertDialog.Root>
  )
}
