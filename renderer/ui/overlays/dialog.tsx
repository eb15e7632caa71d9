import { Dialog as Base } from '@base-ui/react/dialog'
import { type ReactNode, useRef } from 'react'
import { IconButton } from '../icon-button.tsx'
import { CloseIcon } from '../icons.tsx'
import { useGivingWay } from './use-giving-way.ts'

const WIDTHS = { small: 'max-w-md', medium: 'max-w-xl', large: 'max-w-4xl' }

/** What every dialog looks like. */
export const SHEET = {
  backdrop:
    'fixed inset-0 z-30 bg-backdrop transition-opacity data-[ending-style]:opacity-0 data-[starting-style]:opacity-0',
  // What passes by at the lower edge of the window covers no button.
  viewport: 'fixed inset-0 z-30 flex items-center justify-center px-6 py-[clamp(24px,8vh,64px)]',
  popup:
    'floats flex max-h-full w-full min-w-0 flex-col rounded-sheet border border-line bg-card shadow-lifted outline-none',
  footer: 'flex justify-end gap-2 border-line border-t px-5 py-3',
}

interface DialogProps {
  open: boolean
  /** Out of sight, with all that is typed in it. */
  aside?: boolean
  onClose: () => void
  /** In place of `onClose`, when a chat comes before the dialog: for one that keeps what is typed. */
  onGivingWay?: () => void
  title: ReactNode
  description?: ReactNode
  width?: keyof typeof WIDTHS
  /** The row of buttons at the end; the last one is the step proposed. */
  actions?: ReactNode
  /** Fills the height that the window has, for dialogs with tabs or long lists. */
  tall?: boolean
  /** Work that must end first: meanwhile the dialog can't be dismissed. */
  busy?: boolean
  children?: ReactNode
}

interface SheetProps {
  open: boolean
  aside?: boolean | undefined
  onClose: () => void
  /** How large it may become. */
  size: string
  children: ReactNode
}

/**
 * A dialog's frame alone, for one that arranges itself.
 * The field marked `data-autofocus` has the keyboard first; `autoFocus` would lose where it was before.
 */
export function DialogSheet({ open, aside = false, onClose, size, children }: SheetProps) {
  const popup = useRef<HTMLDivElement>(null)
  return (
    <Base.Root open={open} onOpenChange={next => !next && onClose()}>
      {/* Open counts too: else what lay aside would be made anew as it comes back. */}
      <Base.Portal keepMounted={open || aside}>
        <Base.Backdrop className={SHEET.backdrop} />
        <Base.Viewport className={SHEET.viewport}>
          <Base.Popup
            ref={popup}
            initialFocus={() =>
              // A page inside may have taken the keyboard itself.
              !popup.current?.contains(document.activeElement) &&
              (popup.current?.querySelector<HTMLElement>('[data-autofocus]') ?? popup.current)
            }
            className={`${SHEET.popup} ${size}`}
          >
            {children}
          </Base.Popup>
        </Base.Viewport>
      </Base.Portal>
    </Base.Root>
  )
}

export function Dialog(props: DialogProps) {
  const {
    open,
    aside,
    onClose,
    onGivingWay,
    title,
    description,
    width = 'medium',
    actions,
    tall,
    busy,
    children,
  } = props
  const dismiss = () => !busy && onClose()
  useGivingWay(open, onGivingWay ?? dismiss)
  return (
    <DialogSheet open={open} aside={aside} onClose={dismiss} size={`${WIDTHS[width]} ${tall ? 'h-[640px]' : ''}`}>
      <header className="flex items-start gap-3 px-5 pt-4 pb-3">
        <div className="min-w-0 flex-1">
          <Base.Title className="font-semibold text-lg">{title}</Base.Title>
          {description && <Base.Description className="mt-1 text-quiet">{description}</Base.Description>}
        </div>
        <Base.Close disabled={busy} render={<IconButton small label="Close" />}>
          <CloseIcon />
        </Base.Close>
      </header>
      <div className="min-h-0 flex-1 overflow-y-auto px-5 pb-5">{children}</div>
      {actions && <footer className={SHEET.footer}>{actions}</footer>}
    </DialogSheet>
  )
}
