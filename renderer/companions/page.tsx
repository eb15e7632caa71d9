import { type ReactNode, useEffect, useRef } from 'react'

interface PageProps {
  label?: string
  className?: string
  children: ReactNode
}

/** One of several pages in a dialog. The keyboard comes along: to the field marked `data-autofocus`, or to the page. */
export function Page({ label, className = '', children }: PageProps) {
  const page = useRef<HTMLElement>(null)
  useEffect(() => {
    const own = page.current!
    const before = document.activeElement
    const isTurned = before === document.body || own.closest('[role=dialog]')?.contains(before)
    // A dialog that opens sets the focus itself, and remembers what had it. Only a page turned within it does so here.
    if (isTurned) (own.querySelector<HTMLElement>('[data-autofocus]') ?? own).focus({ preventScroll: true })
  }, [])
  return (
    <section ref={page} tabIndex={-1} aria-label={label} className={`outline-none ${className}`}>
      {children}
    </section>
  )
}
