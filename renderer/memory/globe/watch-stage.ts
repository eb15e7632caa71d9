// Everything around the globe that can put its picture out of date.
const THEME_ATTRIBUTES = ['class', 'style', 'data-theme', 'data-themed', 'data-mode']

interface StageListeners {
  resized(width: number, height: number): void
  /** The stage has come into the viewport, or has left it. */
  inView(visible: boolean): void
  /** The page was hidden, or is shown again. */
  shownOrHidden(): void
  themeChanged(): void
  /** A font has arrived, or the size of text was changed. */
  typeChanged(): void
}

/** Until the signal is aborted. */
export function watchStage(stage: HTMLElement, on: StageListeners, signal: AbortSignal): void {
  const size = new ResizeObserver(() => {
    if (stage.clientWidth > 0 && stage.clientHeight > 0) on.resized(stage.clientWidth, stage.clientHeight)
  })
  const view = new IntersectionObserver(reports => on.inView(reports.at(-1)!.isIntersecting))
  const theme = new MutationObserver(on.themeChanged)
  const textSize = new MutationObserver(on.typeChanged)
  signal.addEventListener('abort', () => {
    for (const observer of [size, view, theme, textSize]) observer.disconnect()
  })

  size.observe(stage)
  view.observe(stage)
  for (let element: HTMLElement | null = stage; element; element = element.parentElement) {
    theme.observe(element, { attributeFilter: THEME_ATTRIBUTES })
  }
  textSize.observe(document.documentElement, { attributeFilter: ['data-text-size'] })
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', on.themeChanged, { signal })
  document.addEventListener('visibilitychange', on.shownOrHidden, { signal })
  document.fonts?.addEventListener('loadingdone', on.typeChanged, { signal })
}
