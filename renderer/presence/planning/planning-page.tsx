// What the screens for planning have in common.
import { type FormEvent, type ReactNode, useEffect, useRef } from 'react'
import { BackToChat } from '../../ui/layout/back-to-chat.tsx'
import { ScreenHeader } from '../../ui/layout/screen-header.tsx'
import { Spinner } from '../../ui/states/spinner.tsx'

export const PlanningPage = ({ title, wide, children }: { title: string; wide?: boolean; children: ReactNode }) => (
  <div className="flex h-full flex-col">
    <ScreenHeader back={<BackToChat />} title={title} />
    <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
      <div className={`mx-auto flex flex-col gap-6 px-8 pt-6 pb-12 ${wide ? 'max-w-[960px]' : 'max-w-[800px]'}`}>
        {children}
      </div>
    </div>
  </div>
)

interface FormSheetProps {
  label: string
  onSubmit: () => void
  children: ReactNode
}

/** A form that lies on the page. It tells of its faults itself. */
export function FormSheet({ label, onSubmit, children }: FormSheetProps) {
  function submit(event: FormEvent) {
    event.preventDefault()
    onSubmit()
  }
  return (
    <form
      aria-label={label}
      noValidate
      onSubmit={submit}
      className="flex flex-col gap-4 rounded-sheet border border-line bg-panel p-5"
    >
      {children}
    </form>
  )
}

/** The `ref` of the button that opens a form, and has the keyboard again when that is gone. */
export function useOpener(isOpen: boolean) {
  const opener = useRef<HTMLButtonElement>(null)
  const wasOpen = useRef(false)
  useEffect(() => {
    if (wasOpen.current && !isOpen && document.activeElement === document.body) opener.current?.focus()
    wasOpen.current = isOpen
  }, [isOpen])
  return opener
}

export const Badge = ({ accent, children }: { accent?: boolean; children: ReactNode }) => (
  <span
    className={`max-w-48 shrink-0 truncate rounded-full px-2 py-0.5 font-normal text-xs ${accent ? 'bg-chosen text-accent' : 'bg-well text-quiet'}`}
  >
    {children}
  </span>
)

export const Loading = () => (
  <div role="status" aria-label="Loading" className="py-2 text-quiet">
    <Spinner />
  </div>
)
