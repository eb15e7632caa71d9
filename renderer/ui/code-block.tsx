interface CodeBlockProps {
  /** What it shows, for screen readers. */
  label: string
  /** Shows the last lines first: those of a log are the newest. */
  fromEnd?: boolean
  children: string
}

/** Text as it stands in its file; long text scrolls within. */
export const CodeBlock = ({ label, fromEnd, children }: CodeBlockProps) => (
  <section
    // biome-ignore lint/a11y/noNoninteractiveTabindex: long text is scrolled with the keyboard
    tabIndex={0}
    aria-label={label}
    className={`flex max-h-80 overflow-auto rounded-box bg-well ${fromEnd ? 'flex-col-reverse' : 'flex-col'}`}
  >
    <pre className="w-fit select-text p-3 font-mono text-xs leading-normal">{children}</pre>
  </section>
)
