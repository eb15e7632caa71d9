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
    const first = page.current!.querySelector<HTMLElement>('[data-autofocus]')
    ;(first ?? page.current!).focus({ preventScroll: true })
  }, [])
  return (
    <section ref={page} tabIndex={-1} aria-label={label} className={`outline-none ${className}`}>
      {children}
    </section>
  )
}
