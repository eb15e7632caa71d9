import { IconButton } from '../ui/icon-button.tsx'
import { CloseIcon } from '../ui/icons.tsx'

interface HelpersPanelProps {
  /** Null for a new chat. */
  conversationId: string | null
  onClose: () => void
}

/** The helpers that the companion sent off in this chat, and what each did. */
export function HelpersPanel({ onClose }: HelpersPanelProps) {
  return (
    <aside aria-label="Helpers" className="w-80 shrink-0 border-line border-l bg-panel">
      <header className="drags-window flex h-[52px] items-center px-4">
        <h2 className="flex-1 font-semibold">Helpers</h2>
        <IconButton small label="Close helpers" onClick={onClose}>
          <CloseIcon />
        </IconButton>
      </header>
    </aside>
  )
}
