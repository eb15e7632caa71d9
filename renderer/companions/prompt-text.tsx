/** A long text that can only be read: it wraps, and scrolls within. */
export const PromptText = ({ label, children }: { label: string; children: string }) => (
  <section
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it is scrolled with the keyboard
    tabIndex={0}
    aria-label={label}
    className="wrap-anywhere max-h-64 overflow-y-auto whitespace-pre-wrap rounded-control border border-line bg-panel px-3 py-2 text-quiet text-sm leading-normal"
  >
    {children}
  </section>
)
