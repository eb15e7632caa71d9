/**
 * Draws a text button for details whose open state the caller keeps: a press passes the opposite
 * of `open` to onToggle and changes nothing itself.
 */
interface DetailsButtonProps {
  open: boolean
  onToggle: (open: boolean) => void
  show?: string
  hide?: string
}

/** Small words that reveal what stands behind a row. */
export const DetailsButton = ({ open, onToggle, show = 'Details', hide = 'Hide details' }: DetailsButtonProps) => (
  <button
    type="button"
    aria-expanded={open}
    onClick={() => onToggle(!open)}
    className="rounded-control text-quiet text-sm underline decoration-line-strong underline-offset-2 transition-colors hover:text-ink"
  >
    {open ? hide : show}
  </button>
)
