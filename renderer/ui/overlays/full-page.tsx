import { Dialog as Base } from '@base-ui/react/dialog'
import { type ReactNode, useRef } from 'react'
import { useBridge } from '../../store/use-app-store.tsx'
import { IconButton } from '../icon-button.tsx'
import { ChevronLeftIcon } from '../icons.tsx'

interface FullPageProps {
  open: boolean
  /** Out of sight, with all that is typed in it. */
  aside: boolean
  onClose: () => void
  title: string
  subtitle?: string | undefined
  children: ReactNode
}

/** A dialog as large as the window, for settings with many parts. Its content scrolls by itself. */
export function FullPage({ open, aside, onClose, title, subtitle, children }: FullPageProps) {
  const isMac = useBridge().platform === 'darwin'
  const popup = useRef<HTMLDivElement>(null)
  return (
    <Base.Root open={open} onOpenChange={next => !next && onClose()}>
      {/* Open counts too: else what lay aside would be made anew as it comes back. */}
      <Base.Portal keepMounted={open || aside}>
        <Base.Popup
          ref={popup}
          initialFocus={() => popup.current?.querySelector<HTMLElement>('[data-autofocus]') ?? popup.current}
          className="floats fixed inset-0 z-30 flex flex-col bg-page outline-none"
        >
          <header
            className={`drags-window flex h-[52px] shrink-0 items-center gap-2 border-line border-b pr-5 ${isMac ? 'pl-22' : 'pl-3'}`}
          >
            <Base.Close render={<IconButton label="Back to the chat" />}>
              <ChevronLeftIcon size={18} />
            </Base.Close>
            <div className="flex min-w-0 flex-1 items-baseline gap-1.5">
              <Base.Title className="shrink-0 font-semibold">{title}</Base.Title>
              {subtitle && <span className="truncate text-quiet">· {subtitle}</span>}
            </div>
          </header>
          <div className="min-h-0 flex-1">{children}</div>
        </Base.Popup>
      </Base.Portal>
    </Base.Root>
  )
}
