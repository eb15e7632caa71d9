interface FailureProps {
  children: string | null | undefined
  /** Scrolls to it when it appears: for one that may stand far from the button that was pressed. */
  reveal?: boolean
  className?: string
}

const show = (line: HTMLElement | null) => void line?.scrollIntoView?.({ block: 'nearest' })

/** What went wrong, where it happened; nothing while all is well. */
export const Failure = ({ children, reveal, className = '' }: FailureProps) =>
  children ? (
    <p
      ref={reveal ? show : undefined}
      role="alert"
      className={`wrap-anywhere scroll-my-6 text-bad leading-normal ${className}`}
    >
      {children}
    </p>
  ) : null
