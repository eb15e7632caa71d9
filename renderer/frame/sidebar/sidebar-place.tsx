import { type KeyboardEvent, type MouseEvent, useEffect, useId, useRef, useState } from 'react'
import { useBridge } from '../../store/use-app-store.tsx'
import { IconButton } from '../../ui/icon-button.tsx'
import { SidebarIcon } from '../../ui/icons.tsx'
import { Sidebar } from './sidebar.tsx'

/** What leads to a screen or a chat, also to the one that is shown already. */
const LEADS_ON = 'nav button:not([aria-expanded]), [aria-current]'

/**
 * The sidebar beside the screens. Where the window has no room for both, as a small one with large text, only a button
 * stands there, and the sidebar opens over the screen until one goes on there.
 */
export function SidebarPlace() {
  const { platform } = useBridge()
  const [open, setOpen] = useState(false)
  const button = useRef<HTMLButtonElement>(null)
  const id = useId()

  useEffect(() => {
    if (!open) return
    const onElsewhere = ({ target }: Event) => {
      if (target instanceof Element && target.closest('main')) setOpen(false)
    }
    const events = ['focusin', 'pointerdown']
    for (const event of events) document.addEventListener(event, onElsewhere)
    return () => {
      for (const event of events) document.removeEventListener(event, onElsewhere)
    }
  }, [open])

  /** The menus and dialogs that it opened stand elsewhere in the page. */
  const isInside = ({ currentTarget, target }: { currentTarget: Element; target: EventTarget }) =>
    currentTarget.contains(target as Element)

  function onClick(event: MouseEvent) {
    if (isInside(event) && (event.target as Element).closest(LEADS_ON)) setOpen(false)
  }

  function onKeyDown(event: KeyboardEvent) {
    const isEmptying = event.target instanceof HTMLInputElement && event.target.value !== ''
    if (!open || event.key !== 'Escape' || !isInside(event) || isEmptying) return
    setOpen(false)
    button.current?.focus()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: what is inside has the keyboard
    <div onKeyDown={onKeyDown} className="min-h-0 tiny:border-line tiny:border-r tiny:bg-sidebar">
      <div
        className={`drags-window hidden h-full justify-center tiny:flex ${platform === 'darwin' ? 'pt-12' : 'pt-2'}`}
      >
        <IconButton ref={button} label="Sidebar" aria-expanded={open} aria-controls={id} onClick={() => setOpen(!open)}>
          <SidebarIcon />
        </IconButton>
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its buttons are pressed */}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: a key on a button is a click, too */}
      <div
        id={id}
        onClick={onClick}
        className={`grid h-full tiny:absolute tiny:inset-y-0 tiny:left-10 tiny:z-30 tiny:w-[min(var(--container-sidebar),100%-40px)] tiny:shadow-lifted ${open ? '' : 'tiny:hidden'}`}
      >
        <Sidebar />
      </div>
    </div>
  )
}
